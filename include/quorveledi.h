/* The C interface of libquorveledi: all that a host includes.
 *
 * Every component has the same fourteen functions, named QuorvelEDI_<Component>_<Operation>.
 * Create gives an instance; properties, methods and events are addressed by the constants below.
 *
 * Texts are NUL-terminated. An instance created with QUORVELEDI_UTF16 passes event texts as
 * UTF-16; single calls choose the form by their id: id + QUORVELEDI_WIDE for UTF-16 texts.
 * Whatever may hold a pointer is a void*; integers travel in it sign-extended (QUORVELEDI_INT).
 * Returned texts belong to the instance and stay valid until the same call is made again.
 *
 * An instance is used by one thread at a time; different instances are independent. Handlers may
 * call back into their instance, and may destroy it: it then goes when the running call returns.
 */
#ifndef QUORVELEDI_H
#define QUORVELEDI_H

#include <stdint.h>

#ifdef __cplusplus
extern "C" {
#endif

#if defined(__GNUC__)
#define QUORVELEDI_EXPORT __attribute__((visibility("default")))
#else
#define QUORVELEDI_EXPORT
#endif

/* An integer in a pointer-wide slot, and back. */
#define QUORVELEDI_INT(number) ((void*)(intptr_t)(number))
#define QUORVELEDI_TO_INT(slot) ((int)(intptr_t)(slot))

/* Flags of Create. */
#define QUORVELEDI_UTF16 1

/* Added to a property or method id: texts are exchanged as UTF-16. */
#define QUORVELEDI_WIDE 10000
/* Added to the id of a byte property: the bytes are exchanged as UTF-16 text. */
#define QUORVELEDI_BYTES_AS_WIDE 20000

/* Properties and methods that every component has. */
#define QUORVELEDI_PROPERTY_VERSION 0
#define QUORVELEDI_PROPERTY_CODE_PAGE 2010
#define QUORVELEDI_METHOD_TO_UTF16 2003

/* The host's event handler: `event` is one of the component's event constants. `parameters` holds
 * texts, byte blocks (their sizes in `lengths`), integers, pointers to 64-bit integers, and
 * QuorvelEDI_EvtStr records for texts that the host may replace. A handler overwrites in/out
 * integers in place, and in/out bytes by its own pointer and size, valid until the next event.
 * Returning anything but 0 reports an error of the handler.
 *
 * Event ids 500 to 506 are requests to a stream that the host serves from its callback. */
typedef int (*QuorvelEDI_Callback)(void* callbackParameter, int event, int parameterCount,
                                   void* parameters[], int lengths[]);

/* Reads (operation 0), lends (1) or copies (2) a text of an event record; encoding 1 is 8-bit text,
 * 2 UTF-16. A lent text must stay valid until the handler returns. */
QUORVELEDI_EXPORT void* QuorvelEDI_EvtStr(void* record, int operation, const void* text,
                                          int encoding);

/* A stream object of the host, for the methods that take a stream: its first member points to this
 * table. Counts are bytes done, negative on error; `seek` gives the new position, -1 on error. */
typedef struct QuorvelEDI_HostStream QuorvelEDI_HostStream;
typedef struct QuorvelEDI_HostStreamTable {
    void* (*destroy)(QuorvelEDI_HostStream* self, int freeMemory);
    int (*read)(QuorvelEDI_HostStream* self, void* buffer, int count);
    int (*write)(QuorvelEDI_HostStream* self, const void* buffer, int count);
    void (*close)(QuorvelEDI_HostStream* self);
    int64_t (*length)(QuorvelEDI_HostStream* self);
    int64_t (*seek)(QuorvelEDI_HostStream* self, int64_t offset, int origin);
    int (*reserved6)(QuorvelEDI_HostStream* self);
    int (*canRead)(QuorvelEDI_HostStream* self);
    int (*canWrite)(QuorvelEDI_HostStream* self);
    int (*canSeek)(QuorvelEDI_HostStream* self);
} QuorvelEDI_HostStreamTable;
struct QuorvelEDI_HostStream {
    const QuorvelEDI_HostStreamTable* table;
};

/* The object that QuorvelEDI_Stream drives: again the first member points to the table. */
typedef struct QuorvelEDI_StreamObject QuorvelEDI_StreamObject;
typedef struct QuorvelEDI_StreamTable {
    void (*reserved0)(QuorvelEDI_StreamObject* self);
    void (*reserved1)(QuorvelEDI_StreamObject* self);
    void (*release)(QuorvelEDI_StreamObject* self, int freeMemory);
    const char* (*lastError)(QuorvelEDI_StreamObject* self);
    int (*lastErrorCode)(QuorvelEDI_StreamObject* self);
    void (*reserved5)(QuorvelEDI_StreamObject* self);
    int (*test)(QuorvelEDI_StreamObject* self, void* argument);
    int64_t (*query)(QuorvelEDI_StreamObject* self);
    int (*apply)(QuorvelEDI_StreamObject* self, int64_t argument);
    int (*read)(QuorvelEDI_StreamObject* self, void* buffer, int count, void* out);
    int (*write)(QuorvelEDI_StreamObject* self, const void* buffer, int count, void* out);
    int (*seek)(QuorvelEDI_StreamObject* self, int64_t offset, int origin, void* out);
    int (*flush)(QuorvelEDI_StreamObject* self);
    void (*close)(QuorvelEDI_StreamObject* self);
} QuorvelEDI_StreamTable;
struct QuorvelEDI_StreamObject {
    const QuorvelEDI_StreamTable* table;
};

/* Runs operation 500 (read) to 509 (last error code) on a stream object. */
QUORVELEDI_EXPORT int QuorvelEDI_Stream(QuorvelEDI_StreamObject* stream, int operation,
                                        void* arguments[], void* out);

/* The fourteen functions of a component.
 *
 * Get    answers texts, bytes (their count in *length) and integers; 64-bit values go to *value.
 * Set    takes a text, bytes with their length, an integer, or a pointer to a 64-bit value.
 * Do     runs a method; its results replace the entries that follow its arguments, so the arrays
 *        have room for both.
 * CheckIndex answers 280 for an index outside an indexed property.
 */
#define QUORVELEDI_COMPONENT(name)                                                                 \
    QUORVELEDI_EXPORT int QuorvelEDI_##name##_StaticInit(void* module);                            \
    QUORVELEDI_EXPORT int QuorvelEDI_##name##_StaticDestroy(void);                                 \
    QUORVELEDI_EXPORT void* QuorvelEDI_##name##_Create(                                            \
        QuorvelEDI_Callback callback, void* callbackParameter, void* reserved, int flags);         \
    QUORVELEDI_EXPORT int QuorvelEDI_##name##_Destroy(void* instance);                             \
    QUORVELEDI_EXPORT void* QuorvelEDI_##name##_Get(void* instance, int property, int index,       \
                                                    int* length, int64_t* value);                  \
    QUORVELEDI_EXPORT int QuorvelEDI_##name##_Set(void* instance, int property, int index,         \
                                                  const void* value, int length);                  \
    QUORVELEDI_EXPORT int QuorvelEDI_##name##_Do(void* instance, int method, int argumentCount,    \
                                                 void* arguments[], int lengths[],                 \
                                                 void* reserved);                                  \
    QUORVELEDI_EXPORT int QuorvelEDI_##name##_CheckIndex(void* instance, int property, int index); \
    QUORVELEDI_EXPORT const char* QuorvelEDI_##name##_GetLastError(void* instance);                \
    QUORVELEDI_EXPORT int QuorvelEDI_##name##_GetLastErrorCode(void* instance);                    \
    QUORVELEDI_EXPORT const char* QuorvelEDI_##name##_GetEventError(void* instance);               \
    QUORVELEDI_EXPORT int QuorvelEDI_##name##_GetEventErrorCode(void* instance);                   \
    QUORVELEDI_EXPORT int QuorvelEDI_##name##_SetLastErrorAndCode(void* instance, int code,        \
                                                                  const char* text);               \
    QUORVELEDI_EXPORT int QuorvelEDI_##name##_SetEventErrorAndCode(void* instance, int code,       \
                                                                   const char* text);

/* --- Components, written by scripts/describe --- */

QUORVELEDI_COMPONENT(EDIFACTReader)
enum {
    QUORVELEDI_EDIFACTREADER_BUILD_DOM = 1,
    QUORVELEDI_EDIFACTREADER_STANDARD_VERSION = 2,
    QUORVELEDI_EDIFACTREADER_FULL_SEGMENT = 3,
    QUORVELEDI_EDIFACTREADER_INPUT_DATA = 4,
    QUORVELEDI_EDIFACTREADER_INPUT_FILE = 5,
    QUORVELEDI_EDIFACTREADER_BYTES_PARSED = 6,
    QUORVELEDI_EDIFACTREADER_SCHEMA_FORMAT = 7,
    QUORVELEDI_EDIFACTREADER_NODE_CHILD_COUNT = 8,
    QUORVELEDI_EDIFACTREADER_ELEMENT_COUNT = 9,
    QUORVELEDI_EDIFACTREADER_COMPONENT_COUNT = 10,
    QUORVELEDI_EDIFACTREADER_COMPONENT_INDEX = 11,
    QUORVELEDI_EDIFACTREADER_COMPONENT_NAME = 12,
    QUORVELEDI_EDIFACTREADER_COMPONENT_DESCRIPTION = 13,
    QUORVELEDI_EDIFACTREADER_COMPONENT_SCHEMA_NAME = 14,
    QUORVELEDI_EDIFACTREADER_COMPONENT_DATA_TYPE = 15,
    QUORVELEDI_EDIFACTREADER_COMPONENT_VALUE = 16,
    QUORVELEDI_EDIFACTREADER_ELEMENT_DATA_TYPE = 17,
    QUORVELEDI_EDIFACTREADER_ELEMENT_NAME = 18,
    QUORVELEDI_EDIFACTREADER_ELEMENT_REPEAT_COUNT = 19,
    QUORVELEDI_EDIFACTREADER_ELEMENT_REPEAT_INDEX = 20,
    QUORVELEDI_EDIFACTREADER_ELEMENT_DESCRIPTION = 21,
    QUORVELEDI_EDIFACTREADER_ELEMENT_SCHEMA_NAME = 22,
    QUORVELEDI_EDIFACTREADER_ELEMENT_VALUE = 23,
    QUORVELEDI_EDIFACTREADER_XPATH = 24,
    QUORVELEDI_EDIFACTREADER_NODE_NAME = 25,
    QUORVELEDI_EDIFACTREADER_SEGMENT_NUMBER = 26,
    QUORVELEDI_EDIFACTREADER_NODE_TYPE = 27,
    QUORVELEDI_EDIFACTREADER_NODE_TAG = 28,
    QUORVELEDI_EDIFACTREADER_TRANSACTION_CODE = 29,
    QUORVELEDI_EDIFACTREADER_DO_COMPILE_SCHEMA = 2,
    QUORVELEDI_EDIFACTREADER_DO_CONFIG = 3,
    QUORVELEDI_EDIFACTREADER_DO_PRINT_SCHEMAS = 4,
    QUORVELEDI_EDIFACTREADER_DO_DUMP_DOM = 5,
    QUORVELEDI_EDIFACTREADER_DO_CHECK_END_OF_INPUT = 6,
    QUORVELEDI_EDIFACTREADER_DO_HAS_XPATH = 8,
    QUORVELEDI_EDIFACTREADER_DO_LOAD_SCHEMA = 9,
    QUORVELEDI_EDIFACTREADER_DO_PARSE = 11,
    QUORVELEDI_EDIFACTREADER_DO_RESET = 12,
    QUORVELEDI_EDIFACTREADER_DO_TRY_SET_XPATH = 14,
    QUORVELEDI_EDIFACTREADER_ON_END_FUNCTIONAL_GROUP = 1,
    QUORVELEDI_EDIFACTREADER_ON_END_INTERCHANGE = 2,
    QUORVELEDI_EDIFACTREADER_ON_END_LOOP = 3,
    QUORVELEDI_EDIFACTREADER_ON_END_TRANSACTION = 4,
    QUORVELEDI_EDIFACTREADER_ON_ERROR = 5,
    QUORVELEDI_EDIFACTREADER_ON_RESOLVE_SCHEMA = 6,
    QUORVELEDI_EDIFACTREADER_ON_SEGMENT = 7,
    QUORVELEDI_EDIFACTREADER_ON_START_FUNCTIONAL_GROUP = 8,
    QUORVELEDI_EDIFACTREADER_ON_START_INTERCHANGE = 9,
    QUORVELEDI_EDIFACTREADER_ON_START_LOOP = 10,
    QUORVELEDI_EDIFACTREADER_ON_START_TRANSACTION = 11,
    QUORVELEDI_EDIFACTREADER_ON_WARNING = 12,
};

QUORVELEDI_COMPONENT(HL7Reader)
enum {
    QUORVELEDI_HL7READER_BUILD_DOM = 1,
    QUORVELEDI_HL7READER_STANDARD_VERSION = 2,
    QUORVELEDI_HL7READER_FULL_SEGMENT = 3,
    QUORVELEDI_HL7READER_INPUT_DATA = 4,
    QUORVELEDI_HL7READER_INPUT_FILE = 5,
    QUORVELEDI_HL7READER_BYTES_PARSED = 6,
    QUORVELEDI_HL7READER_SCHEMA_FORMAT = 7,
    QUORVELEDI_HL7READER_NODE_CHILD_COUNT = 8,
    QUORVELEDI_HL7READER_ELEMENT_COUNT = 9,
    QUORVELEDI_HL7READER_COMPONENT_COUNT = 10,
    QUORVELEDI_HL7READER_COMPONENT_INDEX = 11,
    QUORVELEDI_HL7READER_COMPONENT_NAME = 12,
    QUORVELEDI_HL7READER_COMPONENT_DESCRIPTION = 13,
    QUORVELEDI_HL7READER_COMPONENT_SCHEMA_NAME = 14,
    QUORVELEDI_HL7READER_COMPONENT_DATA_TYPE = 15,
    QUORVELEDI_HL7READER_COMPONENT_VALUE = 16,
    QUORVELEDI_HL7READER_ELEMENT_DATA_TYPE = 17,
    QUORVELEDI_HL7READER_ELEMENT_NAME = 18,
    QUORVELEDI_HL7READER_ELEMENT_REPEAT_COUNT = 19,
    QUORVELEDI_HL7READER_ELEMENT_REPEAT_INDEX = 20,
    QUORVELEDI_HL7READER_ELEMENT_DESCRIPTION = 21,
    QUORVELEDI_HL7READER_ELEMENT_SCHEMA_NAME = 22,
    QUORVELEDI_HL7READER_ELEMENT_VALUE = 23,
    QUORVELEDI_HL7READER_XPATH = 24,
    QUORVELEDI_HL7READER_NODE_NAME = 25,
    QUORVELEDI_HL7READER_SEGMENT_NUMBER = 26,
    QUORVELEDI_HL7READER_NODE_TYPE = 27,
    QUORVELEDI_HL7READER_NODE_TAG = 28,
    QUORVELEDI_HL7READER_TRANSACTION_CODE = 29,
    QUORVELEDI_HL7READER_DO_COMPILE_SCHEMA = 2,
    QUORVELEDI_HL7READER_DO_CONFIG = 3,
    QUORVELEDI_HL7READER_DO_PRINT_SCHEMAS = 4,
    QUORVELEDI_HL7READER_DO_DUMP_DOM = 5,
    QUORVELEDI_HL7READER_DO_CHECK_END_OF_INPUT = 6,
    QUORVELEDI_HL7READER_DO_HAS_XPATH = 8,
    QUORVELEDI_HL7READER_DO_LOAD_SCHEMA = 9,
    QUORVELEDI_HL7READER_DO_PARSE = 11,
    QUORVELEDI_HL7READER_DO_RESET = 12,
    QUORVELEDI_HL7READER_DO_TRY_SET_XPATH = 14,
    QUORVELEDI_HL7READER_ON_END_FUNCTIONAL_GROUP = 1,
    QUORVELEDI_HL7READER_ON_END_INTERCHANGE = 2,
    QUORVELEDI_HL7READER_ON_END_LOOP = 3,
    QUORVELEDI_HL7READER_ON_END_TRANSACTION = 4,
    QUORVELEDI_HL7READER_ON_ERROR = 5,
    QUORVELEDI_HL7READER_ON_RESOLVE_SCHEMA = 6,
    QUORVELEDI_HL7READER_ON_SEGMENT = 7,
    QUORVELEDI_HL7READER_ON_START_FUNCTIONAL_GROUP = 8,
    QUORVELEDI_HL7READER_ON_START_INTERCHANGE = 9,
    QUORVELEDI_HL7READER_ON_START_LOOP = 10,
    QUORVELEDI_HL7READER_ON_START_TRANSACTION = 11,
    QUORVELEDI_HL7READER_ON_WARNING = 12,
};

QUORVELEDI_COMPONENT(TRADACOMSReader)
enum {
    QUORVELEDI_TRADACOMSREADER_BUILD_DOM = 1,
    QUORVELEDI_TRADACOMSREADER_STANDARD_VERSION = 2,
    QUORVELEDI_TRADACOMSREADER_FULL_SEGMENT = 3,
    QUORVELEDI_TRADACOMSREADER_INPUT_DATA = 4,
    QUORVELEDI_TRADACOMSREADER_INPUT_FILE = 5,
    QUORVELEDI_TRADACOMSREADER_BYTES_PARSED = 6,
    QUORVELEDI_TRADACOMSREADER_SCHEMA_FORMAT = 7,
    QUORVELEDI_TRADACOMSREADER_NODE_CHILD_COUNT = 8,
    QUORVELEDI_TRADACOMSREADER_ELEMENT_COUNT = 9,
    QUORVELEDI_TRADACOMSREADER_COMPONENT_COUNT = 10,
    QUORVELEDI_TRADACOMSREADER_COMPONENT_INDEX = 11,
    QUORVELEDI_TRADACOMSREADER_COMPONENT_NAME = 12,
    QUORVELEDI_TRADACOMSREADER_COMPONENT_DESCRIPTION = 13,
    QUORVELEDI_TRADACOMSREADER_COMPONENT_SCHEMA_NAME = 14,
    QUORVELEDI_TRADACOMSREADER_COMPONENT_DATA_TYPE = 15,
    QUORVELEDI_TRADACOMSREADER_COMPONENT_VALUE = 16,
    QUORVELEDI_TRADACOMSREADER_ELEMENT_DATA_TYPE = 17,
    QUORVELEDI_TRADACOMSREADER_ELEMENT_NAME = 18,
    QUORVELEDI_TRADACOMSREADER_ELEMENT_REPEAT_COUNT = 19,
    QUORVELEDI_TRADACOMSREADER_ELEMENT_REPEAT_INDEX = 20,
    QUORVELEDI_TRADACOMSREADER_ELEMENT_DESCRIPTION = 21,
    QUORVELEDI_TRADACOMSREADER_ELEMENT_SCHEMA_NAME = 22,
    QUORVELEDI_TRADACOMSREADER_ELEMENT_VALUE = 23,
    QUORVELEDI_TRADACOMSREADER_XPATH = 24,
    QUORVELEDI_TRADACOMSREADER_NODE_NAME = 25,
    QUORVELEDI_TRADACOMSREADER_SEGMENT_NUMBER = 26,
    QUORVELEDI_TRADACOMSREADER_NODE_TYPE = 27,
    QUORVELEDI_TRADACOMSREADER_NODE_TAG = 28,
    QUORVELEDI_TRADACOMSREADER_TRANSACTION_CODE = 29,
    QUORVELEDI_TRADACOMSREADER_DO_COMPILE_SCHEMA = 2,
    QUORVELEDI_TRADACOMSREADER_DO_CONFIG = 3,
    QUORVELEDI_TRADACOMSREADER_DO_PRINT_SCHEMAS = 4,
    QUORVELEDI_TRADACOMSREADER_DO_DUMP_DOM = 5,
    QUORVELEDI_TRADACOMSREADER_DO_CHECK_END_OF_INPUT = 6,
    QUORVELEDI_TRADACOMSREADER_DO_HAS_XPATH = 8,
    QUORVELEDI_TRADACOMSREADER_DO_LOAD_SCHEMA = 9,
    QUORVELEDI_TRADACOMSREADER_DO_PARSE = 11,
    QUORVELEDI_TRADACOMSREADER_DO_RESET = 12,
    QUORVELEDI_TRADACOMSREADER_DO_TRY_SET_XPATH = 14,
    QUORVELEDI_TRADACOMSREADER_ON_END_FUNCTIONAL_GROUP = 1,
    QUORVELEDI_TRADACOMSREADER_ON_END_INTERCHANGE = 2,
    QUORVELEDI_TRADACOMSREADER_ON_END_LOOP = 3,
    QUORVELEDI_TRADACOMSREADER_ON_END_TRANSACTION = 4,
    QUORVELEDI_TRADACOMSREADER_ON_ERROR = 5,
    QUORVELEDI_TRADACOMSREADER_ON_RESOLVE_SCHEMA = 6,
    QUORVELEDI_TRADACOMSREADER_ON_SEGMENT = 7,
    QUORVELEDI_TRADACOMSREADER_ON_START_FUNCTIONAL_GROUP = 8,
    QUORVELEDI_TRADACOMSREADER_ON_START_INTERCHANGE = 9,
    QUORVELEDI_TRADACOMSREADER_ON_START_LOOP = 10,
    QUORVELEDI_TRADACOMSREADER_ON_START_TRANSACTION = 11,
    QUORVELEDI_TRADACOMSREADER_ON_WARNING = 12,
};

QUORVELEDI_COMPONENT(VDAReader)
enum {
    QUORVELEDI_VDAREADER_BUILD_DOM = 1,
    QUORVELEDI_VDAREADER_STANDARD_VERSION = 2,
    QUORVELEDI_VDAREADER_FULL_SEGMENT = 3,
    QUORVELEDI_VDAREADER_INPUT_DATA = 4,
    QUORVELEDI_VDAREADER_INPUT_FILE = 5,
    QUORVELEDI_VDAREADER_BYTES_PARSED = 6,
    QUORVELEDI_VDAREADER_SCHEMA_FORMAT = 7,
    QUORVELEDI_VDAREADER_NODE_CHILD_COUNT = 8,
    QUORVELEDI_VDAREADER_ELEMENT_COUNT = 9,
    QUORVELEDI_VDAREADER_COMPONENT_COUNT = 10,
    QUORVELEDI_VDAREADER_COMPONENT_INDEX = 11,
    QUORVELEDI_VDAREADER_COMPONENT_NAME = 12,
    QUORVELEDI_VDAREADER_COMPONENT_DESCRIPTION = 13,
    QUORVELEDI_VDAREADER_COMPONENT_SCHEMA_NAME = 14,
    QUORVELEDI_VDAREADER_COMPONENT_DATA_TYPE = 15,
    QUORVELEDI_VDAREADER_COMPONENT_VALUE = 16,
    QUORVELEDI_VDAREADER_ELEMENT_DATA_TYPE = 17,
    QUORVELEDI_VDAREADER_ELEMENT_NAME = 18,
    QUORVELEDI_VDAREADER_ELEMENT_REPEAT_COUNT = 19,
    QUORVELEDI_VDAREADER_ELEMENT_REPEAT_INDEX = 20,
    QUORVELEDI_VDAREADER_ELEMENT_DESCRIPTION = 21,
    QUORVELEDI_VDAREADER_ELEMENT_SCHEMA_NAME = 22,
    QUORVELEDI_VDAREADER_ELEMENT_VALUE = 23,
    QUORVELEDI_VDAREADER_XPATH = 24,
    QUORVELEDI_VDAREADER_NODE_NAME = 25,
    QUORVELEDI_VDAREADER_SEGMENT_NUMBER = 26,
    QUORVELEDI_VDAREADER_NODE_TYPE = 27,
    QUORVELEDI_VDAREADER_NODE_TAG = 28,
    QUORVELEDI_VDAREADER_TRANSACTION_CODE = 29,
    QUORVELEDI_VDAREADER_DO_COMPILE_SCHEMA = 2,
    QUORVELEDI_VDAREADER_DO_CONFIG = 3,
    QUORVELEDI_VDAREADER_DO_PRINT_SCHEMAS = 4,
    QUORVELEDI_VDAREADER_DO_DUMP_DOM = 5,
    QUORVELEDI_VDAREADER_DO_CHECK_END_OF_INPUT = 6,
    QUORVELEDI_VDAREADER_DO_HAS_XPATH = 8,
    QUORVELEDI_VDAREADER_DO_LOAD_SCHEMA = 9,
    QUORVELEDI_VDAREADER_DO_PARSE = 11,
    QUORVELEDI_VDAREADER_DO_RESET = 12,
    QUORVELEDI_VDAREADER_DO_TRY_SET_XPATH = 14,
    QUORVELEDI_VDAREADER_ON_END_FUNCTIONAL_GROUP = 1,
    QUORVELEDI_VDAREADER_ON_END_INTERCHANGE = 2,
    QUORVELEDI_VDAREADER_ON_END_LOOP = 3,
    QUORVELEDI_VDAREADER_ON_END_TRANSACTION = 4,
    QUORVELEDI_VDAREADER_ON_ERROR = 5,
    QUORVELEDI_VDAREADER_ON_RESOLVE_SCHEMA = 6,
    QUORVELEDI_VDAREADER_ON_SEGMENT = 7,
    QUORVELEDI_VDAREADER_ON_START_FUNCTIONAL_GROUP = 8,
    QUORVELEDI_VDAREADER_ON_START_INTERCHANGE = 9,
    QUORVELEDI_VDAREADER_ON_START_LOOP = 10,
    QUORVELEDI_VDAREADER_ON_START_TRANSACTION = 11,
    QUORVELEDI_VDAREADER_ON_WARNING = 12,
};

QUORVELEDI_COMPONENT(X12Reader)
enum {
    QUORVELEDI_X12READER_BUILD_DOM = 1,
    QUORVELEDI_X12READER_STANDARD_VERSION = 2,
    QUORVELEDI_X12READER_FULL_SEGMENT = 3,
    QUORVELEDI_X12READER_INPUT_DATA = 4,
    QUORVELEDI_X12READER_INPUT_FILE = 5,
    QUORVELEDI_X12READER_BYTES_PARSED = 6,
    QUORVELEDI_X12READER_SCHEMA_FORMAT = 7,
    QUORVELEDI_X12READER_NODE_CHILD_COUNT = 8,
    QUORVELEDI_X12READER_ELEMENT_COUNT = 9,
    QUORVELEDI_X12READER_COMPONENT_COUNT = 10,
    QUORVELEDI_X12READER_COMPONENT_INDEX = 11,
    QUORVELEDI_X12READER_COMPONENT_NAME = 12,
    QUORVELEDI_X12READER_COMPONENT_DESCRIPTION = 13,
    QUORVELEDI_X12READER_COMPONENT_SCHEMA_NAME = 14,
    QUORVELEDI_X12READER_COMPONENT_DATA_TYPE = 15,
    QUORVELEDI_X12READER_COMPONENT_VALUE = 16,
    QUORVELEDI_X12READER_ELEMENT_DATA_TYPE = 17,
    QUORVELEDI_X12READER_ELEMENT_NAME = 18,
    QUORVELEDI_X12READER_ELEMENT_REPEAT_COUNT = 19,
    QUORVELEDI_X12READER_ELEMENT_REPEAT_INDEX = 20,
    QUORVELEDI_X12READER_ELEMENT_DESCRIPTION = 21,
    QUORVELEDI_X12READER_ELEMENT_SCHEMA_NAME = 22,
    QUORVELEDI_X12READER_ELEMENT_VALUE = 23,
    QUORVELEDI_X12READER_XPATH = 24,
    QUORVELEDI_X12READER_NODE_NAME = 25,
    QUORVELEDI_X12READER_SEGMENT_NUMBER = 26,
    QUORVELEDI_X12READER_NODE_TYPE = 27,
    QUORVELEDI_X12READER_NODE_TAG = 28,
    QUORVELEDI_X12READER_TRANSACTION_CODE = 29,
    QUORVELEDI_X12READER_DO_COMPILE_SCHEMA = 2,
    QUORVELEDI_X12READER_DO_CONFIG = 3,
    QUORVELEDI_X12READER_DO_PRINT_SCHEMAS = 4,
    QUORVELEDI_X12READER_DO_DUMP_DOM = 5,
    QUORVELEDI_X12READER_DO_CHECK_END_OF_INPUT = 6,
    QUORVELEDI_X12READER_DO_HAS_XPATH = 8,
    QUORVELEDI_X12READER_DO_LOAD_SCHEMA = 9,
    QUORVELEDI_X12READER_DO_PARSE = 11,
    QUORVELEDI_X12READER_DO_RESET = 12,
    QUORVELEDI_X12READER_DO_TRY_SET_XPATH = 14,
    QUORVELEDI_X12READER_ON_END_FUNCTIONAL_GROUP = 1,
    QUORVELEDI_X12READER_ON_END_INTERCHANGE = 2,
    QUORVELEDI_X12READER_ON_END_LOOP = 3,
    QUORVELEDI_X12READER_ON_END_TRANSACTION = 4,
    QUORVELEDI_X12READER_ON_ERROR = 5,
    QUORVELEDI_X12READER_ON_RESOLVE_SCHEMA = 6,
    QUORVELEDI_X12READER_ON_SEGMENT = 7,
    QUORVELEDI_X12READER_ON_START_FUNCTIONAL_GROUP = 8,
    QUORVELEDI_X12READER_ON_START_INTERCHANGE = 9,
    QUORVELEDI_X12READER_ON_START_LOOP = 10,
    QUORVELEDI_X12READER_ON_START_TRANSACTION = 11,
    QUORVELEDI_X12READER_ON_WARNING = 12,
};

/* --- End of the components --- */

#ifdef __cplusplus
}
#endif

#endif
