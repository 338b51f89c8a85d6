/* Shows the print engines of a server with their trays and what they report, and the logical printers to which jobs
 * can be sent.
 *     printers ADDRESS [USER PASSWORD] */
#include <stdio.h>
#include <tanvoro/tanvoro.h>

static void show_trays(TanvoroServerHandle *server, int32_t device) {
    TanvoroFineAlignTrayInfo **trays;
    int32_t count;
    if (DEV_getFineAlignTrayInfo(server, device, &trays, &count, NULL) != TANVORO_RESULT_OK) return;
    for (int32_t i = 0; i < count; i++) {
        printf("    tray: %s\n", trays[i]->str_1);
        DEV_freeFineAlignTrayInfo(server, trays[i], NULL);
    }
    tanvoro_free(trays);
}

static void show_reports(TanvoroServerHandle *server, int32_t device) {
    TanvoroDeviceEventID *events;
    char **messages;
    int32_t count;
    if (DEV_getCurrentEvents(server, device, &events, &messages, &count, NULL) != TANVORO_RESULT_OK) return;
    for (int32_t i = 0; i < count; i++)
        printf("    %s %s\n", trpc_enum_TanvoroDeviceEventID_get_name(events[i]), messages[i] ? messages[i] : "");
    tanvoro_free(events);
    freeStringList(messages, count);
}

static TanvoroResult show_engines(TanvoroServerHandle *server) {
    char **names;
    int32_t count;
    TanvoroResult result = DEV_getPrettyDeviceNameList(server, &names, &count, NULL);
    if (result != TANVORO_RESULT_OK) return result;
    for (int32_t i = 0; i < count; i++) {
        printf("%s\n", names[i]);
        show_trays(server, i);
        show_reports(server, i);
    }
    freeStringList(names, count);
    return result;
}

static TanvoroResult show_logical_printers(TanvoroServerHandle *server) {
    TanvoroSessionHandle session;
    TanvoroResult result = LP_openSession(server, &session, NULL);
    if (result != TANVORO_RESULT_OK) return result;
    char **names;
    int32_t count;
    result = LP_getLogicalPrinterNameList(&session, &names, &count, NULL);
    if (result == TANVORO_RESULT_OK) {
        for (int32_t i = 0; i < count; i++) printf("logical printer: %s\n", names[i]);
        freeStringList(names, count);
    }
    LP_closeSession(&session, NULL);
    return result;
}

/* Gets what the library has to say, such as why a connect failed. */
static void tell(char *text, void *file) {
    fputs(text, (FILE *)file);
}

int main(int argc, char **argv) {
    tanvoro_setTraceHook(tell, stderr);
    TanvoroServerHandle server;
    TanvoroResult result = INIT_connectToServer(argc > 1 ? argv[1] : "127.0.0.1", argc > 2 ? argv[2] : NULL,
                                                argc > 3 ? argv[3] : NULL, &server, NULL);
    if (result == TANVORO_RESULT_OK) {
        result = show_engines(&server);
        if (result == TANVORO_RESULT_OK) result = show_logical_printers(&server);
        INIT_disconnectFromServer(&server, NULL);
    }
    if (result != TANVORO_RESULT_OK) fprintf(stderr, "%s\n", trpc_enum_TanvoroResult_get_description(result));
    return result == TANVORO_RESULT_OK ? 0 : 1;
}
