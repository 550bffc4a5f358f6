/*
 * Makes two jobs that check their components by real work. One parses an example order with a
 * schema, counting segments by events, and then translates the same file from X12 to XML. The
 * other creates a certificate, exports it with a password and opens the exported bytes in a second
 * manager, so the two managers share nothing but those bytes.
 */
#include <gtest/gtest.h>

#include "components/ComponentHost.h"
#include "components/whole/Job.h"

Job EdiJob() {
    return {"EDI", [] {
                ComponentHost reader(EXPORTS_OF(X12Reader));
                int segments = 0;
                reader.handler = [&](int event, void**) {
                    // The comparison adds 1 for a segment and 0 for any other event, which must
                    // come to 8 for this order.
                    segments += event == QUORVELEDI_X12READER_ON_SEGMENT;
                    return 0;
                };
                EXPECT_EQ(reader.Call(QUORVELEDI_X12READER_DO_LOAD_SCHEMA,
                                      EXAMPLES "/purchase_order.sef"),
                          0);
                reader.Set(QUORVELEDI_X12READER_INPUT_FILE, EXAMPLES "/purchase_order.x12");
                EXPECT_EQ(reader.Call(QUORVELEDI_X12READER_DO_PARSE), 0) << reader.LastError();
                EXPECT_EQ(segments, 8);

                ComponentHost translator(EXPORTS_OF(X12Translator));
                constexpr int kXml = 0, kX12 = 3;
                translator.SetNumber(QUORVELEDI_X12TRANSLATOR_INPUT_FORMAT, kX12);
                translator.SetNumber(QUORVELEDI_X12TRANSLATOR_OUTPUT_FORMAT, kXml);
                translator.Set(QUORVELEDI_X12TRANSLATOR_INPUT_FILE, EXAMPLES "/purchase_order.x12");
                EXPECT_EQ(translator.Call(QUORVELEDI_X12TRANSLATOR_DO_TRANSLATE), 0);
                EXPECT_NE(
                    translator.Text(QUORVELEDI_X12TRANSLATOR_OUTPUT_DATA).find("Garden Mart Store"),
                    std::string::npos);
            }};
}

Job CertificateJob() {
    return {
        "certificates", [] {
            ComponentHost manager(EXPORTS_OF(CertMgr));
            constexpr int kPfxFile = 2;
            manager.SetNumber(QUORVELEDI_CERTMGR_CERT_STORE_TYPE, kPfxFile);
            manager.Call(QUORVELEDI_CERTMGR_DO_CONFIG, "CertPublicKeyAlgorithm=ECDSA_P256");
            EXPECT_EQ(manager.CallWith(QUORVELEDI_CERTMGR_DO_CREATE_CERTIFICATE, "CN=round", 1), 0)
                << manager.LastError();
            EXPECT_EQ(manager.CallWith(QUORVELEDI_CERTMGR_DO_EXPORT_CERTIFICATE, "", "secret"), 0)
                << manager.LastError();

            ComponentHost reader(EXPORTS_OF(CertMgr));
            constexpr int kPfx = 3;
            reader.SetNumber(QUORVELEDI_CERTMGR_CERT_STORE_TYPE, kPfx);
            // The exported bytes are themselves the store, so the type is 3 here and not the file
            // type 2 used above. The password must be the one given to the export.
            reader.SetBytes(QUORVELEDI_CERTMGR_CERT_STORE_NAME,
                            manager.Bytes(QUORVELEDI_CERTMGR_EXPORTED_CERT_DATA));
            reader.Set(QUORVELEDI_CERTMGR_CERT_STORE_PASSWORD, "secret");
            // The search pattern does not stay in the property: reading it back gives the subject
            // of the certificate that was found.
            EXPECT_EQ(reader.Set(QUORVELEDI_CERTMGR_CERT_SUBJECT, "*"), 0) << reader.LastError();
            EXPECT_EQ(reader.Text(QUORVELEDI_CERTMGR_CERT_SUBJECT), "CN=round");
        }};
}
