#include "as2/exchange/CEMDetail.h"

#include <algorithm>
#include <vector>

#include "crypto/publickey/bignum/BigInt.h"
#include "pki/keyfiles/pkcs/Pkcs7Collection.h"
#include "pki/x509/DistinguishedName.h"
#include "runtime/text/GuidText.h"

namespace {

// Decimal digits take quadratic time, and true serial numbers have 20 bytes at most.
constexpr std::size_t kLongestSerialHex = 512;

bool OpenStore(const CEMDetail& entry, CertStore& store) {
    return store.Load(entry.store.View(), entry.storePassword.View(), entry.subject.View(),
                      entry.storeType) == 0 &&
           store.GetSelected() != nullptr;
}

// The selected certificate first, then those of its issuers that can be found.
int BuildCertsOnlyData(CertStore& store, ByteString& data) {
    std::vector<CertificatePtr> certificates{store.GetSelected()};
    if (CertificateChain chain; store.BuildChain(chain) == 0) {
        for (std::size_t index = 1; index < chain.certificates.size(); ++index) {
            RETURN_IF_ERROR(X509Certificate::ParseBytes(chain.certificates[index],
                                                        certificates.emplace_back()));
        }
    }
    return WritePkcs7Certificates(certificates, data);
}

int TakeIssuer(const CertStore& store, bool normalizes, ByteString& issuer) {
    return normalizes ? NormalizeDistinguishedName(store.GetIssuer(), issuer)
                      : issuer.AssignStr(store.GetIssuer());
}

bool CompareSerialNumbers(std::string_view a, std::string_view b) {
    const auto significant = [](std::string_view digits) {
        return digits.substr(std::min(digits.find_first_not_of('0'), digits.size()));
    };
    return EqualsNoCase(significant(a), significant(b));
}

bool SameDistinguishedName(std::string_view a, std::string_view b) {
    ByteString first, second;
    return NormalizeDistinguishedName(a, first) == 0 &&
           NormalizeDistinguishedName(b, second) == 0 && !first.IsEmpty() && first.Equals(second);
}

}  // namespace

int SerialHexToDecimal(std::string_view hex, ByteString& out) {
    out.Clear();
    return hex.size() > kLongestSerialHex ? kBadArgument
                                          : BigInt::FromText(hex, 16).ToText(10, out);
}

bool CEMDetail::Prepare(CertStore& selection, bool normalizesIssuer) {
    return OpenStore(*this, selection) && BuildCertsOnlyData(selection, certificateData) == 0 &&
           TakeIssuer(selection, normalizesIssuer, issuer) == 0 &&
           SerialHexToDecimal(selection.GetSerialNumber(), serialNumber) == 0 &&
           (!contentId.IsEmpty() || NewGuidText(contentId) == 0);
}

bool CEMDetail::PrepareResponse(CertStore& selection, bool normalizesIssuer) {
    return ((!issuer.IsEmpty() && !serialNumber.IsEmpty()) || OpenStore(*this, selection)) &&
           (!issuer.IsEmpty() || TakeIssuer(selection, normalizesIssuer, issuer) == 0) &&
           (!serialNumber.IsEmpty() ||
            SerialHexToDecimal(selection.GetSerialNumber(), serialNumber) == 0) &&
           (!contentId.IsEmpty() || NewGuidText(contentId) == 0);
}

CertificatePtr CEMDetail::LoadCemCertificate(std::string_view bytes) {
    storeType = StoreType::P7bBlob;
    storePassword.Wipe();
    Pkcs7Collection collection;
    if (certificateData.Assign(bytes) != 0 || store.Replace(bytes) != 0 ||
        subject.Assign("*") != 0 || collection.Read(bytes) != 0) {
        return nullptr;
    }
    for (const CertificatePtr& certificate : collection.Certificates()) {
        CertStore shown;
        ByteString serial;
        if (shown.LoadCertificate(certificate) == 0 &&
            SerialHexToDecimal(shown.GetSerialNumber(), serial) == 0 &&
            CompareSerialNumbers(serial.View(), serialNumber.View()) &&
            SameDistinguishedName(shown.GetIssuer(), issuer.View())) {
            return subject.AssignStr(shown.GetSubject()) == 0 ? certificate : nullptr;
        }
    }
    return nullptr;
}

int CEMDetail::NameFile(std::string_view path) {
    RETURN_IF_ERROR(store.Replace(path));
    storeType = StoreType::PemFile;
    return subject.Assign("*");
}
