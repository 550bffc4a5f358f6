/* Hands a file to an FTP server so that nobody picks up half of it, lists the folder, and fetches
   the file again. Everything travels under TLS. */
#include <quorveledi.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>

static void* ftp;

static void check(int code) {
    if (code != 0) {
        fprintf(stderr, "error %d: %s\n", code, QuorvelEDI_FTP_GetLastError(ftp));
        QuorvelEDI_FTP_Destroy(ftp);
        exit(1);
    }
}

static void set(int property, const void* value) {
    check(QuorvelEDI_FTP_Set(ftp, property, 0, value, 0));
}

static void call(int method, const char* argument) {
    void* arguments[1] = {(void*)argument};
    int lengths[1] = {0};
    check(QuorvelEDI_FTP_Do(ftp, method, argument != NULL, arguments, lengths, NULL));
}

static int on_event(void* host, int event, int count, void* parameters[], int lengths[]) {
    (void)host, (void)count, (void)lengths;
    if (event == QUORVELEDI_FTP_ON_DIR_LIST) {
        printf("%12lld  %s\n", (long long)*(int64_t*)parameters[3], (const char*)parameters[1]);
    }
    return 0;
}

int main(int argc, char** argv) {
    if (argc != 4) {
        fputs("usage: FTP_PASSWORD=... ftp_exchange ftp://USER@HOST[:PORT][/FOLDER/] FILE COPY\n",
              stderr);
        return 2;
    }
    const char* slash = strrchr(argv[2], '/');
    const char* name = slash == NULL ? argv[2] : slash + 1;
    char temporary[300];
    snprintf(temporary, sizeof temporary, "%s.part", name);

    ftp = QuorvelEDI_FTP_Create(on_event, NULL, NULL, 0);
    set(QUORVELEDI_FTP_REMOTE_HOST, argv[1]);
    if (getenv("FTP_PASSWORD") != NULL) {
        set(QUORVELEDI_FTP_PASSWORD, getenv("FTP_PASSWORD"));
    }
    if (strncmp(argv[1], "ftps:", 5) != 0) {
        set(QUORVELEDI_FTP_SSL_START_MODE, QUORVELEDI_INT(2)); /* AUTH TLS before the login */
    }
    set(QUORVELEDI_FTP_TRANSFER_MODE, QUORVELEDI_INT(2)); /* only this one keeps every byte */

    set(QUORVELEDI_FTP_LOCAL_FILE, argv[2]);
    set(QUORVELEDI_FTP_REMOTE_FILE, temporary);
    call(QUORVELEDI_FTP_DO_UPLOAD, NULL);
    call(QUORVELEDI_FTP_DO_RENAME_FILE, name);

    set(QUORVELEDI_FTP_REMOTE_FILE, "");
    call(QUORVELEDI_FTP_DO_LIST_DIRECTORY_LONG, NULL);

    /* The local name is our own: one from a listing could lead anywhere. */
    set(QUORVELEDI_FTP_LOCAL_FILE, argv[3]);
    set(QUORVELEDI_FTP_REMOTE_FILE, name);
    call(QUORVELEDI_FTP_DO_DOWNLOAD, NULL);
    call(QUORVELEDI_FTP_DO_LOGOFF, NULL);
    QuorvelEDI_FTP_Destroy(ftp);
    return 0;
}
