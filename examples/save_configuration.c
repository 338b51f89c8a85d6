/* Saves the configuration of a print server in a file of this workstation, from which SYSCONF_restoreConfiguration
 * can bring it back.
 *     save_configuration ADDRESS FILE [USER PASSWORD] */
#include <stdio.h>
#include <tanvoro/tanvoro.h>

/* Gets what the library has to say, such as why a connect failed. */
static void tell(char *text, void *file) {
    fputs(text, (FILE *)file);
}

int main(int argc, char **argv) {
    if (argc < 3) {
        fprintf(stderr, "usage: save_configuration ADDRESS FILE [USER PASSWORD]\n");
        return 2;
    }
    tanvoro_setTraceHook(tell, stderr);
    TanvoroServerHandle server;
    TanvoroResult result =
        INIT_connectToServer(argv[1], argc > 3 ? argv[3] : NULL, argc > 4 ? argv[4] : NULL, &server, NULL);
    if (result == TANVORO_RESULT_OK) {
        result = SYSCONF_saveConfiguration(&server, argv[2], NULL);
        if (result == TANVORO_RESULT_OK) printf("The server's configuration is in %s.\n", argv[2]);
        INIT_disconnectFromServer(&server, NULL);
    }
    if (result != TANVORO_RESULT_OK) fprintf(stderr, "%s\n", trpc_enum_TanvoroResult_get_description(result));
    return result == TANVORO_RESULT_OK ? 0 : 1;
}
