/* Watches the job queues of several print servers, also through their restarts, until Enter is pressed.
 *     watch_servers ADDRESS... */
#include <poll.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>
#include <tanvoro/tanvoro.h>
#include <time.h>
#include <unistd.h>

struct watched {
    const char *address;
    TanvoroServerHandle *server; /* the library's, which connects it again whenever the connection breaks */
    TanvoroSessionHandle session;
    int32_t connects; /* how often the server has been connected, as far as this program has noticed */
    time_t next_monitor;
    TanvoroNBTicket connect, events, monitor;
};

static void say(const struct watched *watched, const char *what, const char *more) {
    printf("%s  %s  %s\n", watched->address, what, more);
    fflush(stdout);
}

static void print_event(TanvoroJobEvent *event, void *watched) {
    const TanvoroAttributes *attributes = event->attributes;
    if (!event->job_id) say(watched, "-- and now --", "");
    if (event->event_type == TANVORO_JOBEVENTTYPE_DELETED) say(watched, event->job_id, "deleted");
    for (int32_t i = 0; attributes && i < attributes->num_attributes; i++)
        if (strcmp(attributes->keys[i], "status") == 0 && attributes->values[i])
            say(watched, event->job_id, attributes->values[i]);
}

/* A new connection keeps the subscriptions of the former one. It keeps no session, and nobody tells what has
 * changed between the two. So the program begins anew, which brings the list of jobs again. */
static void begin(struct watched *watched) {
    say(watched, watched->connects > 1 ? "connected again" : "connected", "with these jobs:");
    INIT_setTimeout(watched->server, 30, NULL); /* or a call would wait for a dead server until that is back */
    NB_cancel_block_destroy(&watched->events);
    NB_cancel_block_destroy(&watched->monitor);
    TanvoroResult result = JOBM_openSession(watched->server, &watched->session, NULL);
    if (result == TANVORO_RESULT_OK)
        result = JOBM_getEventsEx(&watched->session, 1, print_event, watched, &watched->events);
    if (result == TANVORO_RESULT_OK) result = INIT_monitorServer(watched->server, 2, 20, &watched->monitor);
    if (result != TANVORO_RESULT_OK) say(watched, "failed:", trpc_enum_TanvoroResult_get_description(result));
}

/* The connect counts on its ticket how often it has connected the server; the monitor ends when the server does not
 * answer. The connection can outlast that, and then the monitor is started again, though not all the time: the
 * server may have no connection left for it. Without a connection it does not start. */
static void look_after(struct watched *watched) {
    int32_t connects = 0;
    TanvoroResult monitor;
    NB_checkTicket(&watched->connect, NULL, &connects, NULL);
    if (connects != watched->connects) {
        watched->connects = connects;
        begin(watched);
    } else if (NB_checkTicket(&watched->monitor, NULL, NULL, &monitor) == TANVORO_RESULT_OK &&
               monitor != TANVORO_RESULT_PENDING && time(NULL) >= watched->next_monitor) {
        NB_destroy(&watched->monitor);
        say(watched, "does not answer;", "waiting until it is back");
        INIT_monitorServer(watched->server, 2, 20, &watched->monitor);
        watched->next_monitor = time(NULL) + 20;
    }
}

/* Tells whether the server was there at the end. */
static int end(struct watched *watched) {
    TanvoroResult monitor = TANVORO_RESULT_OK;
    NB_checkTicket(&watched->monitor, NULL, NULL, &monitor);
    NB_cancel_block_destroy(&watched->monitor);
    NB_cancel_block_destroy(&watched->events);
    if (monitor == TANVORO_RESULT_PENDING) JOBM_closeSession(&watched->session, NULL);
    NB_cancel_block_destroy(&watched->connect); /* which disconnects */
    return monitor == TANVORO_RESULT_PENDING;
}

/* Gets what the library has to say, such as why a connect failed. Each server is connected by a thread of its own,
 * which says the same at every attempt. */
static void tell(char *text, void *file) {
    static _Thread_local char last[256];
    if (strncmp(text, last, sizeof last - 1) == 0) return;
    snprintf(last, sizeof last, "%s", text);
    fputs(text, file);
}

int main(int argc, char **argv) {
    const int count = argc - 1;
    struct watched *servers = calloc((size_t)argc, sizeof *servers);
    if (count < 1 || !servers) {
        fprintf(stderr, "usage: watch_servers ADDRESS...\n");
        return 2;
    }
    tanvoro_setTraceHook(tell, stderr);
    for (int i = 0; i < count; i++) {
        servers[i].address = argv[i + 1];
        NB_zero(&servers[i].connect);
        NB_zero(&servers[i].events);
        NB_zero(&servers[i].monitor);
        INIT_connect(servers[i].address, NULL, NULL, NULL, NULL, NULL, -1, -1, 30, -1, 1, &servers[i].server,
                     &servers[i].connect);
    }
    struct pollfd input = {.fd = STDIN_FILENO, .events = POLLIN};
    while (poll(&input, 1, 200) == 0)
        for (int i = 0; i < count; i++) look_after(&servers[i]);
    int there = 0;
    for (int i = 0; i < count; i++) there += end(&servers[i]);
    free(servers);
    return there == count ? 0 : 1;
}
