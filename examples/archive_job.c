/* Archives a job of a print server in a folder of this workstation, deletes it there, and restores it from the
 * archive.
 *     archive_job ADDRESS JOB FOLDER [USER PASSWORD] */
#include <stdio.h>
#include <tanvoro/tanvoro.h>

static TanvoroResult archive_and_restore(TanvoroSessionHandle *session, const char *job_id, const char *folder) {
    char *archive = NULL, *new_id = NULL;
    TanvoroResult result = JOBM_archiveJob(session, job_id, 1, 1, 1, folder, &archive, NULL);
    if (result == TANVORO_RESULT_OK) {
        printf("Job %s is in the folder %s now.\n", job_id, archive);
        result = JOBM_performActionForSingleJob(session, TANVORO_JOBACTION_DELETE, job_id, NULL);
    }
    if (result == TANVORO_RESULT_OK) {
        char path[1024];
        snprintf(path, sizeof path, "%s/%s", folder, archive);
        result = JOBM_unarchiveFromPath(session, 1, path, &new_id, NULL);
    }
    if (result == TANVORO_RESULT_OK) printf("It is back as job %s.\n", new_id);
    tanvoro_free(archive);
    tanvoro_free(new_id);
    return result;
}

/* Gets what the library has to say, such as why a connect failed. */
static void tell(char *text, void *file) {
    fputs(text, (FILE *)file);
}

int main(int argc, char **argv) {
    if (argc < 4) {
        fprintf(stderr, "usage: archive_job ADDRESS JOB FOLDER [USER PASSWORD]\n");
        return 2;
    }
    tanvoro_setTraceHook(tell, stderr);
    TanvoroServerHandle server;
    TanvoroSessionHandle session;
    TanvoroResult result =
        INIT_connectToServer(argv[1], argc > 4 ? argv[4] : NULL, argc > 5 ? argv[5] : NULL, &server, NULL);
    if (result == TANVORO_RESULT_OK) {
        result = JOBM_openSession(&server, &session, NULL);
        if (result == TANVORO_RESULT_OK) {
            result = archive_and_restore(&session, argv[2], argv[3]);
            JOBM_closeSession(&session, NULL);
        }
        INIT_disconnectFromServer(&server, NULL);
    }
    if (result != TANVORO_RESULT_OK) fprintf(stderr, "%s\n", trpc_enum_TanvoroResult_get_description(result));
    return result == TANVORO_RESULT_OK ? 0 : 1;
}
