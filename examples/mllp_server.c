/* usage: mllp_server [PORT [CLIENTS]]
   Receives HL7 messages on the loopback address, reads each with HL7Reader, and acknowledges it.
   The port 0 lets the system choose. With CLIENTS, it ends when so many have left. */
#include <quorveledi.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>
#include <time.h>

/* Runs an MLLP server on one thread and answers each HL7 message with an ACK. Both callbacks get
   the same Host as their parameter, and all state passes between them through it. When a transfer
   ends, OnServerEvent has ReadMessage run the reader, whose events fill controlId, and then
   Acknowledge builds the reply from that id. Nothing happens outside DO_DO_EVENTS, which main
   calls in a loop, so one message is read and answered before the next one can overwrite
   controlId. */
struct Host {
    void* server;
    void* reader;
    char controlId[200]; /* of the message that is being read */
    /* Numbers our own replies: it is raised before use, so the first ACK carries 1. */
    int replies;
    int clientsGone;
};

static int OnReaderEvent(void* parameter, int event, int count, void* values[], int lengths[]) {
    struct Host* host = (struct Host*)parameter;
    (void)count, (void)lengths;
    if (event == QUORVELEDI_HL7READER_ON_START_TRANSACTION) {
        /* It goes into our reply, so it ends before any of our delimiters and frame bytes. */
        const int length = (int)strcspn((char*)values[1], "|^~\\&\r\n\x0B\x1C");
        /* For "A1^X" the length is 2 and the id becomes "A1". An id longer than 199 bytes is cut
           to fit, always with its NUL. */
        snprintf(host->controlId, sizeof host->controlId, "%.*s", length, (char*)values[1]);
        printf("message %s: %s\n", host->controlId, (char*)values[2]);
    } else if (event == QUORVELEDI_HL7READER_ON_SEGMENT) {
        printf("  %s\n", (char*)values[0]);
    }
    return 0;
}

/* Gives 1 only if the message parses, is complete and has named a control id. The reader's events
   arrive during DO_PARSE, so controlId is ready to be tested once that call returns. */
static int ReadMessage(struct Host* host, int connection) {
    int length = 0;
    const void* message = QuorvelEDI_MLLPServer_Get(host->server, QUORVELEDI_MLLPSERVER_OUTPUT_DATA,
                                                    connection, &length, NULL);
    /* Without this, a message that never starts a transaction would be answered with the id of the
       one before it. */
    host->controlId[0] = 0;
    QuorvelEDI_HL7Reader_Do(host->reader, QUORVELEDI_HL7READER_DO_RESET, 0, NULL, NULL, NULL);
    /* The length goes along because the message is passed as a block of bytes, not as a
       NUL-terminated text. */
    QuorvelEDI_HL7Reader_Set(host->reader, QUORVELEDI_HL7READER_INPUT_DATA, 0, message, length);
    int code =
        QuorvelEDI_HL7Reader_Do(host->reader, QUORVELEDI_HL7READER_DO_PARSE, 0, NULL, NULL, NULL);
    if (code == 0) {
        code = QuorvelEDI_HL7Reader_Do(host->reader, QUORVELEDI_HL7READER_DO_CHECK_END_OF_INPUT, 0,
                                       NULL, NULL, NULL);
    }
    return code == 0 && host->controlId[0] != 0;
}

/* Sends MSH and MSA, each ended by a carriage return as HL7 wants. AA accepts the message and AR
   rejects it; a rejected one may leave the id empty. */
static void Acknowledge(struct Host* host, int connection, int accepted) {
    /* Fourteen digits and the NUL take 15 bytes. */
    char now[16];
    char reply[400];
    const time_t seconds = time(NULL);
    strftime(now, sizeof now, "%Y%m%d%H%M%S", localtime(&seconds));
    /* With an id of 199 bytes the reply stays below 300, so length is the true size and nothing is
       cut. */
    const int length =
        snprintf(reply, sizeof reply, "MSH|^~\\&|WARD||||%s||ACK|%d|P|2.3\rMSA|%s|%s\r", now,
                 ++host->replies, accepted ? "AA" : "AR", host->controlId);
    void* arguments[] = {QUORVELEDI_INT(connection)};
    int lengths[1] = {0};
    QuorvelEDI_MLLPServer_Set(host->server, QUORVELEDI_MLLPSERVER_INPUT_DATA, connection, reply,
                              length);
    if (QuorvelEDI_MLLPServer_Do(host->server, QUORVELEDI_MLLPSERVER_DO_SEND, 1, arguments, lengths,
                                 NULL) != 0) {
        fprintf(stderr, "no reply: %s\n", QuorvelEDI_MLLPServer_GetLastError(host->server));
    }
}

static int OnServerEvent(void* parameter, int event, int count, void* values[], int lengths[]) {
    struct Host* host = (struct Host*)parameter;
    const int connection = QUORVELEDI_TO_INT(values[0]);
    (void)count, (void)lengths;
    switch (event) {
        case QUORVELEDI_MLLPSERVER_ON_END_TRANSFER:
            /* ReadMessage is an argument, so it has finished, and set controlId, before
               Acknowledge starts. */
            Acknowledge(host, connection, ReadMessage(host, connection));
            break;
        case QUORVELEDI_MLLPSERVER_ON_DISCONNECTED:
            ++host->clientsGone;
            break;
        case QUORVELEDI_MLLPSERVER_ON_ERROR:
            fprintf(stderr, "connection %d: %s\n", connection, (char*)values[2]);
            break;
    }
    return 0;
}

int main(int count, char* arguments[]) {
    const int port = count > 1 ? atoi(arguments[1]) : 2575;
    /* clientsGone counts up from 0 and does not meet -1, so without CLIENTS only an error ends the
       loop. */
    const int clients = count > 2 ? atoi(arguments[2]) : -1;
    /* Being static it starts zeroed, counters included. */
    static struct Host host;
    void* server = host.server = QuorvelEDI_MLLPServer_Create(OnServerEvent, &host, NULL, 0);
    host.reader = QuorvelEDI_HL7Reader_Create(OnReaderEvent, &host, NULL, 0);

    /* Most programs speak version 1, in which the only answer is an HL7 message. */
    QuorvelEDI_MLLPServer_Set(server, QUORVELEDI_MLLPSERVER_VERSION, 0, QUORVELEDI_INT(1), 0);
    QuorvelEDI_MLLPServer_Set(server, QUORVELEDI_MLLPSERVER_LOCAL_HOST, 0, "127.0.0.1", 0);
    QuorvelEDI_MLLPServer_Set(server, QUORVELEDI_MLLPSERVER_LOCAL_PORT, 0, QUORVELEDI_INT(port), 0);
    /* Listening comes last, when the address and port are set and both instances are stored in
       host. */
    int code =
        QuorvelEDI_MLLPServer_Set(server, QUORVELEDI_MLLPSERVER_LISTENING, 0, QUORVELEDI_INT(1), 0);
    if (code == 0) {
        /* Asked back because port 0 is replaced by the one the system chose. */
        const void* chosen =
            QuorvelEDI_MLLPServer_Get(server, QUORVELEDI_MLLPSERVER_LOCAL_PORT, 0, NULL, NULL);
        printf("listening on port %d\n", QUORVELEDI_TO_INT(chosen));
    }
    while (code == 0 && host.clientsGone != clients) {
        /* Shows what the last events printed before waiting again, even when stdout is a pipe or a
           file. */
        fflush(stdout);
        code = QuorvelEDI_MLLPServer_Do(server, QUORVELEDI_MLLPSERVER_DO_DO_EVENTS, 0, NULL, NULL,
                                        NULL);
    }
    if (code != 0) {
        fprintf(stderr, "error %d: %s\n", code, QuorvelEDI_MLLPServer_GetLastError(server));
    }
    QuorvelEDI_HL7Reader_Destroy(host.reader);
    QuorvelEDI_MLLPServer_Destroy(server);
    return code != 0;
}
