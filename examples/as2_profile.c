/* usage: as2_profile DATA_DIR NAME                      makes a key, a certificate and a profile of
                                                         our own, and DATA_DIR/own.crt for partners
          as2_profile DATA_DIR NAME CERTIFICATE [URL]    adds a partner, who has sent us his
   The profiles of one company, which as2_send and as2_receive work with. */
#include <quorveledi.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>

static void* profiles;

static void Check(int code, const char* text) {
    if (code != 0) {
        fprintf(stderr, "error %d: %s\n", code, text);
        exit(1);
    }
}

static void Set(int property, const void* value, int length) {
    Check(QuorvelEDI_AS2ProfileMgr_Set(profiles, property, 0, value, length),
          QuorvelEDI_AS2ProfileMgr_GetLastError(profiles));
}

static void Save(const char* name) {
    void* arguments[] = {(void*)name};
    int lengths[] = {0};
    Check(QuorvelEDI_AS2ProfileMgr_Do(profiles, QUORVELEDI_AS2PROFILEMGR_DO_SAVE_PROFILE, 1,
                                      arguments, lengths, NULL),
          QuorvelEDI_AS2ProfileMgr_GetLastError(profiles));
}

static void* manager;

static void Do(int method, const char* first, const void* second) {
    void* arguments[] = {(void*)first, (void*)second, NULL};
    int lengths[] = {0, 0, 0};
    Check(QuorvelEDI_CertMgr_Do(manager, method, 2, arguments, lengths, NULL),
          QuorvelEDI_CertMgr_GetLastError(manager));
}

/* The key stays in own.pfx. It has no password: whoever could read the file could read the profile
   with the password as well. */
static void MakeKey(const char* folder, const char* name) {
    char path[4096], subject[300];
    manager = QuorvelEDI_CertMgr_Create(NULL, NULL, NULL, 0);
    QuorvelEDI_CertMgr_Set(manager, QUORVELEDI_CERTMGR_CERT_STORE_TYPE, 0, QUORVELEDI_INT(2), 0);
    snprintf(path, sizeof path, "%s/own.pfx", folder);
    QuorvelEDI_CertMgr_Set(manager, QUORVELEDI_CERTMGR_CERT_STORE_NAME, 0, path, (int)strlen(path));
    snprintf(subject, sizeof subject, "CN=%s", name);
    Do(QUORVELEDI_CERTMGR_DO_CREATE_CERTIFICATE, subject, QUORVELEDI_INT(1));

    snprintf(path, sizeof path, "%s/own.crt", folder);
    QuorvelEDI_CertMgr_Set(manager, QUORVELEDI_CERTMGR_EXPORT_FORMAT, 0, "X509", 0);
    QuorvelEDI_CertMgr_Set(manager, QUORVELEDI_CERTMGR_EXPORT_PRIVATE_KEY, 0, QUORVELEDI_INT(0), 0);
    Do(QUORVELEDI_CERTMGR_DO_EXPORT_CERTIFICATE, path, "");
    QuorvelEDI_CertMgr_Destroy(manager);
}

/* The profile holds the certificate itself, so the partner's file is not needed afterwards. */
static void SetPartner(const char* certificateFile, const char* url) {
    char certificate[65536];
    FILE* file = fopen(certificateFile, "rb");
    const int length = file == NULL ? 0 : (int)fread(certificate, 1, sizeof certificate, file);
    if (length == 0) {
        perror(certificateFile);
        exit(1);
    }
    fclose(file);
    /* 7 is the content of a certificate file. */
    Set(QUORVELEDI_AS2PROFILEMGR_SIGNING_CERT_STORE_TYPE, QUORVELEDI_INT(7), 0);
    Set(QUORVELEDI_AS2PROFILEMGR_SIGNING_CERT_STORE, certificate, length);
    Set(QUORVELEDI_AS2PROFILEMGR_ENCRYPTION_CERT_STORE_TYPE, QUORVELEDI_INT(7), 0);
    Set(QUORVELEDI_AS2PROFILEMGR_ENCRYPTION_CERT_STORE, certificate, length);
    Set(QUORVELEDI_AS2PROFILEMGR_URL, url, 0);

    static const int kOptions[] = {
        QUORVELEDI_AS2PROFILEMGR_OPTION_SIGN, QUORVELEDI_AS2PROFILEMGR_OPTION_ENCRYPT,
        QUORVELEDI_AS2PROFILEMGR_REQUEST_MDN, QUORVELEDI_AS2PROFILEMGR_REQUIRE_SIGN,
        QUORVELEDI_AS2PROFILEMGR_REQUIRE_ENCRYPT};
    for (unsigned i = 0; i < sizeof kOptions / sizeof *kOptions; ++i) {
        Set(kOptions[i], QUORVELEDI_INT(1), 0);
    }
}

int main(int count, char* arguments[]) {
    if (count < 3 || count > 5) {
        fputs(
            "usage: as2_profile DATA_DIR NAME\n"
            "       as2_profile DATA_DIR NAME CERTIFICATE [URL]\n",
            stderr);
        return 2;
    }
    profiles = QuorvelEDI_AS2ProfileMgr_Create(NULL, NULL, NULL, 0);
    Set(QUORVELEDI_AS2PROFILEMGR_DATA_DIR, arguments[1], 0);
    Set(QUORVELEDI_AS2PROFILEMGR_ORGANIZATION, arguments[2], 0);
    if (count == 3) {
        MakeKey(arguments[1], arguments[2]);
        Set(QUORVELEDI_AS2PROFILEMGR_SIGNING_CERT_STORE_TYPE, QUORVELEDI_INT(2), 0); /* PFX */
        Set(QUORVELEDI_AS2PROFILEMGR_SIGNING_CERT_STORE, "own.pfx", (int)strlen("own.pfx"));
        Save("self");
        printf("%s has a key, and a certificate for partners in %s/own.crt\n", arguments[2],
               arguments[1]);
    } else {
        SetPartner(arguments[3], count > 4 ? arguments[4] : "");
        Save(arguments[2]);
        printf("%s: messages to and from %s are signed and encrypted\n", arguments[1],
               arguments[2]);
    }
    QuorvelEDI_AS2ProfileMgr_Destroy(profiles);
    return 0;
}
