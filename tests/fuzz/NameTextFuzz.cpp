// Any text as a distinguished name and as alternative names: what is written can be read.
#include <cstdlib>

#include "pki/x509/DistinguishedName.h"
#include "pki/x509/GeneralNames.h"
#include "pki/x509/X509Extension.h"
#include "pki/x509/X509Time.h"

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    const std::string_view text(reinterpret_cast<const char*>(data), size);
    ByteString out, der;
    // A text that the encoder refuses is no failure. Once it is accepted, the DER must turn back
    // into text.
    if (DerWriter name;
        EncodeNameFromText(text, name) == 0 && DistinguishedNameToText(name.View(), out) != 0) {
        std::abort();
    }
    // Here the way back has two steps: the DER has to parse as an extension, and then its content
    // as a list of names.
    if (X509Extension names;
        EncodeSubjectAltNames(text, der) == 0 &&
        (names.Parse(der.View()) != 0 || GeneralNamesToText(names.Content(), out, true) != 0)) {
        std::abort();
    }
    (void)NormalizeDistinguishedName(text, out);
    (void)EncodeExtendedKeyUsageValue(text, out);
    (void)ParseTimeText(kCompactTimeFormat, text, out, true);
    return 0;
}
