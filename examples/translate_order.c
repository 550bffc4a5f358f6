/* Translates a purchase order to XML and to JSON, and each back to X12: not a byte has changed. */
#include <quorveledi.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>

/* Checks that an X12 order survives the way to XML and JSON and back. The numbers are the
   translator's format ids, and the loop in main counts from XML to JSON, so these two must stay
   neighbours. One translator does all the work through translate, and each result replaces the one
   before. */
enum { XML = 0, JSON = 1, X12 = 3 };

static void* translator;

/* The result is valid until the next translation. */
static const char* translate(int from, int to, const char* document) {
    QuorvelEDI_X12Translator_Set(translator, QUORVELEDI_X12TRANSLATOR_INPUT_FORMAT, 0,
                                 QUORVELEDI_INT(from), 0);
    QuorvelEDI_X12Translator_Set(translator, QUORVELEDI_X12TRANSLATOR_OUTPUT_FORMAT, 0,
                                 QUORVELEDI_INT(to), 0);
    QuorvelEDI_X12Translator_Set(translator, QUORVELEDI_X12TRANSLATOR_INPUT_DATA, 0, document, 0);
    if (QuorvelEDI_X12Translator_Do(translator, QUORVELEDI_X12TRANSLATOR_DO_TRANSLATE, 0, NULL,
                                    NULL, NULL) != 0) {
        fprintf(stderr, "%s\n", QuorvelEDI_X12Translator_GetLastError(translator));
        /* Callers need no check for failure, since translate returns only with a result. */
        exit(1);
    }
    return (const char*)QuorvelEDI_X12Translator_Get(
        translator, QUORVELEDI_X12TRANSLATOR_OUTPUT_DATA, 0, NULL, NULL);
}

int main(void) {
    /* Zeroed, and read up to 4095 bytes, so the text always ends with a NUL. */
    char order[4096] = "";
    /* Binary mode keeps line ends as they are, which the byte-for-byte comparison needs. */
    FILE* file = fopen("purchase_order.x12", "rb");
    if (file == NULL || fread(order, 1, sizeof order - 1, file) == 0) {
        perror("purchase_order.x12");
        return 1;
    }
    fclose(file);

    translator = QuorvelEDI_X12Translator_Create(NULL, NULL, NULL, 0);
    /* The order has a line feed behind each segment. */
    QuorvelEDI_X12Translator_Set(translator, QUORVELEDI_X12TRANSLATOR_SUFFIX, 0, QUORVELEDI_INT(2),
                                 0);
    int same = 1;
    for (int form = XML; form <= JSON; ++form) {
        const char* document = translate(X12, form, order);
        /* Printed before translating back, because that call ends the life of document. */
        printf("%s: %.60s...\n", form == XML ? "XML" : "JSON", document);
        /* Once same is 0, the && skips the way back for the remaining form. */
        same = same && strcmp(translate(form, X12, document), order) == 0;
    }
    puts(same ? "Both came back as they were." : "Something has changed.");
    QuorvelEDI_X12Translator_Destroy(translator);
    return same ? 0 : 1;
}
