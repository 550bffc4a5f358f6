/* Reads a purchase order with its schema, and prints what is in it and what is wrong with it. */
#include <quorveledi.h>
#include <stdio.h>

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
            printf("  %s\n", (char*)values[0]);
            break;
        case QUORVELEDI_X12READER_ON_WARNING:
            printf("  ! segment %d: %s\n", QUORVELEDI_TO_INT(values[2]), (char*)values[1]);
            break;
    }
    return 0;
}

int main(void) {
    void* reader = QuorvelEDI_X12Reader_Create(OnEvent, NULL, NULL, 0);
    void* schema[] = {"purchase_order.sef"};
    int lengths[1] = {0};

    int code = QuorvelEDI_X12Reader_Do(reader, QUORVELEDI_X12READER_DO_LOAD_SCHEMA, 1, schema,
                                       lengths, NULL);
    if (code == 0) {
        QuorvelEDI_X12Reader_Set(reader, QUORVELEDI_X12READER_INPUT_FILE, 0, "purchase_order.x12",
                                 0);
        code = QuorvelEDI_X12Reader_Do(reader, QUORVELEDI_X12READER_DO_PARSE, 0, NULL, NULL, NULL);
    }
    if (code != 0) {
        fprintf(stderr, "error %d: %s\n", code, QuorvelEDI_X12Reader_GetLastError(reader));
    }
    QuorvelEDI_X12Reader_Destroy(reader);
    return code;
}
