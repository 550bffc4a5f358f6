// The jobs of CertMgr.
#include "components/whole/UsedInstance.h"

// The basics put the store back to type 0 and MY after jobs that choose type 6. An empty place
// between separators is an empty argument: "us.pem, , *" gives "us.pem", "" and "*". There is no
// other side, so each job is tried with the successful ending alone.
UsedComponent UsedCertMgr() {
    const std::string keys = TEST_DATA "/as2/keys/";
    return {.name = "CertMgr",
            .basics = {"ExportFormat=PFX", "CertStoreType=0", "CertStoreName=MY"},
            .jobs = {{"export a key",
                      {"CertStoreType=6", "CertStoreName=" + keys + "us.pem", "CertSubject=*",
                       "ExportFormat=PEM", "ExportCertificate({folder}/us.pem, )"}},
                     {"read a certificate", {"ReadCertificate(" + keys + "partner.crt)"}},
                     {"import a key",
                      {"ImportCertificate(" + keys + "us.pem, , *)", "ListStoreCertificates()"}},
                     {"open no store",
                      {"CertStoreType=6", "CertStoreName={folder}/none", "CertSubject=*"},
                      true}},
            .survivors = {"ExportFormat"},
            .lastAnswers = {"ExportedCertData", "setting ExportedCert", "setting SavedCert"}};
}
