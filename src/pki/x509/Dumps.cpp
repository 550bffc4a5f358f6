#include "pki/x509/Dumps.h"

#include <algorithm>
#include <string>

#include "pki/x509/GeneralNames.h"
#include "pki/x509/X509Extension.h"
#include "runtime/codec/Escapes.h"

namespace {

struct Heading {
    std::string_view oid, text;
};
constexpr Heading kHeadings[] = {
    {Oid::kSubjectKeyIdentifier, "X509 Subject Key Identifier"},
    {Oid::kKeyUsage, "X509 Key Usage"},
    {Oid::kSubjectAltName, "X509 Subject Alternative Name"},
    {"2.5.29.19", "X509 Basic Constraints"},
    {"2.5.29.31", "X509 CRL Distribution Points"},
    {"2.5.29.32", "X509 Certificate Policies"},
    {"2.5.29.35", "X509 Authority Key Identifier"},
    {Oid::kExtendedKeyUsage, "X509 Extended Key Usage"},
};

std::string_view HeadingOf(std::string_view oid) {
    for (const Heading& heading : kHeadings) {
        if (heading.oid == oid) {
            return heading.text;
        }
    }
    return oid;
}

int DumpExtension(const X509Extension& extension, bool upperCase, std::string_view indent,
                  ByteString& out) {
    RETURN_IF_ERROR(out.AppendAll({indent, HeadingOf(extension.oid.View()), ":\n"}));
    if (!extension.oid.Equals(Oid::kSubjectAltName)) {
        return HexDump(extension.Content(), {.groupPrefix = indent, .upperCase = upperCase}, out);
    }
    ByteString names;
    RETURN_IF_ERROR(GeneralNamesToText(extension.Content(), names, true));
    return out.AppendAll({indent, "    ", names.View(), "\n"});
}

}  // namespace

int HexDump(std::string_view bytes, const HexDumpStyle& style, ByteString& out) {
    do {
        const std::string_view group = bytes.substr(0, std::max(style.groupSize, 1));
        bytes.remove_prefix(group.size());
        RETURN_IF_ERROR(out.Append(group.empty() ? "" : style.groupPrefix));
        for (const char byte : group) {
            RETURN_IF_ERROR(
                out.AppendAll({HexText({&byte, 1}, !style.upperCase), style.byteSuffix}));
        }
        RETURN_IF_ERROR(out.Append(style.groupSeparator));
    } while (!bytes.empty());
    return 0;
}

int DumpRequestedExtensions(bool upperCase, std::string_view indent, std::string_view extensionsDer,
                            ByteString& out) {
    if (extensionsDer.empty()) {
        return 0;
    }
    DerReader reader;
    ExtensionList extensions;
    RETURN_IF_ERROR(DerReader(extensionsDer).Enter(DerTag::kSequence, reader));
    RETURN_IF_ERROR(ReadExtensions(reader, extensions));
    RETURN_IF_ERROR(out.AppendAll({indent, "Requested Extension:\n"}));
    const std::string deeper = std::string(indent) + "    ";
    for (const X509Extension& extension : extensions) {
        RETURN_IF_ERROR(DumpExtension(extension, upperCase, deeper, out));
    }
    return 0;
}
