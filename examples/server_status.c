/* Shows how a print server is, and then every change, until Enter is pressed.
 *     server_status ADDRESS [USER PASSWORD] */
#include <inttypes.h>
#include <poll.h>
#include <stdio.h>
#include <tanvoro/tanvoro.h>
#include <unistd.h>

static const char *text_or_dash(const char *text) {
    return text ? text : "-";
}

static void print_event(TanvoroServerEvent *event) {
    const TanvoroServerInfo *info = event->server_info;
    const TanvoroRipInfo *rip = event->rip_info;
    const char *name = trpc_enum_TanvoroServerEventID_get_name(event->event_id);
    if (info)
        printf("%s: %" PRId32 " of %" PRId32 " MB of the disk are free\n", text_or_dash(info->str_1),
               info->disk_free_kb / 1024, info->disk_total_kb / 1024);
    else if (rip)
        printf("raster processor %s: %s\n", text_or_dash(rip->name), text_or_dash(name));
    else
        printf("%s\n", text_or_dash(name));
    fflush(stdout);
}

static void print_message(TanvoroServerStatusInfoEvent *event) {
    printf("message: %s\n", text_or_dash(event->str_1));
    fflush(stdout);
}

/* Gets the sums once at the start and after every change. */
static void print_storage(TanvoroStorageInfoEvent *event, void *state) {
    (void)state;
    printf("job data in bytes:");
    for (int32_t i = 0; i < event->attributes->num_attributes; i++)
        printf("  %s %s", event->attributes->keys[i], event->attributes->values[i]);
    printf("\n");
    fflush(stdout);
}

static TanvoroResult print_status(TanvoroServerHandle *server) {
    char *product, *zone;
    int32_t year, month, day, hour, minute, daylight_saving;
    int64_t disk_free, disk_total;
    TanvoroResult result = SERVER_getProductID(server, &product, NULL);
    if (result != TANVORO_RESULT_OK) return result;
    printf("%s, ", text_or_dash(product));
    tanvoro_free(product);

    result = SERVER_isIdle(server, NULL);
    if (result != TANVORO_RESULT_OK && result != TANVORO_RESULT_BUSY) return result;
    printf("%s\n", result == TANVORO_RESULT_BUSY ? "busy" : "idle");

    result = SERVER_getDiskInfo(server, &disk_free, &disk_total, NULL);
    if (result != TANVORO_RESULT_OK) return result;
    printf("disk: %" PRId64 " of %" PRId64 " MB free\n", disk_free >> 20, disk_total >> 20);

    result = SERVER_getSystemDate_4DY(server, &month, &day, &year, NULL);
    if (result == TANVORO_RESULT_OK) result = SERVER_getSystemTime(server, &hour, &minute, NULL);
    if (result == TANVORO_RESULT_OK) result = SERVER_getSystemTimezoneEx(server, &zone, &daylight_saving, NULL);
    if (result != TANVORO_RESULT_OK) return result;
    printf("clock: %04" PRId32 "-%02" PRId32 "-%02" PRId32 " %02" PRId32 ":%02" PRId32 " (%s)\n", year, month, day,
           hour, minute, zone);
    tanvoro_free(zone);
    return TANVORO_RESULT_OK;
}

/* Waits until Enter is pressed, or the server answers no more. */
static TanvoroResult wait_for_enter(TanvoroServerHandle *server) {
    struct pollfd input = {.fd = STDIN_FILENO, .events = POLLIN};
    while (poll(&input, 1, 2000) == 0) {
        const TanvoroResult result = INIT_serverIsReady(server, NULL);
        if (result != TANVORO_RESULT_OK && result != TANVORO_RESULT_BUSY) return result;
    }
    return TANVORO_RESULT_OK;
}

static TanvoroResult follow_status(TanvoroServerHandle *server) {
    enum { EVENTS, MESSAGES, STORAGE, COUNT };
    TanvoroNBTicket tickets[COUNT]; /* of the calls that go on while the program waits for Enter */
    for (int i = 0; i < COUNT; i++) NB_zero(&tickets[i]);
    TanvoroResult result = SERVER_getEvents(server, print_event, &tickets[EVENTS]);
    if (result == TANVORO_RESULT_OK) result = SERVER_getStatusEvents(server, print_message, &tickets[MESSAGES]);
    if (result == TANVORO_RESULT_OK)
        result = SERVER_getStorageInfoEventsEx(server, print_storage, NULL, &tickets[STORAGE]);
    if (result == TANVORO_RESULT_OK) result = wait_for_enter(server);
    for (int i = 0; i < COUNT; i++) NB_cancel_block_destroy(&tickets[i]); /* one that has not begun is left alone */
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
    tanvoro_setTraceHook(NULL, NULL); /* it would also tell of every event that is not for this program */
    if (result == TANVORO_RESULT_OK) {
        result = print_status(&server);
        if (result == TANVORO_RESULT_OK) result = follow_status(&server);
        INIT_disconnectFromServer(&server, NULL);
    }
    if (result != TANVORO_RESULT_OK) fprintf(stderr, "%s\n", trpc_enum_TanvoroResult_get_description(result));
    return result == TANVORO_RESULT_OK ? 0 : 1;
}
