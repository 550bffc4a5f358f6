/* Reads a message of one segment behind its header; 0 when that came, and the four libraries are
   those of this project. */
#include <quorveledi.h>

#if QUORVELEDI_VERSION_MAJOR < 20
#error "The version is a number."
#endif

int Company_http(void);
int Company_json(void);
int Company_net(void);
int Company_xml(void);

static int OnEvent(void* segments, int event, int count, void* values[], int lengths[]) {
    (void)count, (void)values, (void)lengths;
    *(int*)segments += event == QUORVELEDI_HL7READER_ON_SEGMENT;
    return 0;
}

int main(void) {
    int segments = 0;
    void* reader = QuorvelEDI_HL7Reader_Create(OnEvent, &segments, 0, 0);
    QuorvelEDI_HL7Reader_Set(reader, QUORVELEDI_HL7READER_INPUT_DATA, 0,
                             "MSH|^~\\&|LAB||WARD||202612270900||ACK|1|P|2.5\rMSA|AA|1\r", 0);
    const int code = QuorvelEDI_HL7Reader_Do(reader, QUORVELEDI_HL7READER_DO_PARSE, 0, 0, 0, 0);
    QuorvelEDI_HL7Reader_Destroy(reader);
    const int own = Company_http() + Company_json() + Company_net() + Company_xml();
    return code == 0 && segments == 1 && own == 4 ? 0 : 1;
}
