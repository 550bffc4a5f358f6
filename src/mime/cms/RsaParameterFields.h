// The first two fields of the parameters of PSS and of OAEP (RFC 4055, sections 3.1 and 4.1).
#pragma once

#include "pki/asn1/AlgorithmIdentifier.h"

inline void WriteHashField(std::string_view hashOid, bool withNull, DerWriter& writer) {
    writer.DerOpenConstructed(DerTag::ContextConstructed(0));
    AlgorithmIdentifier{ByteString(hashOid), {}}.Encode(writer, withNull);
    writer.DerCloseConstructed();
}

inline void WriteMaskField(std::string_view hashOid, DerWriter& writer) {
    writer.DerOpenConstructed(DerTag::ContextConstructed(1));
    writer.DerOpenConstructed();
    writer.DerAppendOid(Oid::kMgf1);
    AlgorithmIdentifier{ByteString(hashOid), {}}.Encode(writer, false);
    writer.DerCloseConstructed();
    writer.DerCloseConstructed();
}
