/* A program that has functions of its own under names that the library uses too, and that ends while the library is
 * at work for it: with calls that get no answer, a subscription, and threads in the middle of calls.
 *     guest_program PORT return|exit|_exit|thread
 * Or it ends by its handler for a fault in the callback of an event:
 *     guest_program PORT fault */
#include <pthread.h>
#include <signal.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>
#include <tanvoro/tanvoro.h>
#include <unistd.h>

static void not_for_the_library(void) {
    fputs("the library has called a function of the program\n", stderr);
    abort();
}

/* Exported names, which this program does not take from the library. */
void tanvoro_free(void *block) {
    if (block) not_for_the_library();
}
void *tanvoro_malloc(int32_t size) {
    if (size) not_for_the_library();
    return NULL;
}
void freeStringList(char *const *texts, int32_t count) {
    if (texts || count) not_for_the_library();
}
TanvoroResult JOBM_closeSession(TanvoroSessionHandle *session, TanvoroNBTicket *ticket) {
    if (session || ticket) not_for_the_library();
    return TANVORO_RESULT_OK;
}
void trpc_tanvoro_global_set_dumpfile(const char *name) {
    (void)name;
    not_for_the_library();
}

/* Names from inside. */
#define OWN(name) __attribute__((visibility("default"), alias("own"))) void name(void)
__attribute__((visibility("default"))) void own(void) {
    not_for_the_library();
}
OWN(attempt);
OWN(call);
OWN(nb_destroy);
OWN(nb_wait);
OWN(readable);
OWN(run);
OWN(start_thread);
OWN(tanvoro_core_free);
OWN(trpc_call);

static TanvoroServerHandle server;
static TanvoroSessionHandle session;

static void require(int condition, const char *what) {
    if (condition) return;
    fprintf(stderr, "%s\n", what);
    _exit(1);
}

static void disconnect(void) {
    INIT_disconnectFromServer(&server, NULL);
}

static void *call_again_and_again(void *unused) {
    int32_t number;
    while (JOBM_getNumJobs(&session, &number, NULL) == TANVORO_RESULT_OK) {
    }
    return unused;
}

static void *call_without_answer(void *unused) {
    char *value = NULL;
    JOBM_getJobAttribute(&session, "job", "title", &value, NULL);
    return unused;
}

static void *end(void *unused) {
    exit(3);
    return unused;
}

static void report_fault(int signal) {
    (void)signal;
    _exit(3);
}

static void MSWSTDCALL receive(TanvoroAttrEvent *event, void *how) {
    (void)event;
    if (strcmp(how, "fault") != 0) return;
    sigset_t blocked;
    pthread_sigmask(SIG_SETMASK, NULL, &blocked);
    require(!sigismember(&blocked, SIGRTMIN), "a language cannot stop the thread");
    require(sigismember(&blocked, SIGRTMAX) && sigismember(&blocked, SIGTERM), "the thread takes others' signals");
    *(volatile char *)"read only" = 1;
}

int main(int argc, char **argv) {
    require(argc == 3, "usage: guest_program PORT HOW");
    alarm(60);
    char *how = argv[2];
    const int32_t port = atoi(argv[1]);
    signal(SIGSEGV, report_fault);
    sigset_t own; /* some thread of the program's may wait for it */
    sigemptyset(&own);
    sigaddset(&own, SIGRTMAX);
    pthread_sigmask(SIG_BLOCK, &own, NULL);
    require(INIT_connectToNonStandardServer("127.0.0.1", "operator", "secret", NULL, port, -1, 10, &server, NULL) ==
                TANVORO_RESULT_OK,
            "cannot connect");
    require(JOBM_openSession(&server, &session, NULL) == TANVORO_RESULT_OK, "cannot open a session");

    TanvoroNBTicket events, unanswered;
    NB_zero(&events);
    NB_zero(&unanswered);
    char *value = NULL;
    require(ATTR_getEventsEx(&server, receive, how, &events) == TANVORO_RESULT_OK, "cannot subscribe");
    require(JOBM_getJobAttribute(&session, "job", "title", &value, &unanswered) == TANVORO_RESULT_OK,
            "cannot call");
    pthread_t thread;
    for (int i = 0; i < 3; i++)
        require(pthread_create(&thread, NULL, call_again_and_again, NULL) == 0, "no thread");
    require(pthread_create(&thread, NULL, call_without_answer, NULL) == 0, "no thread");
    usleep(20000);

    if (strcmp(how, "fault") == 0)
        for (;;) pause();
    if (strcmp(how, "_exit") == 0) _exit(3);
    atexit(disconnect); /* as programs do that tidy up */
    if (strcmp(how, "exit") == 0) exit(3);
    if (strcmp(how, "thread") == 0) {
        require(pthread_create(&thread, NULL, end, NULL) == 0, "no thread");
        pause();
    }
    return 3;
}
