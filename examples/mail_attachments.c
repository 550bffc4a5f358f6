/* usage: mail_attachments SERVER PORT FOLDER
   Saves the attachments of new mail, and marks that mail as seen. It logs in with MAIL_USER and
   MAIL_PASSWORD, under TLS. */
#include <quorveledi.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>

static int Set(void* imap, int property, const void* value) {
    return QuorvelEDI_IMAP_Set(imap, property, 0, value, 0);
}

static const char* Text(void* imap, int property, int index) {
    return (const char*)QuorvelEDI_IMAP_Get(imap, property, index, NULL, NULL);
}

static int Number(void* imap, int property) {
    return QUORVELEDI_TO_INT(QuorvelEDI_IMAP_Get(imap, property, 0, NULL, NULL));
}

static int Call(void* imap, int method, const char* argument) {
    void* arguments[2] = {(void*)argument};
    int lengths[2] = {0};
    return QuorvelEDI_IMAP_Do(imap, method, 1, arguments, lengths, NULL);
}

/* The file name of a part is the sender's text, so the files get names of our own. The same UID
   means the same message only as long as the mailbox keeps its UIDVALIDITY. */
static int SavePart(void* imap, const char* id, unsigned long uid, const char* folder) {
    char path[4096];
    snprintf(path, sizeof path, "%s/%s-%lu-%s", folder, Text(imap, QUORVELEDI_IMAP_UID_VALIDITY, 0),
             uid, id);
    if (Set(imap, QUORVELEDI_IMAP_LOCAL_FILE, path) ||
        Call(imap, QUORVELEDI_IMAP_DO_FETCH_MESSAGE_PART, id)) {
        return 1;
    }
    puts(path);
    return 0;
}

static int SaveAttachments(void* imap, unsigned long uid, const char* folder) {
    char set[32];
    snprintf(set, sizeof set, "%lu", uid);
    if (Set(imap, QUORVELEDI_IMAP_MESSAGE_SET, set) ||
        Call(imap, QUORVELEDI_IMAP_DO_FETCH_MESSAGE_INFO, NULL)) {
        return 1;
    }
    if (Number(imap, QUORVELEDI_IMAP_MESSAGE_INFO_COUNT) == 0) {
        return 0; /* somebody has removed it since the search */
    }
    /* A message without parts can be a document itself. */
    const int parts = Number(imap, QUORVELEDI_IMAP_MESSAGE_PART_COUNT);
    if (parts == 0 &&
        strncmp(Text(imap, QUORVELEDI_IMAP_MESSAGE_CONTENT_TYPE, 0), "text/", 5) != 0 &&
        SavePart(imap, "1", uid, folder)) {
        return 1;
    }
    for (int part = 0; part < parts; ++part) {
        if (*Text(imap, QUORVELEDI_IMAP_MESSAGE_PART_FILENAME, part) != 0 &&
            SavePart(imap, Text(imap, QUORVELEDI_IMAP_MESSAGE_PART_ID, part), uid, folder)) {
            return 1;
        }
    }
    return Call(imap, QUORVELEDI_IMAP_DO_ADD_MESSAGE_FLAGS, "\\Seen") != 0;
}

/* The next action empties the list of what was found, so it is copied first. */
static int SaveAll(void* imap, const char* folder) {
    const int count = Number(imap, QUORVELEDI_IMAP_MESSAGE_INFO_COUNT);
    unsigned long* uids = (unsigned long*)calloc((size_t)count + 1, sizeof *uids);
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
        fputs("usage: MAIL_USER=... MAIL_PASSWORD=... mail_attachments SERVER PORT FOLDER\n",
              stderr);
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
                       /* A run that has failed leaves files, which the next one writes again. */
                       Set(imap, QUORVELEDI_IMAP_OVERWRITE, QUORVELEDI_INT(1)) ||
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
