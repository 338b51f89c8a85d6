/* Prints the job log of a print server as a table.
 *     job_log ADDRESS [USER PASSWORD] */
#include <stdio.h>
#include <string.h>
#include <tanvoro/tanvoro.h>

static const struct {
    char *key;
    const char *heading;
    int width;
} columns[] = {{"ID", "Job", 8}, {"title", "Title", 30}, {"username", "User", 12}, {"num pages", "Pages", 5}};
enum { num_columns = sizeof columns / sizeof *columns };

static const char *attribute(const TanvoroAttributes *entry, const char *key) {
    for (int32_t i = 0; entry && i < entry->num_attributes; i++)
        if (strcmp(entry->keys[i], key) == 0 && entry->values[i]) return entry->values[i];
    return "";
}

static void print_row(const TanvoroAttributes *entry) {
    for (int i = 0; i < num_columns; i++) {
        const char *text = entry ? attribute(entry, columns[i].key) : columns[i].heading;
        printf("%-*.*s  ", columns[i].width, columns[i].width, text);
    }
    printf("\n");
}

/* The log can be long, so it is read a part at a time, and only what the table shows. */
static TanvoroResult print_log(TanvoroSessionHandle *session) {
    char *keys[num_columns];
    for (int i = 0; i < num_columns; i++) keys[i] = columns[i].key;
    TanvoroAttributes selection = {.keys = keys, .num_attributes = num_columns};

    uint64_t index;
    TanvoroResult result = ACCT_getFirstIndex(session, &index, NULL);
    if (result != TANVORO_RESULT_OK) return result;
    print_row(NULL);
    for (;;) {
        TanvoroAttributes **entries;
        int32_t count;
        result = ACCT_getJobLogWithSelectedAttributesEx(session, index, 100, &selection, &entries, &count, NULL);
        if (result == TANVORO_RESULT_OFFSET_OUT_OF_RANGE) return TANVORO_RESULT_OK; /* that was all */
        if (result != TANVORO_RESULT_OK) return result;
        for (int32_t i = 0; i < count; i++) {
            print_row(entries[i]);
            freeTanvoroAttributes(entries[i]);
        }
        tanvoro_free(entries);
        if (count == 0) return TANVORO_RESULT_OK;
        index += (uint64_t)count;
    }
}

/* Gets what the library has to say, such as why a connect failed. */
static void tell(char *text, void *file) {
    fputs(text, (FILE *)file);
}

int main(int argc, char **argv) {
    tanvoro_setTraceHook(tell, stderr);
    TanvoroServerHandle server;
    TanvoroSessionHandle session;
    TanvoroResult result = INIT_connectToServer(argc > 1 ? argv[1] : "127.0.0.1", argc > 2 ? argv[2] : NULL,
                                                argc > 3 ? argv[3] : NULL, &server, NULL);
    if (result == TANVORO_RESULT_OK) {
        result = ACCT_openSession(&server, &session, NULL);
        if (result == TANVORO_RESULT_OK) {
            result = print_log(&session);
            ACCT_closeSession(&session, NULL);
        }
        INIT_disconnectFromServer(&server, NULL);
    }
    if (result != TANVORO_RESULT_OK) fprintf(stderr, "%s\n", trpc_enum_TanvoroResult_get_description(result));
    return result == TANVORO_RESULT_OK ? 0 : 1;
}
