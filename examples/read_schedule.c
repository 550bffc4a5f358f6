/* Reads a delivery schedule in VDA by its schema, and prints every field that is not blank. */
#include <quorveledi.h>
#include <stdio.h>
#include <string.h>

/* Prints a VDA file record by record while it is being parsed. main sets up the reader, names the
   dictionary, loads the schema and then parses; each step runs only if the one before gave 0. The
   parser calls OnEvent for each record, and OnEvent asks this same reader for the fields, so the
   variable has to be set before parsing starts. */
static void* reader;

/* The text belongs to the reader and lasts until the same call is made again, so it must not be
   freed or kept. */
static const char* GetText(int property, int index) {
    return (const char*)QuorvelEDI_VDAReader_Get(reader, property, index, NULL, NULL);
}

static int OnEvent(void* parameter, int event, int count, void* values[], int lengths[]) {
    (void)parameter, (void)count, (void)lengths;
    if (event == QUORVELEDI_VDAREADER_ON_WARNING) {
        printf("! record %d: %s\n", QUORVELEDI_TO_INT(values[2]), (char*)values[1]);
    }
    if (event != QUORVELEDI_VDAREADER_ON_SEGMENT) {
        return 0;
    }
    printf("%s\n", (char*)values[0]);
    const int fields = QUORVELEDI_TO_INT(
        QuorvelEDI_VDAReader_Get(reader, QUORVELEDI_VDAREADER_ELEMENT_COUNT, 0, NULL, NULL));
    for (int i = 0; i < fields; ++i) {
        const char* value = GetText(QUORVELEDI_VDAREADER_ELEMENT_VALUE, i);
        size_t length = strlen(value);
        /* VDA fields have a fixed width and are padded with blanks. "AB   " shrinks from 5 to 2; a
           field of blanks only reaches 0 and is left out. */
        while (length > 0 && value[length - 1] == ' ') {
            --length;
        }
        if (length > 0) {
            /* The value has no NUL where the padding starts, so the precision ends it. */
            printf("  %s: %.*s\n", GetText(QUORVELEDI_VDAREADER_ELEMENT_NAME, i), (int)length,
                   value);
        }
    }
    return 0;
}

int main(void) {
    reader = QuorvelEDI_VDAReader_Create(OnEvent, NULL, NULL, 0);
    /* The second argument of Config takes its reply. */
    void* dictionary[] = {(void*)"SchemaDictionaryFile=delivery_schedule.json", NULL};
    void* schema[] = {(void*)"delivery_schedule.json"};
    /* Two entries, to match dictionary with its slot for the reply; the argument count passed is
       still 1. */
    int lengths[2] = {0};
    /* Inside events, fields can be read with 3 only. */
    QuorvelEDI_VDAReader_Set(reader, QUORVELEDI_VDAREADER_BUILD_DOM, 0, QUORVELEDI_INT(3), 0);
    QuorvelEDI_VDAReader_Set(reader, QUORVELEDI_VDAREADER_INPUT_FILE, 0, "delivery_schedule.vda",
                             0);

    int code = QuorvelEDI_VDAReader_Do(reader, QUORVELEDI_VDAREADER_DO_CONFIG, 1, dictionary,
                                       lengths, NULL);
    if (code == 0) {
        code = QuorvelEDI_VDAReader_Do(reader, QUORVELEDI_VDAREADER_DO_LOAD_SCHEMA, 1, schema,
                                       lengths, NULL);
    }
    if (code == 0) {
        code = QuorvelEDI_VDAReader_Do(reader, QUORVELEDI_VDAREADER_DO_PARSE, 0, NULL, NULL, NULL);
    }
    if (code == 0) {
        code = QuorvelEDI_VDAReader_Do(reader, QUORVELEDI_VDAREADER_DO_CHECK_END_OF_INPUT, 0, NULL,
                                       NULL, NULL);
    }
    if (code != 0) {
        /* The error text belongs to the reader, so it is printed before Destroy. */
        fprintf(stderr, "error %d: %s\n", code, QuorvelEDI_VDAReader_GetLastError(reader));
    }
    QuorvelEDI_VDAReader_Destroy(reader);
    return code != 0;
}
