/* usage: as2_receive DATA_DIR PORT [POSTS]
   Receives AS2 messages on the loopback address from the partners of a profile tree, and answers
   with receipts. The port 0 lets the system choose. With POSTS, it ends after so many.

   This is no web server: it serves one POST at a time, and only with a Content-Length. */
#define _POSIX_C_SOURCE 200809L
#include <arpa/inet.h>
#include <quorveledi.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>
#include <strings.h>
#include <sys/socket.h>
#include <sys/time.h>
#include <unistd.h>

static void* profiles;
static void* receiver;

static const char* Text(int property) {
    return (const char*)QuorvelEDI_AS2Receiver_Get(receiver, property, 0, NULL, NULL);
}

static int Call(int method, const void* argument) {
    void* arguments[2] = {(void*)argument};
    int lengths[2] = {0};
    return QuorvelEDI_AS2Receiver_Do(receiver, method, 1, arguments, lengths, NULL);
}

/* Why an encrypted message was refused stands only here and in the log. Never tell the sender. */
static int OnEvent(void* parameter, int event, int count, void* values[], int lengths[]) {
    (void)parameter, (void)count, (void)lengths;
    if (event == QUORVELEDI_AS2RECEIVER_ON_ERROR) {
        fprintf(stderr, "error event %d: %s\n", QUORVELEDI_TO_INT(values[0]),
                (const char*)values[1]);
    }
    return 0;
}

static int ApplyProfile(const char* name) {
    void* arguments[2] = {(void*)name};
    int lengths[2] = {0};
    if (QuorvelEDI_AS2ProfileMgr_Do(profiles, QUORVELEDI_AS2PROFILEMGR_DO_GET_PROFILE_TEXT, 1,
                                    arguments, lengths, NULL) != 0) {
        return 0;
    }
    if (Call(QUORVELEDI_AS2RECEIVER_DO_APPLY_PARTNER_PROFILE, arguments[1]) != 0) {
        fprintf(stderr, "%s\n", QuorvelEDI_AS2Receiver_GetLastError(receiver));
        return 0;
    }
    return 1;
}

static void SendAll(int connection, const char* bytes, size_t count) {
    for (ssize_t sent; count > 0 && (sent = send(connection, bytes, count, MSG_NOSIGNAL)) > 0;) {
        bytes += sent;
        count -= (size_t)sent;
    }
}

static void Answer(int connection, const char* status, const char* headers, const char* body,
                   int length) {
    char start[200];
    snprintf(start, sizeof start, "HTTP/1.1 %s\r\nConnection: close\r\nContent-Length: %d\r\n",
             status, length);
    SendAll(connection, start, strlen(start));
    SendAll(connection, headers, strlen(headers));
    SendAll(connection, "\r\n", 2);
    SendAll(connection, body, (size_t)length);
}

/* Copies a POST, without its first line, into the file. Returns the status of a refusal, or NULL.
 */
static const char* Spool(int connection, FILE* input, FILE* file) {
    char buffer[65536];
    long long left = -1;
    if (fgets(buffer, sizeof buffer, input) == NULL || strncmp(buffer, "POST ", 5) != 0) {
        return "405 Method Not Allowed";
    }
    do {
        if (fgets(buffer, sizeof buffer, input) == NULL || ftell(file) > 5000) {
            return "400 Bad Request";
        }
        if (strncasecmp(buffer, "Content-Length:", 15) == 0) {
            left = strtoll(buffer + 15, NULL, 10);
        } else if (strncasecmp(buffer, "Transfer-Encoding:", 18) == 0) {
            return "411 Length Required";
        } else if (strncasecmp(buffer, "Expect:", 7) == 0) {
            SendAll(connection, "HTTP/1.1 100 Continue\r\n\r\n", 25);
        }
        fputs(buffer, file);
    } while (strcmp(buffer, "\r\n") != 0);
    if (left < 0) {
        return "411 Length Required";
    }
    while (left > 0) {
        const size_t count =
            fread(buffer, 1, left < (long long)sizeof buffer ? (size_t)left : sizeof buffer, input);
        if (count == 0) {
            return "400 Bad Request";
        }
        fwrite(buffer, 1, count, file);
        left -= (long long)count;
    }
    return fflush(file) == 0 && !ferror(file) ? NULL : "507 Insufficient Storage";
}

static const char* Receive(int connection, const char* path) {
    char setting[4200];
    int length = 0;
    snprintf(setting, sizeof setting, "RequestFile=%s", path);
    if (Call(QUORVELEDI_AS2RECEIVER_DO_CONFIG, setting) != 0 ||
        Call(QUORVELEDI_AS2RECEIVER_DO_READ_REQUEST, NULL) != 0) {
        return "400 Bad Request";
    }
    /* A profile only turns this on, and one partner's need is not the next one's. */
    Call(QUORVELEDI_AS2RECEIVER_DO_CONFIG, "RequireEncrypt=False");
    /* Anyone can claim a name. It only chooses the certificate that must have signed. */
    const char* partner = Text(QUORVELEDI_AS2RECEIVER_AS2_FROM);
    if (strcasecmp(partner, "self") == 0 || !ApplyProfile(partner)) {
        return "403 Forbidden";
    }
    /* A profile without an Organization has no folders, and the payload would end with us. */
    if (*Text(QUORVELEDI_AS2RECEIVER_INCOMING_DIRECTORY) == 0) {
        return "500 Internal Server Error";
    }

    const int code = Call(QUORVELEDI_AS2RECEIVER_DO_PROCESS_REQUEST, NULL);
    if (code == 0) {
        const char* stored = Text(QUORVELEDI_AS2RECEIVER_EDI_FILE);
        printf("accepted: %s\n", *stored != 0 ? stored : "nothing new to store");
    } else {
        printf("error %d\n", code); /* the partner's log has the text */
    }
    const char* receipt = (const char*)QuorvelEDI_AS2Receiver_Get(
        receiver, QUORVELEDI_AS2RECEIVER_RECEIPT_CONTENT, 0, &length, NULL);
    /* A refusal travels inside the receipt. Who asked for none can only be told by the status. */
    const int wantsReceipt = *Text(QUORVELEDI_AS2RECEIVER_MDN_TO) != 0;
    Answer(connection, code == 0 || (wantsReceipt && length > 0) ? "200 OK" : "400 Bad Request",
           Text(QUORVELEDI_AS2RECEIVER_RECEIPT_HEADERS), receipt, length);
    return NULL;
}

static void Serve(int connection, const char* folder) {
    const struct timeval patience = {60, 0};
    char path[4096];
    snprintf(path, sizeof path, "%s/request-XXXXXX", folder);
    setsockopt(connection, SOL_SOCKET, SO_RCVTIMEO, &patience, sizeof patience);
    setsockopt(connection, SOL_SOCKET, SO_SNDTIMEO, &patience, sizeof patience);
    const int spool = mkstemp(path);
    if (spool < 0) {
        perror(path);
        exit(1);
    }
    FILE* input = fdopen(connection, "r");
    FILE* file = fdopen(spool, "w");
    if (input == NULL || file == NULL) {
        perror("as2_receive");
        exit(1);
    }
    const char* refusal = Spool(connection, input, file);
    if (refusal != NULL || (refusal = Receive(connection, path)) != NULL) {
        printf("refused: %s\n", refusal);
        Answer(connection, refusal, "", "", 0);
    }
    remove(path);
    fclose(file);
    fclose(input);
}

static int Listen(int port) {
    const int on = 1;
    struct sockaddr_in address;
    socklen_t size = sizeof address;
    memset(&address, 0, size);
    address.sin_family = AF_INET;
    address.sin_port = htons((uint16_t)port);
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    const int listener = socket(AF_INET, SOCK_STREAM, 0);
    if (listener < 0 || setsockopt(listener, SOL_SOCKET, SO_REUSEADDR, &on, sizeof on) != 0 ||
        bind(listener, (struct sockaddr*)&address, size) != 0 || listen(listener, 16) != 0 ||
        getsockname(listener, (struct sockaddr*)&address, &size) != 0) {
        perror("as2_receive");
        exit(1);
    }
    printf("listening on port %d\n", ntohs(address.sin_port));
    return listener;
}

int main(int count, char* arguments[]) {
    if (count < 3) {
        fputs("usage: as2_receive DATA_DIR PORT [POSTS]\n", stderr);
        return 2;
    }
    profiles = QuorvelEDI_AS2ProfileMgr_Create(NULL, NULL, NULL, 0);
    receiver = QuorvelEDI_AS2Receiver_Create(OnEvent, NULL, NULL, 0);
    QuorvelEDI_AS2ProfileMgr_Set(profiles, QUORVELEDI_AS2PROFILEMGR_DATA_DIR, 0, arguments[1], 0);
    Call(QUORVELEDI_AS2RECEIVER_DO_CONFIG, "RequireSign=True");
    Call(QUORVELEDI_AS2RECEIVER_DO_CONFIG, "DetectDuplicates=True");
    /* Our profile gives one certificate at a time: to decrypt with, then to sign with. */
    int isReady = ApplyProfile("self");
    Call(QUORVELEDI_AS2RECEIVER_DO_CONFIG, "CertificateType=1");
    isReady = isReady && ApplyProfile("self") && *Text(QUORVELEDI_AS2RECEIVER_CERT_SUBJECT) != 0;

    if (isReady) {
        const int listener = Listen(atoi(arguments[2]));
        for (long long served = 0; count == 3 || served < atoi(arguments[3]); ++served) {
            fflush(stdout);
            const int connection = accept(listener, NULL, NULL);
            if (connection >= 0) {
                Serve(connection, arguments[1]);
            }
        }
        close(listener);
    } else {
        fprintf(stderr, "%s has no profile of ours with a certificate\n", arguments[1]);
    }
    QuorvelEDI_AS2Receiver_Destroy(receiver);
    QuorvelEDI_AS2ProfileMgr_Destroy(profiles);
    return !isReady;
}
