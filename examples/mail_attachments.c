/* usage: mail_attachments SERVER PORT FOLDER
   Saves the attachments of new mail, and marks that mail as seen. It logs in with MAIL_USER and
   MAIL_PASSWORD, under TLS. */
#include <quorveledi.h>
#include <stdio.h>
#include <stdlib.h>

static int Set(void* imap, int property, const void* value) {
    return QuorvelEDI_IMAP_Set(imap, property, 0, value, 0);
}

static const char* Text(void* imap, int property, int index) {
    return QuorvelEDI_IMAP_Get(imap, property, index, NULL, NULL);
}

static int Number(void* imap, int property) {
    return QUORVELEDI_TO_INT(QuorvelEDI_IMAP_Get(imap, property, 0, NULL, NULL));
}

static int Call(void* imap, int method, const char* argument) {
    void* arguments[2] = {(void*)argument};
    int lengths[2] = {0};
    return QuorvelEDI_IMAP_Do(imap, method, 1, arguments, lengths, NULL);
}

/* The file name of a part is the sender's text, so the files get names of our own. */
static int SaveAttachments(void* imap, unsigned long uid, const char* folder) {
    char text[4096];
    snprintf(text, sizeof text, "%lu", uid);
    if (Set(imap, QUORVELEDI_IMAP_MESSAGE_SET, text) ||
        Call(imap, QUORVELEDI_IMAP_DO_FETCH_MESSAGE_INFO, NULL)) {
        return 1;
    }
    for (int part = 0; part < Number(imap, QUORVELEDI_IMAP_MESSAGE_PART_COUNT); ++part) {
        if (*Text(imap, QUORVELEDI_IMAP_MESSAGE_PART_FILENAME, part) == 0) {
            continue;
        }
        snprintf(text, sizeof text, "%s/%lu-%d", folder, uid, part);
        if (Set(imap, QUORVELEDI_IMAP_LOCAL_FILE, text) ||
            Call(imap, QUORVELEDI_IMAP_DO_FETCH_MESSAGE_PART,
                 Text(imap, QUORVELEDI_IMAP_MESSAGE_PART_ID, part))) {
            return 1;
        }
        puts(text);
    }
    return Call(imap, QUORVELEDI_IMAP_DO_ADD_MESSAGE_FLAGS, "\\Seen") != 0;
}

/* The next action empties the list of what was found, so it is copied first. */
static int SaveAll(void* imap, const char* folder) {
    const int count = Number(imap, QUORVELEDI_IMAP_MESSAGE_INFO_COUNT);
    unsigned long* uids = calloc((size_t)count + 1, sizeof *uids);
    int failed = uids == NULL;
    for (int i = 0; i < count && !failed; ++i) {
        uids[i] = strtoul(Text(imap, QUORVELEDI_IMAP_MESSAGE_INFO_MESSAGE_ID, i), NULL, 10);
    }
    for (int i = 0; i < count && !failed; ++i) {
        failed = SaveAttachments(imap, uids[i], folder);
    }
    free(uids);
    return failed;
}

int main(int count, char* arguments[]) {
    if (count != 4) {
        fputs("usage: mail_attachments SERVER PORT FOLDER\n", stderr);
        return 2;
    }
    void* imap = QuorvelEDI_IMAP_Create(NULL, NULL, NULL, 0);
    const int failed = Set(imap, QUORVELEDI_IMAP_MAIL_SERVER, arguments[1]) ||
                       Set(imap, QUORVELEDI_IMAP_MAIL_PORT, QUORVELEDI_INT(atoi(arguments[2]))) ||
                       Set(imap, QUORVELEDI_IMAP_SSL_ENABLED, QUORVELEDI_INT(1)) ||
                       Set(imap, QUORVELEDI_IMAP_USER, getenv("MAIL_USER")) ||
                       Set(imap, QUORVELEDI_IMAP_PASSWORD, getenv("MAIL_PASSWORD")) ||
                       Set(imap, QUORVELEDI_IMAP_UID_MODE, QUORVELEDI_INT(1)) ||
                       Set(imap, QUORVELEDI_IMAP_PEEK_MODE, QUORVELEDI_INT(1)) ||
                       Set(imap, QUORVELEDI_IMAP_AUTO_DECODE_PARTS, QUORVELEDI_INT(1)) ||
                       Call(imap, QUORVELEDI_IMAP_DO_CONFIG, "FetchAfterSearch=False") ||
                       Call(imap, QUORVELEDI_IMAP_DO_SELECT_MAILBOX, NULL) ||
                       Call(imap, QUORVELEDI_IMAP_DO_SEARCH_MAILBOX, "UNSEEN") ||
                       SaveAll(imap, arguments[3]) ||
                       Call(imap, QUORVELEDI_IMAP_DO_DISCONNECT, NULL);
    if (failed) {
        fprintf(stderr, "error %d: %s\n", QuorvelEDI_IMAP_GetLastErrorCode(imap),
                QuorvelEDI_IMAP_GetLastError(imap));
    }
    QuorvelEDI_IMAP_Destroy(imap);
    return failed;
}
