#include "pki/x509/HostName.h"

#include <algorithm>
#include <string>
#include <vector>

#include "pki/x509/DistinguishedName.h"
#include "platform/network/IpAddress.h"
#include "runtime/codec/Punycode.h"
#include "runtime/text/CharacterSets.h"
#include "runtime/text/TextHelpers.h"

namespace {

constexpr std::uint8_t kDnsName = DerTag::Context(2), kIpAddress = DerTag::Context(7);
constexpr std::uint8_t kPermittedSubtrees = DerTag::ContextConstructed(0);
constexpr std::uint8_t kExcludedSubtrees = DerTag::ContextConstructed(1);
constexpr std::size_t kNowhere = std::string_view::npos;
constexpr std::size_t kLongestLabel = 63;  // RFC 1034, 3.1

std::string_view WithoutFinalDot(std::string_view name) {
    return name.substr(0, name.size() - (name.ends_with('.') ? 1 : 0));
}

bool HasEmptyLabel(std::string_view name) {
    return name.empty() || name.starts_with('.') || name.ends_with('.') ||
           name.find("..") != kNowhere;
}

// The common names that the verifier takes for host names.
bool IsPlainHostName(std::string_view name) {
    const auto isPlain = [](char c) {
        return IsAsciiLetter(c) || IsAsciiDigit(c) || c == '.' || c == '-' || c == '_';
    };
    return std::all_of(name.begin(), name.end(), isPlain) && name.find('.') != kNowhere &&
           !HasEmptyLabel(name) && !name.starts_with('-') && !name.ends_with('-') &&
           name.find(".-") == kNowhere && name.find("-.") == kNowhere;
}

int ReadExcludedDomains(std::string_view nameConstraints, std::vector<std::string_view>& domains) {
    DerReader lists, subtrees, subtree;
    RETURN_IF_ERROR(DerReader(nameConstraints).Enter(DerTag::kSequence, lists));
    if (lists.NextIs(kPermittedSubtrees)) {
        RETURN_IF_ERROR(lists.Skip());
    }
    if (lists.AtEnd()) {
        return 0;
    }
    RETURN_IF_ERROR(lists.Enter(kExcludedSubtrees, subtrees));
    for (DerElement base; !subtrees.AtEnd();) {
        RETURN_IF_ERROR(subtrees.Enter(DerTag::kSequence, subtree));
        RETURN_IF_ERROR(subtree.Read(base));
        if (base.tag == kDnsName) {
            domains.push_back(base.content);
        }
    }
    return 0;
}

class Host {
public:
    Host(std::string_view text, bool constrained)
        : name_(WithoutFinalDot(text)), constrained_(constrained) {
        const bool inBrackets = name_.starts_with('[') && name_.ends_with(']');
        address_ = platform::ParseIpAddress(inBrackets ? name_.substr(1, name_.size() - 2) : name_);
    }

    bool IsValid() const {
        return !HasEmptyLabel(name_) && name_.find('*') == kNowhere && name_.find('\0') == kNowhere;
    }

    bool IsExcludedBy(std::string_view nameConstraints) const {
        std::vector<std::string_view> domains;
        return ReadExcludedDomains(nameConstraints, domains) != 0 ||
               std::ranges::any_of(domains, [&](std::string_view d) { return IsWithin(d); });
    }

    // `hasDnsName` tells whether the common name is out of the question.
    bool MatchSubjectAltNames(std::string_view der, bool& hasDnsName) const {
        DerReader names;
        bool matches = false, isSound = DerReader(der).Enter(DerTag::kSequence, names) == 0;
        for (DerElement name; isSound && !names.AtEnd();) {
            isSound = names.Read(name) == 0;
            hasDnsName |= (name.tag & ~DerTag::kConstructedBit) == kDnsName;
            matches |= isSound && MatchAltName(name);
        }
        hasDnsName |= !isSound;
        return matches && isSound;
    }

    bool MatchCommonName(std::string_view subjectDer) const {
        ByteString name;
        return FindCommonName(subjectDer, name) == 0 &&
               (!constrained_ || IsPlainHostName(name.View())) && MatchName(name.View());
    }

private:
    bool MatchAltName(const DerElement& name) const {
        if (name.tag == kDnsName) {
            return !(constrained_ && name.content.ends_with('.')) && MatchName(name.content);
        }
        if (name.tag != kIpAddress || address_.empty()) {
            return false;
        }
        // Older certificates of our hosts hold the address as text.
        const bool isText = name.content.size() != 4 && name.content.size() != 16;
        return isText ? EqualsNoCase(name.content, name_) : name.content == address_;
    }

    // Whether it is that domain or lies below it; one that starts with a dot is only what is below.
    bool IsWithin(std::string_view domain) const {
        domain = WithoutFinalDot(domain);
        if (!address_.empty() || domain.size() > name_.size()) {
            return false;
        }
        const std::size_t start = name_.size() - domain.size();
        return EqualsNoCase(name_.substr(start), domain) &&
               (start == 0 || domain.empty() || domain.starts_with('.') || name_[start - 1] == '.');
    }

    bool MatchName(std::string_view pattern) const {
        ByteString ascii;
        if (!IsSevenBit(pattern)) {
            // So do older certificates of our hosts. The verifier doesn't know what such a name is.
            if (constrained_ || AppendIdnHostName(ascii, pattern, 0, kLongestLabel) != 0) {
                return false;
            }
            pattern = ascii.View();
        }
        pattern = WithoutFinalDot(pattern);
        if (!address_.empty()) {
            // The verifier holds such a name against constraints of names, not of addresses.
            return !constrained_ && EqualsNoCase(pattern, name_);
        }
        if (!pattern.starts_with("*.")) {
            return EqualsNoCase(pattern, name_);
        }
        const std::string_view domain = pattern.substr(2);
        const std::size_t dot = name_.find('.');
        return domain.find('.') != kNowhere && dot != kNowhere &&
               EqualsNoCase(domain, name_.substr(dot + 1));
    }

    std::string_view name_;
    bool constrained_;
    std::string address_;  // empty for a name
};

}  // namespace

bool MatchHostName(const X509Certificate& certificate, std::string_view hostName,
                   std::span<const std::string> nameConstraints) {
    const Host host(hostName, !nameConstraints.empty());
    if (!host.IsValid() || std::ranges::any_of(nameConstraints, [&](const std::string& der) {
            return host.IsExcludedBy(der);
        })) {
        return false;
    }
    bool hasDnsName = false;
    const X509Extension* names = certificate.FindExtension(Oid::kSubjectAltName);
    if (names != nullptr && host.MatchSubjectAltNames(names->Content(), hasDnsName)) {
        return true;
    }
    return !hasDnsName && host.MatchCommonName(certificate.tbs.subjectDer);
}
