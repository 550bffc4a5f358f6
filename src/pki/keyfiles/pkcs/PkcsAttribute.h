// An attribute of a PKCS#8 key or a PKCS#12 bag.
#pragma once

#include "pki/asn1/DerReader.h"

struct PkcsAttribute {
    ByteString oid;
    std::string_view value;  // the content of the first of its values, in the reader's bytes

    [[nodiscard]] int Read(DerReader& attributes) {
        DerReader fields;
        DerElement first;
        RETURN_IF_ERROR(attributes.Enter(DerTag::kSequence, fields));
        RETURN_IF_ERROR(fields.ReadOid(oid));
        RETURN_IF_ERROR(fields.Enter(DerTag::kSet, fields));
        RETURN_IF_ERROR(fields.AtEnd() ? 0 : fields.Read(first));
        value = first.content;
        return 0;
    }
};
