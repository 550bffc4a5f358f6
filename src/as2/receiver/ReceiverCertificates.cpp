/*
 * Keeps the signer that a handler picks for one message apart from the partner's lasting
 * certificates. While asksForSigner is set, the first access to a slot copies it into "chosen",
 * and changes go to that copy, which then verifies the message. EndChoice discards the copies but
 * lets a differing certificate show in the lasting slot, until ForgetChoice clears that too.
 */
#include "as2/receiver/ReceiverCertificates.h"

CertificateSlot& ReceiverCertificates::PartnersAt(int index) {
    if (asksForSigner && !chosen[index]) {
        auto copy = std::make_unique<CertificateSlot>();
        (void)copy->CopyFrom(ofPartner[index]);  // else the handler starts from none
        chosen[index] = std::move(copy);
    }
    return asksForSigner ? *chosen[index] : ofPartner[index];
}

bool ReceiverCertificates::NameTheSigner() {
    const auto isForSignatures = [](const CertificateSlot& slot) {
        return slot.HasCertificate() && !slot.HasStandIn();
    };
    return isForSignatures(VerifierAt(0)) || isForSignatures(VerifierAt(1));
}

void ReceiverCertificates::EndChoice() {
    const auto read = [](const CertificateSlot& slot) {
        ByteString der;
        (void)(slot.HasCertificate() ? slot.Selection().GetEncodedDer(der) : 0);
        return der;
    };
    for (int index = 0; index < std::ssize(chosen); ++index) {
        const auto choice = std::exchange(chosen[index], nullptr);
        const ByteString der = choice ? read(*choice) : ByteString();
        if (!der.IsEmpty() && !der.Equals(read(ofPartner[index]))) {
            (void)ofPartner[index].ShowSigner(der.View());  // nothing depends on it
        }
    }
}

void ReceiverCertificates::ForgetChoice() {
    for (int index = 0; index < std::ssize(chosen); ++index) {
        chosen[index].reset();
        ofPartner[index].ForgetSigner();
    }
}

void ReceiverCertificates::DropProfile() {
    for (int index = 0; index < std::ssize(chosen); ++index) {
        // Both calls are needed: if a choice remains after asksForSigner is off, the first reaches
        // the lasting slot and the second the copy.
        PartnersAt(index).DropProfile();  // a handler leaves the next message its own
        VerifierAt(index).DropProfile();
    }
}
