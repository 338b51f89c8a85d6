/* Connects to a print server, logs in and lists its features.
 *     first ADDRESS [USER PASSWORD] */
#include <stdio.h>
#include <tanvoro/tanvoro.h>

static TanvoroResult print_features(TanvoroServerHandle *server) {
    char **features, **values;
    int32_t count;
    const TanvoroResult result = FEAT_getFeatureList(server, &features, &values, &count, NULL);
    if (result != TANVORO_RESULT_OK) return result;
    printf("Connected as %s. The server's features:\n", server->username);
    for (int32_t i = 0; i < count; i++)
        if (features[i]) printf("  %s: %s\n", features[i], values[i] ? values[i] : "");
    freeStringList(features, count);
    freeStringList(values, count);
    return result;
}

int main(int argc, char **argv) {
    TanvoroServerHandle server;
    TanvoroResult result = INIT_connectToServer(argc > 1 ? argv[1] : "127.0.0.1", argc > 2 ? argv[2] : NULL,
                                                argc > 3 ? argv[3] : NULL, &server, NULL);
    if (result == TANVORO_RESULT_OK) {
        result = print_features(&server);
        INIT_disconnectFromServer(&server, NULL);
    }
    if (result != TANVORO_RESULT_OK)
        fprintf(stderr, "%s: %s\n", trpc_enum_TanvoroResult_get_name(result),
                trpc_enum_TanvoroResult_get_description(result));
    return result == TANVORO_RESULT_OK ? 0 : 1;
}
