/* usage: mllp_client PORT [HOST]
   Sends the admission of a patient, and prints the acknowledgement. */
#include <quorveledi.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>
#include <time.h>

/* Sends one fixed HL7 message over MLLP and decides by the reply whether it was accepted. Main
   connects, sends, lets AwaitAcceptance run the library's events until OnEvent reports a finished
   transfer, and then disconnects. The id 4711 stands here and in the reply check, so both must
   change together. */
static const char kAdmission[] =
    "MSH|^~\\&|ADMISSIONS||WARD||20260301083000||ADT^A01|4711|P|2.3\r"
    "EVN|A01|20260301083000\r"
    "PID|1||555123||DOE^JANE||19800102|F\r"
    "PV1|1|I|3W^301^2\r";

/* The first parameter is the address of main's flag, handed over at Create, so that variable must
   outlive the client. */
static int OnEvent(void* answered, int event, int count, void* values[], int lengths[]) {
    (void)count, (void)values, (void)lengths;
    if (event == QUORVELEDI_MLLPCLIENT_ON_END_TRANSFER) {
        *(int*)answered = 1;
    }
    return 0;
}

static int Call(void* client, int method) {
    return QuorvelEDI_MLLPClient_Do(client, method, 0, NULL, NULL, NULL);
}

/* In version 1 Send returns at once, and the answer is a message like any other. */
static int AwaitAcceptance(void* client, const int* answered) {
    const time_t end = time(NULL) + 60;
    /* Three things end the wait: an answer, sixty seconds gone, or a lost connection. */
    while (!*answered && time(NULL) < end &&
           QuorvelEDI_MLLPClient_Get(client, QUORVELEDI_MLLPCLIENT_CONNECTED, 0, NULL, NULL)) {
        Call(client, QUORVELEDI_MLLPCLIENT_DO_DO_EVENTS);
    }
    int length = 0;
    const char* reply = (const char*)QuorvelEDI_MLLPClient_Get(
        client, QUORVELEDI_MLLPCLIENT_OUTPUT_DATA, 0, &length, NULL);
    /* Segments end with a bare carriage return, which a terminal would print over the same line. */
    for (int i = 0; i < length; ++i) {
        putchar(reply[i] == '\r' ? '\n' : reply[i]);
    }
    /* The leading \r makes MSA match only at the start of a segment. A reply with AE instead of AA
       counts as not accepted. */
    return *answered && strstr(reply, "\rMSA|AA|4711") != NULL;
}

int main(int count, char* arguments[]) {
    if (count < 2) {
        fputs("usage: mllp_client PORT [HOST]\n", stderr);
        return 2;
    }
    int answered = 0;
    int accepted = 0;
    void* client = QuorvelEDI_MLLPClient_Create(OnEvent, &answered, NULL, 0);
    void* server[] = {(void*)(count > 2 ? arguments[2] : "127.0.0.1"),
                      QUORVELEDI_INT(atoi(arguments[1]))};
    int lengths[2] = {0};

    QuorvelEDI_MLLPClient_Set(client, QUORVELEDI_MLLPCLIENT_VERSION, 0, QUORVELEDI_INT(1), 0);
    QuorvelEDI_MLLPClient_Set(client, QUORVELEDI_MLLPCLIENT_INPUT_DATA, 0, kAdmission,
                              (int)strlen(kAdmission));
    int code = QuorvelEDI_MLLPClient_Do(client, QUORVELEDI_MLLPCLIENT_DO_CONNECT, 2, server,
                                        lengths, NULL);
    if (code == 0) {
        code = Call(client, QUORVELEDI_MLLPCLIENT_DO_SEND);
    }
    if (code == 0) {
        accepted = AwaitAcceptance(client, &answered);
        puts(accepted ? "accepted" : "not accepted");
        /* This replaces the code of Send, so a failed disconnect also makes the program return 1,
           even after "accepted". */
        code = Call(client, QUORVELEDI_MLLPCLIENT_DO_DISCONNECT);
    }
    if (code != 0) {
        fprintf(stderr, "error %d: %s\n", code, QuorvelEDI_MLLPClient_GetLastError(client));
    }
    QuorvelEDI_MLLPClient_Destroy(client);
    return code != 0 || !accepted;
}
