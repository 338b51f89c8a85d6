/* Sends a file to a print server, which makes a job of it and prints it.
 *     print_file ADDRESS FILE [USER PASSWORD] */
#include <stdio.h>
#include <tanvoro/tanvoro.h>

static TanvoroResult print_file(TanvoroServerHandle *server, const char *file) {
    TanvoroSessionHandle session;
    TanvoroResult result = DL_openSession(server, "print", file, server->username, &session, NULL);
    if (result != TANVORO_RESULT_OK) return result;

    char job_id[TANVORO_JOB_ID_MAX];
    result = DL_getJobID(&session, job_id, NULL);
    if (result == TANVORO_RESULT_OK) result = DL_writeFile(&session, file, NULL);
    if (result == TANVORO_RESULT_OK) result = DL_closeSession(&session, NULL);
    if (result == TANVORO_RESULT_OK)
        printf("%s is job %s.\n", file, job_id);
    else
        DL_cancel(&session, NULL); /* or a part of the job would stay on the server */
    return result;
}

/* Gets what the library has to say, such as why a connect failed. */
static void tell(char *text, void *file) {
    fputs(text, (FILE *)file);
}

int main(int argc, char **argv) {
    if (argc < 3) {
        fprintf(stderr, "usage: print_file ADDRESS FILE [USER PASSWORD]\n");
        return 2;
    }
    tanvoro_setTraceHook(tell, stderr);
    TanvoroServerHandle server;
    TanvoroResult result =
        INIT_connectToServer(argv[1], argc > 3 ? argv[3] : NULL, argc > 4 ? argv[4] : NULL, &server, NULL);
    if (result == TANVORO_RESULT_OK) {
        result = print_file(&server, argv[2]);
        INIT_disconnectFromServer(&server, NULL);
    }
    if (result != TANVORO_RESULT_OK) fprintf(stderr, "%s\n", trpc_enum_TanvoroResult_get_description(result));
    return result == TANVORO_RESULT_OK ? 0 : 1;
}
