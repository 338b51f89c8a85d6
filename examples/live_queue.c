/* Prints the job queue of a print server, and then every change of a job's status, until Enter is pressed.
 *     live_queue ADDRESS [USER PASSWORD] */
#include <poll.h>
#include <stdio.h>
#include <string.h>
#include <tanvoro/tanvoro.h>
#include <unistd.h>

static const char *attribute(const TanvoroAttributes *attributes, const char *key) {
    for (int32_t i = 0; attributes && i < attributes->num_attributes; i++)
        if (strcmp(attributes->keys[i], key) == 0) return attributes->values[i];
    return NULL;
}

/* Gets first the jobs that there are, then an event without a job, and then what happens. */
static void print_event(TanvoroJobEvent *event) {
    const char *status = attribute(event->attributes, "status");
    const char *title = attribute(event->attributes, "title");
    if (!event->job_id)
        printf("-- and now --\n");
    else if (event->event_type == TANVORO_JOBEVENTTYPE_DELETED)
        printf("%s  deleted\n", event->job_id);
    else if (status && title)
        printf("%s  %-17s %s\n", event->job_id, status, title);
    else if (status) /* a change brings only what is new */
        printf("%s  %s\n", event->job_id, status);
    fflush(stdout);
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

static TanvoroResult follow_queue(TanvoroServerHandle *server) {
    TanvoroSessionHandle session;
    TanvoroResult result = JOBM_openSession(server, &session, NULL);
    if (result != TANVORO_RESULT_OK) return result;

    TanvoroNBTicket ticket; /* of the call that goes on while the program does something else */
    NB_zero(&ticket);
    result = JOBM_getEvents(&session, 1, print_event, &ticket);
    if (result == TANVORO_RESULT_OK) {
        NB_waitForProgress(&ticket, 0, 1); /* until the jobs that there are have been printed */
        result = wait_for_enter(server);
        NB_cancel_block_destroy(&ticket);
    }
    JOBM_closeSession(&session, NULL);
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
        result = follow_queue(&server);
        INIT_disconnectFromServer(&server, NULL);
    }
    if (result != TANVORO_RESULT_OK) fprintf(stderr, "%s\n", trpc_enum_TanvoroResult_get_description(result));
    return result == TANVORO_RESULT_OK ? 0 : 1;
}
