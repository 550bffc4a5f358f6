// A certificate, a key that belongs to it, and named attributes of the two.
#pragma once

#include "pki/x509/X509Certificate.h"

struct CertificateWithKey {
    static constexpr int kNoSuchAttribute = 202;

    CertificatePtr certificate;  // null for a bare key
    KeyMaterial key;
    PackedStringList attributeNames, attributeValues;  // name i belongs to value i

    // The first one of that name, letter for letter.
    [[nodiscard]] int GetAttribute(std::string_view name, ByteString& value) const {
        const int index = attributeNames.IndexOf(name);
        return index < 0 ? kNoSuchAttribute : value.Assign(attributeValues.ViewAt(index));
    }
    [[nodiscard]] int CopyAttributes(const PackedStringList& names,
                                     const PackedStringList& values) {
        RETURN_IF_ERROR(attributeNames.Assign(names));
        return attributeValues.Assign(values);
    }
    [[nodiscard]] int CopyFrom(const CertificateWithKey& source) {
        certificate = source.certificate;
        RETURN_IF_ERROR(key.CopyFrom(source.key));
        return CopyAttributes(source.attributeNames, source.attributeValues);
    }
};
