/* The smallest host: calls the library, here without a stream to work on. */
#include <quorveledi.h>
#include <stdio.h>

int main(void) {
    const char* answer = NULL;
    if (QuorvelEDI_Stream(NULL, 508, NULL, &answer) != 0) {
        return 1;
    }
    printf("libquorveledi answers: %s\n", answer);
    return 0;
}
