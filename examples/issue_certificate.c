/* Makes a CA, issues a server certificate with it, and exports certificate and key.
 * usage: issue_certificate [SERVER.pfx PASSWORD]. Without arguments it writes no file. */
#include <quorveledi.h>
#include <stdio.h>
#include <stdlib.h>

static void* manager;

/* Runs a method with up to two arguments, and gives up when it fails. */
static void call(int method, const void* first, const void* second) {
    void* arguments[] = {(void*)first, (void*)second, NULL};
    int lengths[] = {0, 0, 0};
    if (QuorvelEDI_CertMgr_Do(manager, method, 2, arguments, lengths, NULL) != 0) {
        fprintf(stderr, "%s\n", QuorvelEDI_CertMgr_GetLastError(manager));
        exit(1);
    }
}

static void config(const char* setting) {
    call(QUORVELEDI_CERTMGR_DO_CONFIG, setting, NULL);
}

static void show(const char* label, int property) {
    printf("%s%s\n", label, (const char*)QuorvelEDI_CertMgr_Get(manager, property, 0, NULL, NULL));
}

int main(int argc, char** argv) {
    int length = 0;
    manager = QuorvelEDI_CertMgr_Create(NULL, NULL, NULL, 0);

    /* Type 2 is a PFX file. While the store keeps its name "MY", new certificates stay in memory;
     * a real CA would set CertStoreName and CertStorePassword here. */
    QuorvelEDI_CertMgr_Set(manager, QUORVELEDI_CERTMGR_CERT_STORE_TYPE, 0, QUORVELEDI_INT(2), 0);
    config("CertPublicKeyAlgorithm=ECDSA_P256");

    /* Who may sign certificates is a CA. */
    QuorvelEDI_CertMgr_Set(manager, QUORVELEDI_CERTMGR_CERT_KEY_USAGE, 0,
                           "Certificate Signing, CRL Signing", 0);
    config("CertValidityTime=3650");
    call(QUORVELEDI_CERTMGR_DO_CREATE_CERTIFICATE, "CN=Example CA, O=Example", QUORVELEDI_INT(1));
    show("", QUORVELEDI_CERTMGR_CERT_ENCODED);

    /* The CA is selected now, and signs. Then the new certificate is the selection. */
    QuorvelEDI_CertMgr_Set(manager, QUORVELEDI_CERTMGR_CERT_KEY_USAGE, 0,
                           "Digital Signature, Key Agreement", 0);
    config("CertValidityTime=90");
    config("SubjectAltNames=dns:as2.example.com");
    config("CertExtendedKeyUsage=1.3.6.1.5.5.7.3.1");
    call(QUORVELEDI_CERTMGR_DO_ISSUE_CERTIFICATE, "CN=as2.example.com", QUORVELEDI_INT(2));
    show("Subject: ", QUORVELEDI_CERTMGR_CERT_SUBJECT);
    show("Issuer:  ", QUORVELEDI_CERTMGR_CERT_ISSUER);
    show("Ends:    ", QUORVELEDI_CERTMGR_CERT_NOT_AFTER);

    call(QUORVELEDI_CERTMGR_DO_EXPORT_CERTIFICATE, argc > 2 ? argv[1] : "",
         argc > 2 ? argv[2] : "");
    QuorvelEDI_CertMgr_Get(manager, QUORVELEDI_CERTMGR_EXPORTED_CERT_DATA, 0, &length, NULL);
    printf("Exported a PFX of %d bytes\n", length);

    QuorvelEDI_CertMgr_Destroy(manager);
    return 0;
}
