/* usage: as2_send DATA_DIR PARTNER FILE [MESSAGE_ID]
   Sends the file to a partner of the profile tree, protected as that profile says, and prints the
   verdict on the receipt. After a failure it prints the id of the message: the partner may have it,
   and only with the same id he won't store it twice. */
#include <quorveledi.h>
#include <stdio.h>

static int Report(int code, const char* text) {
    if (code != 0) {
        fprintf(stderr, "error %d: %s\n", code, text);
    }
    return code;
}

static int Call(void* sender, int method, void* argument) {
    int length = 0;
    const int code =
        QuorvelEDI_AS2Sender_Do(sender, method, argument != NULL, &argument, &length, NULL);
    return Report(code, QuorvelEDI_AS2Sender_GetLastError(sender));
}

static const char* Text(void* sender, int property) {
    return (const char*)QuorvelEDI_AS2Sender_Get(sender, property, 0, NULL, NULL);
}

static int LoadProfile(void* sender, void* profiles, const char* name) {
    void* arguments[2] = {(void*)name};
    int lengths[2] = {0};
    const int code = QuorvelEDI_AS2ProfileMgr_Do(
        profiles, QUORVELEDI_AS2PROFILEMGR_DO_GET_PROFILE_TEXT, 1, arguments, lengths, NULL);
    return code != 0 ? Report(code, QuorvelEDI_AS2ProfileMgr_GetLastError(profiles))
                     : Call(sender, QUORVELEDI_AS2SENDER_DO_LOAD_PROFILE, arguments[1]);
}

/* Post has succeeded: a receipt that was due in the reply has passed every check. */
static void PrintVerdict(void* sender) {
    printf("sent as <%s>\n", Text(sender, QUORVELEDI_AS2SENDER_MESSAGE_ID));
    if (*Text(sender, QUORVELEDI_AS2SENDER_MDN_TO) == 0) {
        puts("no receipt was asked for");
    } else if (*Text(sender, QUORVELEDI_AS2SENDER_MDN_DELIVERY_OPTION) != 0) {
        puts("the receipt comes later");
    } else if (*Text(sender, QUORVELEDI_AS2SENDER_MDN_RECEIPT_SIGNING_PROTOCOL) == 0) {
        puts("receipt says processed, but is not signed");
    } else {
        printf("receipt verified: signed by %s, for a message with the hash %s\n",
               Text(sender, QUORVELEDI_AS2SENDER_RECEIPT_SIGNER_CERT_SUBJECT),
               Text(sender, QUORVELEDI_AS2SENDER_MDN_RECEIPT_MIC_VALUE));
    }
}

int main(int count, char* arguments[]) {
    if (count < 4 || count > 5) {
        fputs("usage: as2_send DATA_DIR PARTNER FILE [MESSAGE_ID]\n", stderr);
        return 2;
    }
    void* profiles = QuorvelEDI_AS2ProfileMgr_Create(NULL, NULL, NULL, 0);
    void* sender = QuorvelEDI_AS2Sender_Create(NULL, NULL, NULL, 0);
    QuorvelEDI_AS2Sender_Set(sender, QUORVELEDI_AS2SENDER_EDI_INPUT_FILE, 0, arguments[3], 0);
    if (count == 5) {
        QuorvelEDI_AS2Sender_Set(sender, QUORVELEDI_AS2SENDER_MESSAGE_ID, 0, arguments[4], 0);
    }
    const int code = QuorvelEDI_AS2ProfileMgr_Set(profiles, QUORVELEDI_AS2PROFILEMGR_DATA_DIR, 0,
                                                  arguments[1], 0);
    int failed = Report(code, QuorvelEDI_AS2ProfileMgr_GetLastError(profiles)) ||
                 LoadProfile(sender, profiles, "self") ||
                 LoadProfile(sender, profiles, arguments[2]);
    if (!failed) {
        failed = Call(sender, QUORVELEDI_AS2SENDER_DO_POST, NULL) != 0;
        if (failed) {
            fprintf(stderr, "to send it again, add its id: %s\n",
                    Text(sender, QUORVELEDI_AS2SENDER_MESSAGE_ID));
        } else {
            PrintVerdict(sender);
        }
    }
    QuorvelEDI_AS2Sender_Destroy(sender);
    QuorvelEDI_AS2ProfileMgr_Destroy(profiles);
    return failed;
}
