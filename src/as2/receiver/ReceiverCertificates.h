// The certificates of a receiver: its own, and those of the present partner.
#pragma once

#include <algorithm>
#include <iterator>

#include "as2/CertificateSlot.h"
#include "as2/receiver/Refusal.h"

struct ReceiverCertificates {
    static constexpr char kNeedsKey[] = "Certificate must have a private key.";
    // The numbers of "CertificateType". The first also signs, when the second has no certificate.
    enum Own { kDecrypting, kSigning, kSecondarySigning };

    // Any other number means the first.
    CertificateSlot& OwnAt(int type) { return own[type > 0 && type < std::ssize(own) ? type : 0]; }
    CertificateSlot& SignerAt(int type) { return signers[type == 1 ? 1 : 0]; }
    bool NameTheSigner() const {
        return signers[0].HasCertificate() || signers[1].HasCertificate();
    }
    // Of the longer one.
    int DecryptionKeyBits() const {
        return std::max(own[kDecrypting].Selection().GetKeyBits(),
                        secondDecrypting.Selection().GetKeyBits());
    }
    // Whenever the host may have chosen others: see CertificateSlot::LoadNamed.
    Verdict LoadOwn() { return Load({&own[0], &own[1], &own[2], &secondDecrypting}); }
    Verdict LoadSigners() { return Load({&signers[0], &signers[1]}); }

    CertificateSlot own[3]{CertificateSlot(kNeedsKey), CertificateSlot(kNeedsKey),
                           CertificateSlot(kNeedsKey)};
    CertificateSlot secondDecrypting;
    CertificateSlot signers[2];
    CertificateSlot partner;  // only kept

private:
    static Verdict Load(std::initializer_list<CertificateSlot*> slots) {
        for (CertificateSlot* slot : slots) {
            if (Verdict verdict = FailureOf(*slot, slot->LoadNamed())) {
                return verdict;
            }
        }
        return {};
    }
};
