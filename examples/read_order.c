/* usage: read_order [ORDER SCHEMA]
   Reads a purchase order with its schema, and prints what is in it and what is wrong with it. */
#include <quorveledi.h>
#include <stdio.h>
#include <string.h>

/* A finding about a value comes twice: when its segment gets its place in the schema, and after the
   segment's event. This keeps those of the latest segment. */
static int IsNewFinding(int segment, const char* text) {
    static char seen[16][256];
    static int count, seenIn;
    if (segment != seenIn) {
        seenIn = segment;
        count = 0;
    }
    for (int i = 0; i < count; ++i) {
        if (strcmp(seen[i], text) == 0) {
            return 0;
        }
    }
    if (count < 16) {
        snprintf(seen[count++], sizeof seen[0], "%s", text);
    }
    return 1;
}

static int OnEvent(void* parameter, int event, int count, void* values[], int lengths[]) {
    (void)parameter, (void)count, (void)lengths;
    switch (event) {
        case QUORVELEDI_X12READER_ON_START_TRANSACTION:
            printf("transaction %s: document type %s\n", (char*)values[1], (char*)values[2]);
            break;
        case QUORVELEDI_X12READER_ON_START_LOOP:
            printf("  loop %s\n", (char*)values[0]);
            break;
        case QUORVELEDI_X12READER_ON_SEGMENT:
            /* The whole segment, without the line end that may precede it. */
            printf("  %s\n", (char*)values[3] + strspn((char*)values[3], "\r\n"));
            break;
        case QUORVELEDI_X12READER_ON_WARNING:
            if (IsNewFinding(QUORVELEDI_TO_INT(values[2]), (char*)values[1])) {
                printf("  ! segment %d: %s\n", QUORVELEDI_TO_INT(values[2]), (char*)values[1]);
            }
            break;
    }
    return 0;
}

int main(int count, char* arguments[]) {
    void* reader = QuorvelEDI_X12Reader_Create(OnEvent, NULL, NULL, 0);
    const char* order = count > 2 ? arguments[1] : "purchase_order.x12";
    void* schema[] = {(void*)(count > 2 ? arguments[2] : "purchase_order.sef")};
    int lengths[1] = {0};

    int code = QuorvelEDI_X12Reader_Do(reader, QUORVELEDI_X12READER_DO_LOAD_SCHEMA, 1, schema,
                                       lengths, NULL);
    if (code == 0) {
        QuorvelEDI_X12Reader_Set(reader, QUORVELEDI_X12READER_INPUT_FILE, 0, order, 0);
        code = QuorvelEDI_X12Reader_Do(reader, QUORVELEDI_X12READER_DO_PARSE, 0, NULL, NULL, NULL);
    }
    /* Parse also answers 0 for a document that is cut off. */
    if (code == 0) {
        code = QuorvelEDI_X12Reader_Do(reader, QUORVELEDI_X12READER_DO_CHECK_END_OF_INPUT, 0, NULL,
                                       NULL, NULL);
    }
    if (code != 0) {
        fprintf(stderr, "error %d: %s\n", code, QuorvelEDI_X12Reader_GetLastError(reader));
    }
    QuorvelEDI_X12Reader_Destroy(reader);
    return code != 0;
}
