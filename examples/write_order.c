/* Writes an X12 purchase order (850) and prints it, one segment a line. */
#include <quorveledi.h>
#include <stdarg.h>
#include <stdio.h>
#include <stdlib.h>

static void* writer;

/* Runs a method with one text, and gives up when it fails. */
static void Call(int method, const char* text) {
    void* arguments[] = {(void*)text, NULL};
    int lengths[] = {0, 0};
    if (QuorvelEDI_X12Writer_Do(writer, method, 1, arguments, lengths, NULL) != 0) {
        fprintf(stderr, "%s\n", QuorvelEDI_X12Writer_GetLastError(writer));
        exit(1);
    }
}

/* Begins an envelope or a segment, and writes its elements, up to a null pointer. */
static void Write(int start, const char* name, ...) {
    va_list elements;
    Call(start, name);
    va_start(elements, name);
    for (const char* value; (value = va_arg(elements, const char*)) != NULL;) {
        Call(QUORVELEDI_X12WRITER_DO_WRITE_ELEMENT_STRING, value);
    }
    va_end(elements);
}

int main(void) {
    enum {
        kInterchange = QUORVELEDI_X12WRITER_DO_START_INTERCHANGE,
        kGroup = QUORVELEDI_X12WRITER_DO_START_FUNCTIONAL_GROUP,
        kTransaction = QUORVELEDI_X12WRITER_DO_START_TRANSACTION,
        kSegment = QUORVELEDI_X12WRITER_DO_START_SEGMENT,
    };
    writer = QuorvelEDI_X12Writer_Create(NULL, NULL, NULL, 0);
    QuorvelEDI_X12Writer_Set(writer, QUORVELEDI_X12WRITER_SUFFIX, 0, QUORVELEDI_INT(2), 0);

    Write(kInterchange, "00401", "00", "          ", "00", "          ", "ZZ", "GARDENMART     ",
          "ZZ", "TOOLWORKS      ", "260709", "0930", "U", "00401", "000000042", "0", "P", ">",
          NULL);
    Write(kGroup, NULL, "PO", "GARDENMART", "TOOLWORKS", "20260709", "0930", "42", "X", "004010",
          NULL);
    Write(kTransaction, "850", "850", "0001", NULL);
    Write(kSegment, "BEG", "00", "SA", "PO-10042", "", "20260709", NULL);
    Write(kSegment, "N1", "BY", "Garden Mart", "92", "17", NULL);
    Write(kSegment, "PO1", "1", "40", "EA", "12.5", "", "VN", "SPADE-1", NULL);
    Write(kSegment, "PO1", "2", "6", "CA", "30", "", "VN", "GLOVE-L", NULL);
    Write(kSegment, "CTT", "2", NULL);

    /* The trailers follow with their counts. */
    Call(QUORVELEDI_X12WRITER_DO_END_INTERCHANGE, NULL);
    fputs((char*)QuorvelEDI_X12Writer_Get(writer, QUORVELEDI_X12WRITER_OUTPUT_DATA, 0, NULL, NULL),
          stdout);
    QuorvelEDI_X12Writer_Destroy(writer);
    return 0;
}
