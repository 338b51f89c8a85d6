/* Lists the print servers that answer within three seconds: those of this network, or those from one address to
 * another. find_servers [FIRST_ADDRESS [LAST_ADDRESS]] */
#include <stdio.h>
#include <tanvoro/tanvoro.h>

/* Gets what the library has to say, such as why a connect failed. */
static void tell(char *text, void *file) {
    fputs(text, (FILE *)file);
}

int main(int argc, char **argv) {
    tanvoro_setTraceHook(tell, stderr);
    TanvoroDiscoveredKyrel **servers = NULL;
    int32_t count = 0;
    const char *first = argc > 1 ? argv[1] : NULL, *last = argc > 2 ? argv[2] : NULL;
    TanvoroResult result = DISCOV_getKyrelListEx(3, &servers, &count, first, last, NULL);
    if (result != TANVORO_RESULT_OK) {
        fprintf(stderr, "%s\n", trpc_enum_TanvoroResult_get_description(result));
        return 1;
    }
    for (int32_t i = 0; i < count; i++)
        printf("%-15s  %s (%s)\n", servers[i]->address, servers[i]->name,
               servers[i]->device_name ? servers[i]->device_name : "no device");
    if (count == 0) puts("No server has answered.");
    DISCOV_freeKyrelList(&servers, count, NULL);
    return count > 0 ? 0 : 1;
}
