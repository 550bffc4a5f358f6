/* Writes an EDIFACT purchase order (ORDERS D.96A) and prints it, one segment a line. */
#include <quorveledi.h>
#include <stdio.h>
#include <stdlib.h>

static void* writer;

/* Runs a method with one text, and gives up when it fails. */
static void call(int method, const char* text) {
    void* arguments[] = {(void*)text, NULL};
    int lengths[] = {0, 0};
    if (QuorvelEDI_EDIFACTWriter_Do(writer, method, 1, arguments, lengths, NULL) != 0) {
        fprintf(stderr, "%s\n", QuorvelEDI_EDIFACTWriter_GetLastError(writer));
        exit(1);
    }
}

static void start(const char* tag) {
    call(QUORVELEDI_EDIFACTWRITER_DO_START_SEGMENT, tag);
}

static void element(const char* value) {
    call(QUORVELEDI_EDIFACTWRITER_DO_WRITE_ELEMENT_STRING, value);
}

/* An element of up to three components. */
static void composite(const char* first, const char* second, const char* third) {
    call(QUORVELEDI_EDIFACTWRITER_DO_START_ELEMENT, NULL);
    call(QUORVELEDI_EDIFACTWRITER_DO_WRITE_COMPONENT_STRING, first);
    call(QUORVELEDI_EDIFACTWRITER_DO_WRITE_COMPONENT_STRING, second);
    if (third != NULL) {
        call(QUORVELEDI_EDIFACTWRITER_DO_WRITE_COMPONENT_STRING, third);
    }
}

int main(void) {
    writer = QuorvelEDI_EDIFACTWriter_Create(NULL, NULL, NULL, 0);
    QuorvelEDI_EDIFACTWriter_Set(writer, QUORVELEDI_EDIFACTWRITER_SUFFIX, 0, QUORVELEDI_INT(2), 0);

    /* Each envelope is opened first, and then gets the elements of its header. */
    call(QUORVELEDI_EDIFACTWRITER_DO_START_INTERCHANGE, "D96A");
    composite("UNOC", "3", NULL);
    composite("4012345000009", "14", NULL);
    composite("5412345000013", "14", NULL);
    composite("260709", "1200", NULL);
    element("42");
    call(QUORVELEDI_EDIFACTWRITER_DO_START_TRANSACTION, "ORDERS");
    element("1");

    start("BGM");
    element("220");
    element("PO-4711");
    element("9");
    start("DTM");
    composite("137", "20260709", "102");
    start("NAD");
    element("SU");
    composite("5412345000013", "", "9");
    start("LIN");
    element("1");
    element("");
    composite("4000862141404", "EN", NULL);
    start("QTY");
    composite("21", "48", NULL);
    start("UNS");
    element("S");

    /* The trailers follow with their counts. */
    call(QUORVELEDI_EDIFACTWRITER_DO_END_INTERCHANGE, NULL);
    fputs((char*)QuorvelEDI_EDIFACTWriter_Get(writer, QUORVELEDI_EDIFACTWRITER_OUTPUT_DATA, 0, NULL,
                                              NULL),
          stdout);
    QuorvelEDI_EDIFACTWriter_Destroy(writer);
    return 0;
}
