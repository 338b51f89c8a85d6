/* Copies a file to a print server and back, and shows how far it is.
 *     copy_file ADDRESS FILE COPY [USER PASSWORD] */
#include <stdio.h>
#include <tanvoro/tanvoro.h>

/* Follows a call that runs on a ticket to its end. */
static TanvoroResult show_progress(const char *what, TanvoroNBTicket *ticket) {
    float percent;
    TanvoroResult result;
    for (;;) {
        NB_waitForProgress(ticket, 1, 0);
        NB_checkTicket(ticket, &percent, NULL, &result);
        if (result != TANVORO_RESULT_PENDING) break;
        printf("\r%s: %2.0f %%", what, percent);
        fflush(stdout);
    }
    printf("\r%s: %s\n", what, result == TANVORO_RESULT_OK ? "done" : "failed");
    NB_destroy(ticket);
    return result;
}

static TanvoroResult copy_there_and_back(TanvoroSessionHandle *session, const char *file, const char *copy) {
    char *folder;
    TanvoroResult result = FT_mktmpdir(session, &folder, NULL);
    if (result != TANVORO_RESULT_OK) return result;
    char name[TANVORO_SERVER_PATH_MAX];
    snprintf(name, sizeof name, "%scopy", folder); /* the folder's name ends with a separator */

    TanvoroNBTicket ticket;
    NB_zero(&ticket);
    result = FT_putFile(session, file, name, &ticket);
    if (result == TANVORO_RESULT_OK) result = show_progress("To the server", &ticket);
    if (result == TANVORO_RESULT_OK) result = FT_getFile(session, name, copy, &ticket);
    if (result == TANVORO_RESULT_OK) result = show_progress("And back", &ticket);

    FT_rmrfdir(session, folder, NULL);
    tanvoro_free(folder);
    return result;
}

/* Gets what the library has to say, such as why a connect failed. */
static void tell(char *text, void *file) {
    fputs(text, (FILE *)file);
}

int main(int argc, char **argv) {
    if (argc < 4) {
        fprintf(stderr, "usage: copy_file ADDRESS FILE COPY [USER PASSWORD]\n");
        return 2;
    }
    tanvoro_setTraceHook(tell, stderr);
    TanvoroServerHandle server;
    TanvoroSessionHandle session;
    TanvoroResult result =
        INIT_connectToServer(argv[1], argc > 4 ? argv[4] : NULL, argc > 5 ? argv[5] : NULL, &server, NULL);
    if (result == TANVORO_RESULT_OK) {
        result = FT_openSession(&server, &session, NULL);
        if (result == TANVORO_RESULT_OK) {
            result = copy_there_and_back(&session, argv[2], argv[3]);
            FT_closeSession(&session, NULL);
        }
        INIT_disconnectFromServer(&server, NULL);
    }
    if (result != TANVORO_RESULT_OK) fprintf(stderr, "%s\n", trpc_enum_TanvoroResult_get_description(result));
    return result == TANVORO_RESULT_OK ? 0 : 1;
}
