// The certificates of a receiver: its own, and those of the present partner.
#pragma once

#include <algorithm>
#include <iterator>
#include <memory>

#include "as2/CertificateSlot.h"
#include "as2/receiver/Refusal.h"

struct ReceiverCertificates {
    static constexpr char kNeedsKey[] = "Certificate must have a private key.";
    // The numbers of "CertificateType". The first also signs, when the second has no certificate.
    enum Own { kDecrypting, kSigning, kSecondarySigning };

    // Any other number means the first.
    CertificateSlot& OwnAt(int type) { return own[type > 0 && type < std::ssize(own) ? type : 0]; }
    CertificateSlot& SignerAt(int type) { return PartnersAt(type == 1 ? 1 : 0); }
    CertificateSlot& PartnersAt(int index);
    // What verifies the present message.
    CertificateSlot& VerifierAt(int index) {
        return chosen[index] ? *chosen[index] : ofPartner[index];
    }
    // Whether one of them is for signatures, and so asks for them.
    bool NameTheSigner();
    // Behind its message a choice only shows, until the next request.
    void EndChoice();
    void ForgetChoice();
    // Those of the last partner's profile.
    void DropProfile();
    // Of the longer one.
    int DecryptionKeyBits() const {
        return std::max(own[kDecrypting].Selection().GetKeyBits(),
                        secondDecrypting.Selection().GetKeyBits());
    }
    // Whenever the host may have chosen others: see CertificateSlot::LoadNamed.
    Verdict LoadOwn() { return Load({&own[0], &own[1], &own[2], &secondDecrypting}); }
    Verdict LoadSigners() { return Load({&VerifierAt(0), &VerifierAt(1)}); }

    CertificateSlot own[3]{CertificateSlot(kNeedsKey), CertificateSlot(kNeedsKey),
                           CertificateSlot(kNeedsKey)};
    CertificateSlot secondDecrypting;
    // Two that verify his signatures, and one that is only kept.
    static constexpr int kKept = 2;
    CertificateSlot ofPartner[kKept + 1];
    // What a handler chooses when it is asked for the signer holds for that message alone.
    bool asksForSigner = false;
    std::unique_ptr<CertificateSlot> chosen[kKept + 1];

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
