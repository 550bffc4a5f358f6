/* A host in plain C99: it opens the library at run time, drives the component through everything
 * that the interface offers, and closes the library again. */
#include <dlfcn.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>

#include "component/TestComponent.h"

/* ID(XPATH) becomes QUORVELEDI_TESTCOMPONENT_XPATH. */
#define ID(name) QUORVELEDI_TESTCOMPONENT_##name
/* For real arrays only, as a pointer would give a wrong size. The cast keeps comparisons with int
   signed. */
#define COUNT(array) ((int)(sizeof(array) / sizeof *(array)))

static int failures = 0;

/* A failed check is printed and counted, and the test goes on; main turns the count into the exit
   status. */
static void Check(int holds, const char* what, int line) {
    if (!holds) {
        fprintf(stderr, "HostTest.c:%d: %s\n", line, what);
        ++failures;
    }
}
#define CHECK(condition) Check((condition), #condition, __LINE__)
#define CHECK_TEXT(actual, expected) CheckText((actual), (expected), #actual, __LINE__)
#define CHECK_WIDE(actual, expected) CheckText(Narrow(actual), (expected), #actual, __LINE__)

/* NULL counts as a failure and is printed as "(null)", so strcmp never sees it. */
static void CheckText(const char* actual, const char* expected, const char* what, int line) {
    if (actual == NULL || strcmp(actual, expected) != 0) {
        fprintf(stderr, "HostTest.c:%d: %s is \"%s\", not \"%s\"\n", line, what,
                actual == NULL ? "(null)" : actual, expected);
        ++failures;
    }
}

/* UTF-16 and Latin-1, which have the same codes: enough for a test. Valid until the next call. */
static const uint16_t* Wide(const char* text) {
    /* Room for 63 letters and the NUL. The buffer is shared by all calls, so a text needed longer
       has to be copied, as TestMethods does. */
    static uint16_t buffer[64];
    int i = 0;
    do {
        /* Without the cast a signed char such as \xE4 would become 0xFFE4 instead of 0x00E4. */
        buffer[i] = (unsigned char)text[i];
    } while (text[i++] != 0);
    return buffer;
}
/* Has a buffer of its own, so its result stays valid across a call of Wide. NULL is passed on for
   CheckText to report. */
static const char* Narrow(const void* text) {
    static char buffer[64];
    const uint16_t* wide = text;
    int i = 0;
    if (text == NULL) {
        return NULL;
    }
    do {
        /* Codes from 256 up do not fit Latin-1 and show as a question mark. */
        buffer[i] = wide[i] < 256 ? (char)wide[i] : '?';
    } while (wide[i++] != 0 && i < COUNT(buffer));
    return buffer;
}

/* --- The library --- */

static void* (*create)(QuorvelEDI_Callback, void*, void*, int);
static int (*destroy)(void*);
static void* (*get)(void*, int, int, int*, int64_t*);
static int (*set)(void*, int, int, const void*, int);
static int (*run)(void*, int, int, void**, int*, void*);
static int (*checkIndex)(void*, int, int);
static const char* (*lastError)(void*);
static int (*lastErrorCode)(void*);
static const char* (*eventError)(void*);
static int (*eventErrorCode)(void*);
static int (*setLastError)(void*, int, const char*);
static int (*setEventError)(void*, int, const char*);
static void* (*eventText)(void*, int, const void*, int);
static int (*driveStream)(QuorvelEDI_StreamObject*, int, void**, void*);

/* `function` is the address of a function pointer. The bytes are copied because ISO C has no
   conversion from void* to a function pointer. A missing export ends the program, since later
   calls would go through NULL. */
static void Load(void* library, const char* name, void* function) {
    void* symbol = dlsym(library, name);
    if (symbol == NULL) {
        fprintf(stderr, "no export %s\n", name);
        exit(1);
    }
    memcpy(function, &symbol, sizeof symbol);
}

static void LoadFunctions(void* library) {
/* Adjacent literals are joined, so LOAD(eventText, "EvtStr") looks up "QuorvelEDI_EvtStr". */
#define LOAD(function, name) Load(library, "QuorvelEDI_" name, &function)
    LOAD(create, "TestComponent_Create");
    LOAD(destroy, "TestComponent_Destroy");
    LOAD(get, "TestComponent_Get");
    LOAD(set, "TestComponent_Set");
    LOAD(run, "TestComponent_Do");
    LOAD(checkIndex, "TestComponent_CheckIndex");
    LOAD(lastError, "TestComponent_GetLastError");
    LOAD(lastErrorCode, "TestComponent_GetLastErrorCode");
    LOAD(eventError, "TestComponent_GetEventError");
    LOAD(eventErrorCode, "TestComponent_GetEventErrorCode");
    LOAD(setLastError, "TestComponent_SetLastErrorAndCode");
    LOAD(setEventError, "TestComponent_SetEventErrorAndCode");
    LOAD(eventText, "EvtStr");
    LOAD(driveStream, "Stream");
}

/* Each component's work at load and unload reports here. */
static char hooks[32];
/* Has to stay visible outside this executable, since it is called from the library that is loaded. */
__attribute__((visibility("default"))) void RecordHook(const char* name);
void RecordHook(const char* name) {
    strcat(hooks, name);
}

static int Number(void* instance, int property) {
    return QUORVELEDI_TO_INT(get(instance, property, 0, NULL, NULL));
}
/* For calls whose arguments need no lengths. Results are written behind the arguments, so with one
   argument the result is in arguments[1], and the caller's array must have room for it. */
static int Call(void* instance, int method, int count, void** arguments) {
    int lengths[9] = {0};
    return run(instance, method, count, arguments, lengths, NULL);
}

/* --- Properties and errors --- */

static void TestNullInstance(void) {
    CHECK(destroy(NULL) == 0);
    CHECK(get(NULL, 0, 0, NULL, NULL) == NULL);
    CHECK(lastError(NULL) == NULL && eventError(NULL) == NULL);
    CHECK(set(NULL, 1, 0, "", 0) == 200 && run(NULL, 2, 0, NULL, NULL, NULL) == 200);
    CHECK(checkIndex(NULL, 1, 0) == 200);
    CHECK(lastErrorCode(NULL) == 200 && eventErrorCode(NULL) == 200);
    CHECK(setLastError(NULL, 1, "") == 200 && setEventError(NULL, 1, "") == 200);
}

static void TestProperties(void* self) {
    /* Below the range of 32 bits, so a value cut short on the way would show. */
    int64_t size = INT64_C(-5000000000);
    int64_t sizeBack = 0;
    int length = 0;

    CHECK_TEXT(get(self, 0, 0, NULL, NULL), "QUORVELEDI_VERSION_20_0_7350");
    /* Property 0 answers under its plain number only, not with 10000 or 20000 added for the other
       forms of text. */
    CHECK(get(self, 10000, 0, NULL, NULL) == NULL && get(self, 20000, 0, NULL, NULL) == NULL);

    /* A text in each form: 8-bit is UTF-8 until the code page says otherwise. */
    CHECK(set(self, ID(XPATH) + QUORVELEDI_WIDE, 0,
              Wide("Stra\xDF"
                   "e"),
              0) == 0);
    /* ß is U+00DF, in UTF-8 C3 9F. The literals are split because a hex escape takes in all hex
       digits after it, so an "e" right behind would belong to the number. */
    CHECK_TEXT(get(self, ID(XPATH), 0, NULL, NULL),
               "Stra\xC3\x9F"
               "e");
    CHECK_WIDE(get(self, ID(XPATH) + QUORVELEDI_WIDE, 0, NULL, NULL),
               "Stra\xDF"
               "e");
    /* For a text property this form gives the same 8-bit text as the plain number. */
    CHECK_TEXT(get(self, ID(XPATH) + QUORVELEDI_BYTES_AS_WIDE, 0, NULL, NULL),
               "Stra\xC3\x9F"
               "e");
    /* NULL sets an empty text; reading gives "" and not NULL. */
    CHECK(set(self, ID(XPATH), 0, NULL, 0) == 0);
    CHECK_TEXT(get(self, ID(XPATH), 0, NULL, NULL), "");
    CHECK_WIDE(get(self, ID(XPATH) + QUORVELEDI_WIDE, 0, NULL, NULL), "");

    CHECK(set(self, ID(BUILD_DOM), 0, QUORVELEDI_INT(-3), 0) == 0);
    CHECK(get(self, ID(BUILD_DOM), 0, NULL, NULL) == QUORVELEDI_INT(-3));
    /* A flag keeps only whether the value was zero, so 7 comes back as 1. */
    CHECK(set(self, ID(ACCEPT), 0, QUORVELEDI_INT(7), 0) == 0);
    CHECK(get(self, ID(ACCEPT), 0, NULL, NULL) == QUORVELEDI_INT(1));

    CHECK(set(self, ID(TOTAL_SIZE), 0, &size, 0) == 0);
    /* A 64-bit value travels through the last parameter, and the return value stays NULL. The next
       line shows that this parameter may be left out. */
    CHECK(get(self, ID(TOTAL_SIZE), 0, NULL, &sizeBack) == NULL && sizeBack == size);
    CHECK(get(self, ID(TOTAL_SIZE), 0, NULL, NULL) == NULL);

    /* Bytes, and bytes as UTF-16 text: the length counts units. */
    CHECK(set(self, ID(SSL_CERT_ENCODED), 0, "\xC3\xA4\0b", 4) == 0);
    /* Five bytes are compared for a value of four: a NUL must follow the data even when it has a
       NUL inside. */
    CHECK(memcmp(get(self, ID(SSL_CERT_ENCODED), 0, &length, NULL), "\xC3\xA4\0b", 5) == 0);
    CHECK(length == 4);
    /* The bytes C3 A4 00 62 become the units E4, 0 and 62, hence the length 3. CHECK_WIDE sees
       only the part before the NUL. */
    CHECK_WIDE(get(self, ID(SSL_CERT_ENCODED) + QUORVELEDI_BYTES_AS_WIDE, 0, &length, NULL),
               "\xE4");
    CHECK(length == 3);
    /* A length of -1 means up to the terminator. The two units become three bytes of UTF-8. */
    CHECK(set(self, ID(SSL_CERT_ENCODED) + QUORVELEDI_BYTES_AS_WIDE, 0, Wide("\xE4z"), -1) == 0);
    CHECK_TEXT(get(self, ID(SSL_CERT_ENCODED), 0, &length, NULL), "\xC3\xA4z");
    CHECK(length == 3);
    /* No data, yet a length of 77: the library passes on what the component reports. */
    CHECK(get(self, ID(BROKEN_DATA), 0, &length, NULL) == NULL && length == 77);
    CHECK(get(self, ID(BROKEN_DATA), 0, NULL, NULL) == NULL);
    CHECK(set(self, ID(COMMAND), 0, "NOOP", 0) == 0 &&
          get(self, ID(COMMAND), 0, NULL, NULL) == NULL);
    /* COMMAND cannot be read back; what was written to it shows up in XPATH. */
    CHECK_TEXT(get(self, ID(XPATH), 0, NULL, NULL), "NOOP");
}

static void TestIndexes(void* self) {
    /* Starts at 1, so that the 0 checked below must have been written by the call. */
    int length = 1;
    CHECK(set(self, ID(ITEM_COUNT), 0, QUORVELEDI_INT(2), 0) == 0);
    CHECK(set(self, ID(ITEM_NAME), 1, "second", 0) == 0);
    CHECK_TEXT(get(self, ID(ITEM_NAME), 1, &length, NULL), "second");
    CHECK(length == 0); /* only bytes have one, and texts with a NUL */
    CHECK_TEXT(get(self, ID(ITEM_NAME), 0, NULL, NULL), "");
    CHECK_TEXT(get(self, ID(ITEM_DATA), 1, &length, NULL), "second");
    CHECK(length == 6 && lastErrorCode(self) == 0);

    /* With two items the valid indexes are 0 and 1. Properties without an index, and unknown ones,
       accept any number. The 280 is only returned and does not become the last error. */
    CHECK(checkIndex(self, ID(ITEM_NAME), 1) == 0 && checkIndex(self, ID(ITEM_NAME), 2) == 280);
    CHECK(checkIndex(self, ID(ITEM_NAME), -1) == 280 && checkIndex(self, ID(XPATH), 2) == 0);
    CHECK(checkIndex(self, -1, 2) == 0 && lastErrorCode(self) == 0);

    CHECK_WIDE(get(self, ID(ITEM_NAME) + QUORVELEDI_WIDE, 2, NULL, NULL), "");
    /* A bad index gives an empty text, and the reason is found only in the error code: 432 here,
       156 with a message for ITEM_DATA. */
    CHECK(lastErrorCode(self) == 432);
    CHECK_TEXT(get(self, ID(ITEM_DATA), 2, &length, NULL), "");
    CHECK(length == 0 && lastErrorCode(self) == 156);
    CHECK_TEXT(lastError(self), "Invalid ItemIndex (out of bounds).");
    /* ITEM_LENGTH reports no error for the same index. Its success also resets the code that the
       previous read left. */
    CHECK(get(self, ID(ITEM_LENGTH), 2, NULL, NULL) == NULL && lastErrorCode(self) == 0);
    CHECK(get(self, ID(ITEM_LENGTH), 1, NULL, NULL) == QUORVELEDI_INT(6));
    CHECK(set(self, ID(ITEM_NAME), -1, "x", 0) == 432);
    CHECK(set(self, ID(ITEM_COUNT), 0, QUORVELEDI_INT(0), 0) == 0);
}

static void TestErrors(void* self) {
    void* arguments[2] = {QUORVELEDI_INT(200), NULL};
    void* query[2] = {"LastError", NULL};
    CHECK(setLastError(self, 5, "mine") == 5);
    CHECK_TEXT(lastError(self), "mine");
    /* Unknown and read-only properties leave the error alone, unknown methods succeed. */
    CHECK(set(self, 99, 0, "x", 0) == -1 && set(self, ID(BROKEN_DATA), 0, "x", 1) == -1);
    /* The checks run from left to right: the code is still 5 before the read of property 99. That
       read then sets it to 0 and keeps the text. */
    CHECK(lastErrorCode(self) == 5 && get(self, 99, 0, NULL, NULL) == NULL);
    CHECK(lastErrorCode(self) == 0);
    CHECK_TEXT(lastError(self), "mine");
    /* A success leaves the text of an older failure, also when it is what the host asks for. */
    CHECK(Call(self, 99, 0, NULL) == 0 && set(self, ID(XPATH), 0, "", 0) == 0);
    /* The answer arrives in query[1], behind the single argument. */
    CHECK(Call(self, ID(DO_CONFIG), 1, query) == 0);
    CHECK_TEXT(query[1], "mine");
    CHECK_TEXT(lastError(self), "mine");

    /* A failure replaces it, with or without a text of its own. */
    CHECK(Call(self, ID(DO_FAIL), 1, arguments) == 200 && lastErrorCode(self) == 200);
    CHECK_TEXT(lastError(self), "Out of memory.");
    /* 77 has no text of its own, so the text of the failure before it must give way to an empty
       one. */
    arguments[0] = QUORVELEDI_INT(77);
    CHECK(Call(self, ID(DO_FAIL), 1, arguments) == 77);
    CHECK_TEXT(lastError(self), "");
    /* Method 4 exists without being implemented, unlike 99, which is unknown and succeeds. */
    CHECK(Call(self, 4, 0, NULL) == 702);
    CHECK_TEXT(lastError(self), "This functionality is not yet implemented.");
    CHECK(setLastError(self, 0, NULL) == 0 && Call(self, ID(DO_CONFIG), 1, query) == 0);
    CHECK_TEXT(query[1], "");
    CHECK_TEXT(lastError(self), "");
}

/* --- Methods --- */

static void TestMethods(void* self) {
    /* Four arguments go in, and the results follow from index 4. The last argument decides whether
       the text comes back in quotes. */
    void* arguments[9] = {"text", "a\0b", QUORVELEDI_INT(-12), QUORVELEDI_INT(1)};
    /* Only the second argument has a length, because a NUL stands inside it. */
    int lengths[9] = {0, 3};
    uint16_t text[8];
    CHECK(run(self, ID(DO_COMBINE), 4, arguments, lengths, NULL) == 0);
    CHECK_TEXT(arguments[4], "\"text\" -12");
    CHECK(lengths[5] == 3 && memcmp(arguments[5], "a\0b", 4) == 0);
    CHECK(arguments[6] == QUORVELEDI_INT(10) && arguments[7] == QUORVELEDI_INT(1));

    /* Four bytes are two units: the letter and its terminator. */
    memcpy(text, Wide("\xE4"), 4);
    arguments[0] = text;
    arguments[3] = NULL;
    CHECK(run(self, ID(DO_COMBINE) + QUORVELEDI_WIDE, 4, arguments, lengths, NULL) == 0);
    CHECK_WIDE(arguments[4], "\xE4 -12");
    CHECK(lengths[5] == 3 && arguments[7] == NULL);
    /* Missing arguments count as empty. */
    CHECK(run(self, ID(DO_COMBINE), 0, arguments, NULL, NULL) == 0);
    CHECK_TEXT(arguments[4], " 0");
}

static void TestConfig(void* self) {
    /* 0x4E4 is 4 * 256 + 14 * 16 + 4 = 1252. With "=" the setting is changed and the answer is
       empty. */
    void* arguments[3] = {"CodePage=0x4E4", NULL, NULL}; /* 1252 */
    CHECK(Call(self, ID(DO_CONFIG), 1, arguments) == 0);
    CHECK_TEXT(arguments[1], "");
    /* Without "=" the setting is read, in decimal, and the case of its name does not matter. */
    arguments[0] = "codepage";
    CHECK(Call(self, ID(DO_CONFIG), 1, arguments) == 0);
    CHECK_TEXT(arguments[1], "1252");
    /* The code page is also property 2010, with the same number under all three forms. */
    CHECK(Number(self, 2010) == 1252 && Number(self, 12010) == 1252 && Number(self, 22010) == 1252);
    CHECK(set(self, ID(XPATH) + QUORVELEDI_WIDE, 0, Wide("\xE4"), 0) == 0);
    /* One byte in 1252, where UTF-8 would give C3 A4. */
    CHECK_TEXT(get(self, ID(XPATH), 0, NULL, NULL), "\xE4");
    /* Back to the default, since the tests after this one use the same instance and expect UTF-8. */
    arguments[0] = "CodePage=0";
    CHECK(Call(self, ID(DO_CONFIG), 1, arguments) == 0);

    arguments[0] = "Nonsense";
    CHECK(Call(self, ID(DO_CONFIG), 1, arguments) == -1 && lastErrorCode(self) == -1);
    CHECK_TEXT(lastError(self), "Unknown config setting. (Nonsense)");
    CHECK(setLastError(self, 0, NULL) == 0);
}

static void TestConversionForHost(void* self) {
    /* Filled with ones, so that an untouched unit can be told from a written zero. */
    uint16_t buffer[4] = {1, 1, 1, 1};
    void* arguments[3] = {"\xC3\xA4z", buffer, NULL};
    int lengths[3] = {3, 0, 0};
    CHECK(run(self, QUORVELEDI_METHOD_TO_UTF16, 2, arguments, lengths, NULL) == 0);
    /* With no room given, the call only tells how many units are needed: the three bytes C3 A4 7A
       make two. */
    CHECK(arguments[2] == QUORVELEDI_INT(2) && buffer[0] == 1);
    lengths[1] = 4;
    CHECK(run(self, QUORVELEDI_METHOD_TO_UTF16, 2, arguments, lengths, NULL) == 0);
    CHECK(arguments[2] == QUORVELEDI_INT(2) && buffer[0] == 0xE4 && buffer[1] == 'z');
    /* The third unit is untouched: no terminator is added, although there is room for it. */
    CHECK(buffer[2] == 1);
    lengths[1] = 1;
    /* Room for one unit where two are needed is an error, not a shortened text. */
    CHECK(run(self, QUORVELEDI_METHOD_TO_UTF16, 2, arguments, lengths, NULL) == 122);
    /* The method takes exactly two arguments; a third is refused. */
    CHECK(run(self, QUORVELEDI_METHOD_TO_UTF16, 3, arguments, lengths, NULL) == -1);
}

/* --- Events --- */

typedef struct {
    void* instance;
    /* Set when the instance was created for UTF-16, in which case texts in events arrive in that
       form. */
    int wide;
    int events[8]; /* how often each event came */
    int code;      /* what the handler returns */
    char error[80];
    char message[20];
} Host;

/* Gives an event's text as 8-bit for comparison. The wide form lies in Narrow's buffer and lasts
   until its next call. */
static const char* EventText(const Host* host, const void* text) {
    return host->wide ? Narrow(text) : text;
}

static int OnAsk(Host* host, void** parameters, int* lengths) {
    static char certificate[] = "new\0store";
    /* The values that TestEvents set as BUILD_DOM and ACCEPT just before. */
    CHECK(parameters[0] == QUORVELEDI_INT(-3) && parameters[1] == QUORVELEDI_INT(1));
    /* parameters[2] is not a text but a record that is read through eventText: operation 0 reads,
       and the last argument picks 8-bit (1) or UTF-16 (2). */
    CHECK_TEXT(eventText(parameters[2], 0, NULL, 1),
               "Stra\xC3\x9F"
               "e");
    CHECK_WIDE(eventText(parameters[2], 0, NULL, 2),
               "Stra\xDF"
               "e");
    /* Reading twice must give the same pointer. */
    CHECK(eventText(parameters[2], 0, NULL, 2) == eventText(parameters[2], 0, NULL, 2));
    /* An unknown form and a missing record both give NULL. */
    CHECK(eventText(parameters[2], 0, NULL, 3) == NULL && eventText(NULL, 0, NULL, 1) == NULL);
    CHECK(lengths[3] == 4 && memcmp(parameters[3], "old", 4) == 0);
    CHECK(parameters[4] == NULL && lengths[0] == 0 && lengths[4] == 0);
    /* The handler answers by writing over the parameters; TestEvents then finds these values in
       the properties. */
    parameters[0] = QUORVELEDI_INT(42);
    parameters[1] = NULL;
    /* Operation 2 replaces the text of the record, here in the form that the host works with. */
    eventText(parameters[2], 2, host->wide ? (const void*)Wide("gr\xFCn") : "gr\xC3\xBCn",
              host->wide ? 2 : 1);
    /* The buffer is static because the library reads it after this handler has returned. */
    parameters[3] = certificate;
    /* Three letters, a NUL and five letters make 9. The terminator is not counted. */
    lengths[3] = sizeof certificate - 1;
    return host->code;
}

static void OnTell(const Host* host, void** parameters, const int* lengths) {
    /* These are the values that OnAsk wrote, so this event has to come after that one. */
    CHECK_TEXT(EventText(host, parameters[0]), host->wide ? "gr\xFCn" : "gr\xC3\xBCn");
    CHECK(lengths[1] == 9 && memcmp(parameters[1], "new\0store", 10) == 0);
    CHECK(parameters[2] == QUORVELEDI_INT(42) && parameters[3] == NULL);
    /* A 64-bit number is passed by address. It was set in TestProperties and has not changed
       since. */
    CHECK(*(int64_t*)parameters[4] == INT64_C(-5000000000));
    /* Wrappers would take a text with a length for bytes. */
    CHECK(lengths[0] == 0 && parameters[5] == NULL && lengths[5] == 0);
}

static int OnEvent(void* callbackParameter, int event, int count, void** parameters, int* lengths) {
    /* Indexed by the event's number, with slot 0 unused. The count leaves out the extra slot
       behind the parameters, which OnAsk and OnTell expect to be empty. */
    static const int counts[] = {0, 4, 3, 0, 5};
    Host* host = callbackParameter;
    CHECK(event >= 1 && event < COUNT(counts) && count == counts[event]);
    ++host->events[event];
    switch (event) {
        case ID(ON_ASK):
            return OnAsk(host, parameters, lengths);
        case ID(ON_TELL):
            OnTell(host, parameters, lengths);
            return host->code;
        case ID(ON_ERROR):
            /* The error event carries the code that the failing handler returned. */
            CHECK(parameters[0] == QUORVELEDI_INT(host->code));
            /* Copied, since a wide text lies in Narrow's buffer, which the next line uses again.
               The longest text expected has 53 letters. */
            strcpy(host->error, EventText(host, parameters[1]));
            strcpy(host->message, EventText(host, parameters[2]));
            return host->code;
        default:
            CHECK(parameters[0] == NULL);
            return host->code;
    }
}

static void TestEvents(Host* host) {
    void* self = host->instance;
    void* arguments[2] = {NULL, NULL};
    set(self, ID(BUILD_DOM), 0, QUORVELEDI_INT(-3), 0);
    set(self, ID(ACCEPT), 0, QUORVELEDI_INT(1), 0);
    set(self, ID(XPATH), 0,
        "Stra\xC3\x9F"
        "e",
        0);
    set(self, ID(SSL_CERT_ENCODED), 0, "old", 4);
    CHECK(Call(self, ID(DO_ASK), 0, arguments) == 0 && arguments[0] == NULL);
    /* What the handler wrote has reached the raiser. */
    CHECK(Number(self, ID(BUILD_DOM)) == 42 && Number(self, ID(ACCEPT)) == 0);
    CHECK_TEXT(get(self, ID(XPATH), 0, NULL, NULL), "gr\xC3\xBCn");
    CHECK(Call(self, ID(DO_TELL), 0, NULL) == 0);
    /* Holds because the Host is fresh and no earlier test raised an event. */
    CHECK(host->events[ID(ON_ASK)] == 1 && host->events[ID(ON_TELL)] == 1);
}

static void TestFailingHandler(Host* host) {
    static const char text[] = "An unhandled error occurred in the Step event handler";
    void* self = host->instance;
    void* arguments[1] = {QUORVELEDI_INT(3)};
    /* From here on every handler call returns 5, the one for the error event included. */
    host->code = 5;
    /* A failing handler does not make the method fail. The failure is kept as the event error,
       apart from the last error. */
    CHECK(Call(self, ID(DO_REPEAT), 1, arguments) == 0);
    CHECK(eventErrorCode(self) == 5);
    CHECK_TEXT(eventError(self), text);
    CHECK_TEXT(host->error, text);
    /* The step event has no text to pass on. */
    CHECK_TEXT(host->message, "");
    /* Reported once, until the host clears it. */
    CHECK(host->events[ID(ON_STEP)] == 3 && host->events[ID(ON_ERROR)] == 1);
    /* While an event error is set, another failing handler neither replaces its text nor raises
       the error event. */
    CHECK(setEventError(self, 6, "my own") == 6 && Call(self, ID(DO_TELL), 0, NULL) == 0);
    CHECK_TEXT(eventError(self), "my own");
    /* Once it is cleared, the next failure is reported again, which makes two error events in all. */
    CHECK(setEventError(self, 0, NULL) == 0 && Call(self, ID(DO_TELL), 0, NULL) == 0);
    CHECK_TEXT(eventError(self), "An unhandled error occurred in the Tell event handler");
    CHECK(host->events[ID(ON_ERROR)] == 2);
    /* What both events tell is passed on. */
    CHECK_TEXT(host->message, host->wide ? "gr\xFCn" : "gr\xC3\xBCn");
    /* The host's handlers succeed again from here. */
    host->code = 0;
}

/* A handler reads why the running call fails, and its own calls change nothing about that. */
static int OnFailure(void* parameter, int event, int count, void** parameters, int* lengths) {
    /* The parameter is the address of the caller's variable and not the instance, which does not
       exist yet when it is handed to create. */
    void* self = *(void**)parameter;
    void* query[2] = {"LastError", NULL};
    void* code[1] = {QUORVELEDI_INT(77)};
    (void)event, (void)count, (void)parameters, (void)lengths;
    CHECK_TEXT(lastError(self), "out of steps");
    CHECK(Call(self, ID(DO_CONFIG), 1, query) == 0);
    CHECK_TEXT(query[1], "out of steps");
    /* Both nested calls fail on purpose. The 280 is only returned, while 77 leaves an empty text
       for the moment. */
    CHECK(checkIndex(self, ID(ITEM_NAME), 9) == 280 && Call(self, ID(DO_FAIL), 1, code) == 77);
    CHECK_TEXT(lastError(self), "");
    return 0;
}

static void TestFailureInHandler(void) {
    void* self = NULL;
    void* code[1] = {QUORVELEDI_INT(9)};
    self = create(OnFailure, &self, NULL, 0);
    CHECK(Call(self, ID(DO_FAIL), 1, code) == 9);
    /* The outer call ends with its own text again, whatever the nested calls left. */
    CHECK_TEXT(lastError(self), "out of steps");
    CHECK(destroy(self) == 0);
}

/* What a handler reports stays, whether the running call fails or not, but holds for no later call.
 */
static int reports = 0;
/* Nonzero makes OnReport take its report back at once. */
static int withdraws = 0;
static int OnReport(void* parameter, int event, int count, void** parameters, int* lengths) {
    void* self = *(void**)parameter;
    (void)event, (void)count, (void)parameters, (void)lengths;
    /* Only the first event after `reports` is set to 0 makes a report; later ones are just
       counted. */
    if (reports++ == 0) {
        CHECK(setLastError(self, 5, "reported by the handler") == 5);
        CHECK(!withdraws || setLastError(self, 0, NULL) == 0);
        /* A nested call that succeeds must not wipe out the report. */
        CHECK(set(self, ID(ACCEPT), 0, QUORVELEDI_INT(1), 0) == 0);
    }
    return 0;
}

static void TestReportInHandler(void) {
    /* Method, argument and expected result: one call that succeeds and one that fails with 9. */
    static const int calls[][3] = {{ID(DO_REPEAT), 2, 0}, {ID(DO_FAIL), 9, 9}};
    void* self = NULL;
    void* one[1] = {QUORVELEDI_INT(1)};
    void* nine[1] = {QUORVELEDI_INT(9)};
    void* counts[3] = {NULL, NULL, NULL};
    int i;
    self = create(OnReport, &self, NULL, 0);
    for (i = 0; i < COUNT(calls); ++i) {
        void* argument[1] = {QUORVELEDI_INT(calls[i][1])};
        reports = 0;
        /* An older error, which the handler's report has to replace. */
        CHECK(setLastError(self, 4, "older") == 4);
        /* The count proves that the handler ran, as the text alone does not show when it was set. */
        CHECK(Call(self, calls[i][0], 1, argument) == calls[i][2] && reports > 0);
        CHECK_TEXT(lastError(self), "reported by the handler");
    }
    /* No event follows this one, which a stream's handler leaves. */
    CHECK(Call(self, ID(DO_SET_SOURCE), 1, one) == 0 && Call(self, ID(DO_SET_TARGET), 1, one) == 0);
    /* Makes the first stream event of the copy the one that reports. */
    reports = 0;
    CHECK(Call(self, ID(DO_COPY), 0, counts) == 0 && reports > 1);
    CHECK_TEXT(lastError(self), "reported by the handler");
    /* In the first pass the handler stays silent, so an old report must not return. Setting
       `reports` to 0 then lets the second pass report and withdraw, after which the call's own
       text must appear. */
    for (; withdraws < 2; ++withdraws) {
        CHECK(Call(self, ID(DO_FAIL), 1, nine) == 9);
        CHECK_TEXT(lastError(self), "out of steps");
        reports = 0;
    }
    CHECK(destroy(self) == 0);
}

/* Handlers that call back into their instance: depth first, then the end of the instance. */
static int depth = 0;
static int OnReentrantEvent(void* parameter, int event, int count, void** parameters,
                            int* lengths) {
    void* self = *(void**)parameter;
    void* one[1] = {QUORVELEDI_INT(1)};
    (void)count, (void)parameters, (void)lengths;
    CHECK(event == ID(ON_STEP));
    /* The first 19 events each start a nested call, and the twentieth destroys the instance. */
    if (++depth < 20) {
        CHECK(Call(self, ID(DO_REPEAT), 1, one) == 0);
        /* Reached only after the nested call returned, so the instance has been destroyed by then,
           and the call must still succeed. */
        CHECK(set(self, ID(BUILD_DOM), 0, QUORVELEDI_INT(depth), 0) == 0);
        return 0;
    }
    /* A second destroy before the outermost call returns also succeeds. */
    CHECK(destroy(self) == 0 && destroy(self) == 0);
    /* Silent, but there until the outermost call returns. */
    CHECK(Call(self, ID(DO_REPEAT), 1, one) == 0 && depth == 20);
    CHECK(Number(self, ID(BUILD_DOM)) == 0);
    /* No error event may follow from this, since the handler checks that only step events arrive. */
    return 9;
}

static void TestDestroyInHandler(int flags) {
    void* self = NULL;
    /* A count of 0. The call returns because the handler destroys the instance, so there is no
       destroy here. */
    void* forever[1] = {NULL};
    self = create(OnReentrantEvent, &self, NULL, flags);
    depth = 0;
    CHECK(Call(self, ID(DO_REPEAT), 1, forever) == 0 && depth == 20);
}

/* An instance may go while another one is called: both wait for the same event loop. */
static int OnLastEvent(void* parameter, int event, int count, void** parameters, int* lengths) {
    (void)event, (void)count, (void)parameters, (void)lengths;
    /* Destroys the instance whose event is being delivered and returns the result, 0, as the
       handler's own. */
    return destroy(*(void**)parameter);
}

static void TestDestroyInDelivery(void) {
    void* sleeper = NULL;
    void* waker = create(NULL, NULL, NULL, 0);
    /* Starts at 1, so the NULL checked after the call must come from it. */
    void* stayed[1] = {QUORVELEDI_INT(1)};
    sleeper = create(OnLastEvent, &sleeper, NULL, 0);
    CHECK(Call(sleeper, ID(DO_SLEEP), 0, NULL) == 0);
    /* The sleeper's event is delivered while the waker's call runs, and the sleeper is gone when
       it returns. That is why only the waker is destroyed below. */
    CHECK(Call(waker, ID(DO_WAKE), 0, stayed) == 0 && stayed[0] == NULL);
    CHECK(destroy(waker) == 0);
}

/* --- Streams --- */

typedef struct {
    /* First member, so a pointer to the base can be cast to the whole struct and back. */
    QuorvelEDI_HostStream base;
    char data[32];
    /* Moves with reads and seeks only; writes go to the end of the data, at `size`. */
    int position;
    int size;
    int closed;
    int excess; /* added to the true count, to see whether it is believed */
} MemoryStream;

static int ReadMemory(QuorvelEDI_HostStream* base, void* buffer, int count) {
    MemoryStream* self = (MemoryStream*)base;
    const int left = self->size - self->position;
    /* At the end of the data nothing is left and the count is 0. */
    const int done = count < left ? count : left;
    memcpy(buffer, self->data + self->position, (size_t)done);
    self->position += done;
    return done + self->excess;
}
static int WriteMemory(QuorvelEDI_HostStream* base, const void* buffer, int count) {
    MemoryStream* self = (MemoryStream*)base;
    memcpy(self->data + self->size, buffer, (size_t)count);
    self->size += count;
    return count + self->excess;
}
/* Counts calls, so the tests can see that a stream is closed once and by whom. */
static void CloseMemory(QuorvelEDI_HostStream* base) {
    ++((MemoryStream*)base)->closed;
}
static int64_t MemoryLength(QuorvelEDI_HostStream* base) {
    return ((MemoryStream*)base)->size;
}
static int64_t SeekMemory(QuorvelEDI_HostStream* base, int64_t offset, int origin) {
    /* The component is expected to seek from the start only. */
    CHECK(origin == 0);
    return ((MemoryStream*)base)->position = (int)offset;
}
/* Operations that the host does not offer are NULL. */
static const QuorvelEDI_HostStreamTable memoryTable = {
    NULL, ReadMemory, WriteMemory, CloseMemory, MemoryLength, SeekMemory, NULL, NULL, NULL, NULL};

/* Serves both streams of the component from the callback: the id tells which. */
typedef struct {
    MemoryStream source;
    MemoryStream target;
    int fail; /* the stream event that fails */
} StreamHost;

static int OnStreamEvent(void* callbackParameter, int event, int count, void** parameters,
                         int* lengths) {
    StreamHost* host = callbackParameter;
    /* parameters[0] points to the number of the method that set the stream, which is how one
       callback tells the two apart. */
    const int id = *(int*)parameters[0];
    MemoryStream* stream = id == ID(DO_SET_SOURCE) ? &host->source : &host->target;
    CHECK(count == 0 && (id == ID(DO_SET_SOURCE) || id == ID(DO_SET_TARGET)));
    switch (event) {
        case 500:
            /* lengths[1] holds the count asked for on the way in and the count done on the way
               out. Writing works the same way. */
            lengths[1] = ReadMemory(&stream->base, parameters[1], lengths[1]);
            break;
        case 501:
            lengths[1] = WriteMemory(&stream->base, parameters[1], lengths[1]);
            break;
        /* The same variable brings the offset and takes back the new position. */
        case 502:
            *(int64_t*)parameters[1] =
                SeekMemory(&stream->base, *(int64_t*)parameters[1], *(int*)parameters[2]);
            break;
        case 504:
            CloseMemory(&stream->base);
            break;
        case 506:
            *(int64_t*)parameters[1] = stream->size;
            break;
        default:
            /* A literal is never NULL, so this always fails, and its text appears in the message. */
            CHECK(!"a known stream event");
    }
    /* The stream's work is done even when the event fails, so the library must go by the returned
       code and not by the count. */
    return event == host->fail ? 1 : 0;
}

/* A host's streams in both forms; `form` is 1 for the callback, 0 for objects. */
static void TestStreams(int form) {
    StreamHost host = {
        {{&memoryTable}, "0123456789", 0, 10, 0, 0}, {{&memoryTable}, "", 0, 0, 0, 0}, 0};
    void* self = create(OnStreamEvent, &host, NULL, 0);
    /* The number 1 asks for stream events through the callback; otherwise the address of the
       object is passed. */
    void* source[1] = {form ? QUORVELEDI_INT(1) : &host.source};
    void* target[1] = {form ? QUORVELEDI_INT(1) : &host.target};
    void* counts[4] = {NULL, NULL, NULL, NULL};
    CHECK(Call(self, ID(DO_SET_SOURCE), 1, source) == 0);
    CHECK(Call(self, ID(DO_SET_TARGET), 1, target) == 0);
    CHECK(Call(self, ID(DO_COPY), 0, counts) == 0);
    /* The stream has 10 bytes, of which 8 are read and written: the copy starts at position 2, as
       the target's text shows. */
    CHECK(counts[0] == QUORVELEDI_INT(10) && counts[1] == QUORVELEDI_INT(8));
    CHECK(counts[2] == QUORVELEDI_INT(8) && host.source.closed == 1 && host.target.closed == 1);
    CHECK_TEXT(host.target.data, "23456789");

    /* Counts above the request are errors, not data and not the end of it. */
    host.source.excess = 20;
    /* The stream now claims 20 bytes more than it delivered, and the result is -1 instead of a
       length. */
    CHECK(Call(self, ID(DO_COPY), 0, counts) == 0 && counts[1] == QUORVELEDI_INT(-1));
    host.source.excess = 0;
    host.target.excess = 1;
    /* The same for writing: one byte more than was handed over is an error. */
    CHECK(Call(self, ID(DO_COPY), 0, counts) == 0 && counts[2] == QUORVELEDI_INT(-1));
    host.target.excess = 0;
    if (form) {
        host.fail = 500; /* nor is a handler that fails */
        CHECK(Call(self, ID(DO_COPY), 0, counts) == 0 && counts[1] == QUORVELEDI_INT(-1));
        /* A failed seek makes the method itself fail with the handler's code, while a failed read
           only shows in its count. */
        host.fail = 502;
        CHECK(Call(self, ID(DO_COPY), 0, counts) == 1);
    }
    /* The copies above closed the source too, so counting starts anew for destroy. */
    host.source.closed = 0;
    CHECK(destroy(self) == 0);
    /* The library closes its own streams; objects stay the host's. */
    CHECK(host.source.closed == form);
}

/* Stores the count and returns a different number, so the test sees that the argument arrives and
   that the result comes from the return value. */
static int ReadObject(QuorvelEDI_StreamObject* self, void* buffer, int count, void* out) {
    (void)self, (void)buffer;
    *(int*)out = count;
    return 3;
}
/* The sum proves that both the offset and the origin arrive whole. */
static int SeekObject(QuorvelEDI_StreamObject* self, int64_t offset, int origin, void* out) {
    (void)self;
    *(int64_t*)out = offset + origin;
    return 0;
}
static const char* ObjectError(QuorvelEDI_StreamObject* self) {
    (void)self;
    return "object's own";
}
/* Tells the two calls apart: closing adds 1 and releasing with freeMemory set to 1 adds 10, so 11
   means one of each. */
static int released = 0;
static void ReleaseObject(QuorvelEDI_StreamObject* self, int freeMemory) {
    (void)self;
    released += 10 * freeMemory;
}
static void CloseObject(QuorvelEDI_StreamObject* self) {
    (void)self;
    ++released;
}

static void TestStreamExport(void) {
    static const QuorvelEDI_StreamTable table = {.release = ReleaseObject,
                                                 .lastError = ObjectError,
                                                 .read = ReadObject,
                                                 .seek = SeekObject,
                                                 .close = CloseObject};
    QuorvelEDI_StreamObject object = {&table};
    /* Beyond 32 bits, so a shortened offset would show. */
    int64_t offset = INT64_C(1) << 40;
    /* Parameters as a stream event has them: the buffer, then the count as a number. For a seek
       the offset is passed by address. */
    void* block[2] = {NULL, QUORVELEDI_INT(12)};
    void* place[2] = {&offset, QUORVELEDI_INT(2)};
    const char* text = NULL;
    int number = 0;
    int64_t position = 0;
    char answer = 1;
    CHECK(driveStream(&object, 500, block, &number) == 3 && number == 12);
    CHECK(driveStream(&object, 502, place, &position) == 0 && position == offset + 2);
    CHECK(driveStream(&object, 508, NULL, &text) == 0);
    CHECK_TEXT(text, "object's own");
    /* An unknown event succeeds and touches nothing. */
    CHECK(driveStream(&object, 499, NULL, NULL) == 0 && released == 0);
    /* The close event closes the object and releases it as well. */
    CHECK(driveStream(&object, 504, NULL, NULL) == 0 && released == 11);

    /* Without an object, closing succeeds and reading fails. */
    CHECK(driveStream(NULL, 504, NULL, NULL) == 0 && driveStream(NULL, 500, block, NULL) == -1);
    /* The answer starts at 1, so the 0 must have been written. */
    CHECK(driveStream(NULL, 505, NULL, &answer) == 0 && answer == 0);
    CHECK(driveStream(NULL, 508, NULL, &text) == 0);
    CHECK_TEXT(text, "Invalid stream pointer.");
    /* The call itself succeeds, and the error code arrives in the output. */
    CHECK(driveStream(NULL, 509, NULL, &number) == 0 && number == -1);
}

/* The tests share one instance and their order matters: TestProperties leaves the 64-bit size that
   OnTell expects, and TestConfig puts the code page back before the events run. The last test
   makes its own instance. */
static void TestInstance(int flags) {
    Host host = {0};
    host.wide = flags == QUORVELEDI_UTF16;
    host.instance = create(OnEvent, &host, NULL, flags);
    TestProperties(host.instance);
    TestIndexes(host.instance);
    TestErrors(host.instance);
    TestMethods(host.instance);
    TestConfig(host.instance);
    TestConversionForHost(host.instance);
    TestEvents(&host);
    TestFailingHandler(&host);
    CHECK(destroy(host.instance) == 0);
    TestDestroyInHandler(flags);
}

int main(int argc, char** argv) {
    /* RTLD_NOW resolves all functions at once, so an unresolved one shows here and not in the
       middle of a test. */
    void* library = argc > 1 ? dlopen(argv[1], RTLD_NOW | RTLD_LOCAL) : NULL;
    if (library == NULL) {
        fprintf(stderr, "usage: host_test LIBRARY (%s)\n", argc > 1 ? dlerror() : "none given");
        return 1;
    }
    /* Loading alone runs these hooks, before any export is looked up or called. */
    CHECK_TEXT(hooks, "a+b+");
    LoadFunctions(library);
    TestNullInstance();
    TestInstance(0);
    TestInstance(QUORVELEDI_UTF16);
    TestDestroyInDelivery();
    TestFailureInHandler();
    TestReportInHandler();
    TestStreams(0);
    TestStreams(1);
    TestStreamExport();
    CHECK(dlclose(library) == 0);
    /* Closing has to unload the library for the two last hooks to run, in the same order as at
       load. */
    CHECK_TEXT(hooks, "a+b+a-b-");
    printf("%d failures\n", failures);
    return failures == 0 ? 0 : 1;
}
