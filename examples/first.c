/* Connects to a print server and lists its features:  first [ADDRESS [USER PASSWORD]] */
#include <stdio.h>
#include <tanvoro/tanvoro.h>

/* Gets what the library has to say, such as why a connect failed. */
static void tell(char *text, void *file) {
    fputs(text, (FILE *)file);
}

int main(int argc, char **argv) {
    TanvoroServerHandle server;
    char **names, **values;
    int32_t count;
    tanvoro_setTraceHook(tell, stderr);
    TanvoroResult result = INIT_connectToServer(argc > 1 ? argv[1] : "127.0.0.1", argc > 2 ? argv[2] : NULL,
                                                argc > 3 ? argv[3] : NULL, &server, NULL);
    if (result == TANVORO_RESULT_OK) {
        result = FEAT_getFeatureList(&server, &names, &values, &count, NULL);
        if (result == TANVORO_RESULT_OK) {
            for (int32_t i = 0; i < count; i++)
                if (names[i] && values[i]) printf("%s: %s\n", names[i], values[i]);
            freeStringList(names, count);
            freeStringList(values, count);
        }
        INIT_disconnectFromServer(&server, NULL);
    }
    if (result != TANVORO_RESULT_OK) fprintf(stderr, "%s\n", trpc_enum_TanvoroResult_get_description(result));
    return result != TANVORO_RESULT_OK;
}
