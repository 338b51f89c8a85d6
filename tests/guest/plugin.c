/* A program that loads the library while it runs, gives it back in the middle of its work and loads it again.
 *     guest_plugin LIBRARY PORT */
#include <dlfcn.h>
#include <stdio.h>
#include <stdlib.h>
#include <tanvoro/tanvoro.h>
#include <unistd.h>

struct functions {
    TanvoroResult (*connect)(const char *, const char *, const char *, const char *, int32_t, int32_t, int32_t,
                             TanvoroServerHandle *, TanvoroNBTicket *);
    TanvoroResult (*disconnect)(TanvoroServerHandle *, TanvoroNBTicket *);
    TanvoroResult (*feature)(TanvoroServerHandle *, const char *, char **, TanvoroNBTicket *);
    void (*free)(void *);
};

static void require(int condition, const char *what) {
    if (condition) return;
    fprintf(stderr, "%s\n", what);
    _exit(1);
}

static void *load(const char *library, struct functions *functions) {
    void *loaded = dlopen(library, RTLD_NOW | RTLD_LOCAL);
    require(loaded != NULL, "the library cannot be loaded");
    *(void **)&functions->connect = dlsym(loaded, "INIT_connectToNonStandardServer");
    *(void **)&functions->disconnect = dlsym(loaded, "INIT_disconnectFromServer");
    *(void **)&functions->feature = dlsym(loaded, "FEAT_getFeatureValue");
    *(void **)&functions->free = dlsym(loaded, "tanvoro_free");
    require(functions->connect && functions->disconnect && functions->feature && functions->free,
            "a function is missing");
    return loaded;
}

static void ask(const struct functions *library, TanvoroServerHandle *server) {
    char *value = NULL;
    require(library->feature(server, "UTF8_VERSION", &value, NULL) == TANVORO_RESULT_OK && value,
            "a call has failed");
    library->free(value);
}

int main(int argc, char **argv) {
    require(argc == 3, "usage: guest_plugin LIBRARY PORT");
    alarm(60);
    TanvoroServerHandle first, second;
    struct functions library;

    void *loaded = load(argv[1], &library);
    require(library.connect("127.0.0.1", NULL, NULL, NULL, atoi(argv[2]), -1, 10, &first, NULL) ==
                TANVORO_RESULT_OK,
            "cannot connect");
    ask(&library, &first);
    require(dlclose(loaded) == 0, "the library cannot be closed");
    usleep(5000); /* its threads go on */

    load(argv[1], &library);
    ask(&library, &first);
    require(library.connect("127.0.0.1", NULL, NULL, NULL, atoi(argv[2]), -1, 10, &second, NULL) ==
                TANVORO_RESULT_OK,
            "cannot connect again");
    ask(&library, &second);
    require(library.disconnect(&first, NULL) == TANVORO_RESULT_OK, "cannot disconnect");
    require(library.disconnect(&second, NULL) == TANVORO_RESULT_OK, "cannot disconnect again");
    return 3;
}
