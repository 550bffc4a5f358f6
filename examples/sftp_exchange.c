/* usage: sftp_exchange HOST PORT FINGERPRINT USER FILE      with the password in SFTP_PASSWORD
   Uploads the file, lists the folder, and downloads the file again as FILE.back. Given a wrong
   fingerprint it prints the server's, which you compare with what its owner has told you. */
#include <inttypes.h>
#include <quorveledi.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>

/* Sends a file to an SFTP server and fetches it back, stopping at the first step that fails. main
   hands the expected fingerprint to Create, and it comes back here as the callback parameter.
   During logon this handler decides whether the server's key is accepted, and later it prints each
   entry of the listing. */
static int OnEvent(void* fingerprint, int event, int count, void* values[], int lengths[]) {
    (void)count, (void)lengths;
    if (event == QUORVELEDI_SFTP_ON_SSH_SERVER_AUTHENTICATION) {
        printf("%s key %s\n", (const char*)values[2], (const char*)values[1]);
        /* Slot 6 is the answer to the library: 1 accepts the key, 0 does not. The comparison is
           exact, so case and any prefix must match what the line above prints. */
        values[6] = QUORVELEDI_INT(strcmp((char*)values[1], (char*)fingerprint) == 0);
    } else if (event == QUORVELEDI_SFTP_ON_DIR_LIST) {
        printf("%10" PRId64 " %s\n", *(const int64_t*)values[3], (const char*)values[1]);
    }
    return 0;
}

static int Set(void* sftp, int property, const char* text) {
    return QuorvelEDI_SFTP_Set(sftp, property, 0, text, 0);
}

/* Gives 0 on success and 1 on failure. The || stops at the first nonzero code, so the method does
   not run with a name that was not set; the code itself is lost, and main asks for it again. */
static int Run(void* sftp, int method, const char* localFile, const char* remoteFile) {
    return Set(sftp, QUORVELEDI_SFTP_LOCAL_FILE, localFile) ||
           Set(sftp, QUORVELEDI_SFTP_REMOTE_FILE, remoteFile) ||
           QuorvelEDI_SFTP_Do(sftp, method, 0, NULL, NULL, NULL);
}

int main(int count, char** arguments) {
    const char* password = getenv("SFTP_PASSWORD");
    /* Six counts the program name and its five arguments. */
    if (count != 6 || password == NULL) {
        fputs("usage: SFTP_PASSWORD=... sftp_exchange HOST PORT FINGERPRINT USER FILE\n", stderr);
        return 2;
    }
    const char* file = arguments[5];
    /* For "out/a.txt" the remote name is "a.txt", while the copy becomes "out/a.txt.back". */
    const char* name = strrchr(file, '/') == NULL ? file : strrchr(file, '/') + 1;
    char copy[4096];
    snprintf(copy, sizeof copy, "%s.back", file);

    void* sftp = QuorvelEDI_SFTP_Create(OnEvent, arguments[3], NULL, 0);
    void* server[] = {arguments[1], QUORVELEDI_INT(atoi(arguments[2]))};
    /* The order matters: user and password must be set before logon, and the download needs the
       uploaded file. */
    const int failed =
        Set(sftp, QUORVELEDI_SFTP_SSH_USER, arguments[4]) ||
        Set(sftp, QUORVELEDI_SFTP_SSH_PASSWORD, password) ||
        QuorvelEDI_SFTP_Do(sftp, QUORVELEDI_SFTP_DO_SSH_LOGON, 2, server, NULL, NULL) ||
        Run(sftp, QUORVELEDI_SFTP_DO_UPLOAD, file, name) ||
        Run(sftp, QUORVELEDI_SFTP_DO_LIST_DIRECTORY, "", "") ||
        Run(sftp, QUORVELEDI_SFTP_DO_DOWNLOAD, copy, name);
    if (failed) {
        fprintf(stderr, "%d: %s\n", QuorvelEDI_SFTP_GetLastErrorCode(sftp),
                QuorvelEDI_SFTP_GetLastError(sftp));
    }
    QuorvelEDI_SFTP_Destroy(sftp);
    return failed;
}
