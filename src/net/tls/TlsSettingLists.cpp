/*
 * Splits the list settings of TLS into items, checks them when they are written or used, and turns
 * them into wire codes or yes-or-no answers. ListItems cuts every list, and its items are views,
 * so the text behind them must stay alive and unchanged while they are in use. The checks stop at
 * the first item that they don't accept. The encoders and lookups take the list as it stands and
 * skip items that they cannot translate. All work on signature pairs rests on SplitPair and two
 * name tables in which the index is the wire code.
 */
#include "net/tls/TlsSettingLists.h"

#include <algorithm>
#include <optional>
#include <span>
#include <string>

#include "net/tls/TlsCipherSuite.h"
#include "runtime/text/TextHelpers.h"

namespace {

constexpr int kInvalidValue = 202;
constexpr auto kNowhere = std::string_view::npos;

// The place of a name is its code.
constexpr std::string_view kHashNames[] = {"none",   "md5",    "sha1",  "sha224",
                                           "sha256", "sha384", "sha512"};
constexpr std::string_view kSignatureNames[] = {"anonymous", "rsa", "dsa", "ecdsa"};

struct Pair {
    std::string_view hash, signature;
};

// Exactly one dash is needed: "rsa" and "a-b-c" give nothing. A half may be empty, as in
// "sha256-", and is left to the callers to judge. Both halves are views of `item`.
std::optional<Pair> SplitPair(std::string_view item) {
    const std::size_t dash = item.find('-');
    if (dash == kNowhere || item.find('-', dash + 1) != kNowhere) {
        return std::nullopt;
    }
    return Pair{Trimmed(item.substr(0, dash)), Trimmed(item.substr(dash + 1))};
}

// Letter case is ignored, so "SHA256" gives 4. "all" stands in neither table and is tried last. An
// empty or unknown name has no code.
std::optional<std::uint8_t> CodeOf(std::string_view name, std::span<const std::string_view> names) {
    for (std::size_t code = 0; code < names.size(); code++) {
        if (EqualsNoCase(names[code], name)) {
            return static_cast<std::uint8_t>(code);
        }
    }
    return EqualsNoCase(name, "all") ? std::optional(kAnyPairCode) : std::nullopt;
}

// `part` must itself be in the table or be "all". Equal texts alone are not enough: "foo" doesn't
// name "foo".
bool Names(std::string_view part, std::string_view name, std::span<const std::string_view> names) {
    const auto code = CodeOf(part, names);
    return code == kAnyPairCode || (code.has_value() && EqualsNoCase(part, name));
}

// One good half is enough, and letter case counts here.
bool PassesAsPair(std::string_view item) {
    const auto pair = SplitPair(item);
    const auto holds = [](std::span<const std::string_view> names, std::string_view name) {
        return std::find(names.begin(), names.end(), name) != names.end();
    };
    // "sha256-foo" passes by its hash and "foo-rsa" by its signature, but "SHA256-RSA" by neither.
    // Without its first entry the signature table lacks "anonymous", which therefore needs a
    // listed hash or the exact text "all-anonymous".
    return pair.has_value() && (holds(kHashNames, pair->hash) ||
                                holds(std::span(kSignatureNames).subspan(1), pair->signature) ||
                                pair->signature == "all" || item == "all-anonymous");
}

// Takes out spaces within an item too, which trimming leaves. Callers must keep the result in a
// variable, because they split it into views.
std::string WithoutBlanks(std::string_view value) {
    std::string text(value);
    std::erase(text, ' ');
    return text;
}

// The answer is 202 only when the text could be stored; otherwise the error of storing it comes
// first.
int Refuse(const std::string& text, ByteString& errorText) {
    RETURN_IF_ERROR(errorText.Assign(text));
    return kInvalidValue;
}

}  // namespace

std::vector<std::string_view> ListItems(std::string_view list, char separator) {
    std::vector<std::string_view> items;
    while (!list.empty()) {
        // TakeUntil shortens `list` at each turn, and that is what ends the loop.
        if (const std::string_view item = Trimmed(TakeUntil(list, separator)); !item.empty()) {
            items.push_back(item);
        }
    }
    return items;
}

int ValidateGroupList(std::string_view value, std::string_view allowed) {
    const std::string list = WithoutBlanks(value);
    const std::vector<std::string_view> names = ListItems(allowed, ',');
    const auto isListed = [&](std::string_view item) {
        return std::ranges::any_of(names, [&](std::string_view name) {
            // An allowed "ecdhe_x25519" accepts that name and "x25519", where 6 is the length of
            // the prefix. Letter case counts.
            return name == item || (name.starts_with("ecdhe_") && name.substr(6) == item);
        });
    };
    // Over no items this is true, which is how a blank value passes.
    return std::ranges::all_of(ListItems(list, ','), isListed) ? 0 : -1;
}

int ValidateTls13SignatureList(std::string_view value) {
    return ValidateGroupList(value, kDefaultTls13Signatures);
}

int ValidateTls12SignatureList(std::string_view value, ByteString& errorText) {
    const std::string list = WithoutBlanks(value);
    for (const std::string_view item : ListItems(list, ',')) {
        if (!PassesAsPair(item)) {
            // The item is shown without its inner spaces, so it can differ from what was typed.
            return Refuse("Invalid TLS12SignatureAlgorithms value '" + std::string(item) + "'.",
                          errorText);
        }
    }
    return 0;
}

bool IsOwnSuiteName(std::string_view name) {
    return FindCipherSuiteByName(name) != nullptr;
}

int ValidateCipherSuiteList(std::string_view list, SuiteNameTest isKnown, ByteString& errorText) {
    // Only a list that is "*" and nothing else skips the test. As one item among others, "*" goes
    // to `isKnown` like a name.
    if (list == "*") {
        return 0;
    }
    for (const std::string_view name : ListItems(list, ';')) {
        if (!isKnown(name)) {
            return Refuse("Invalid SSLEnabledCipherSuites Value: " + std::string(name) + ".",
                          errorText);
        }
    }
    return 0;
}

std::vector<std::uint16_t> EncodeTls12SignatureAlgorithms(std::string_view list) {
    std::vector<std::uint16_t> pairs;
    for (const std::string_view item : ListItems(list, ',')) {
        // An item that cannot be split becomes two empty names. These have no code, so the item is
        // dropped below.
        const Pair pair = SplitPair(item).value_or(Pair{});
        const auto hash = CodeOf(pair.hash, kHashNames);
        const auto signature = CodeOf(pair.signature, kSignatureNames);
        if (hash.has_value() && signature.has_value()) {
            // "sha256-rsa" is 4 << 8 | 1, or 0x0401. "all" is not expanded but stays as the byte
            // 255: "all-rsa" gives 0xFF01. Order and duplicates are kept.
            pairs.push_back(static_cast<std::uint16_t>(*hash << 8 | *signature));
        }
    }
    return pairs;
}

bool IsSignaturePairAllowed(std::string_view list, std::string_view hash,
                            std::string_view signature) {
    // The two halves are gathered apart over the whole list, so "sha256-dsa,sha1-rsa" also allows
    // sha256 with rsa. An empty list allows nothing.
    bool hasHash = false, hasSignature = false;
    for (const std::string_view item : ListItems(list, ',')) {
        if (const auto pair = SplitPair(item)) {
            hasHash |= Names(pair->hash, hash, kHashNames);
            hasSignature |= Names(pair->signature, signature, kSignatureNames);
        }
    }
    return hasHash && hasSignature;
}

std::string BuildAlpnList(std::string_view list) {
    std::string names;
    for (const std::string_view name : ListItems(list, ',')) {
        // The length must fit one byte, so a longer name is left out instead of cut. "h2,http/1.1"
        // becomes 2, "h2", 8, "http/1.1", with no length for the whole.
        if (name.size() <= UINT8_MAX) {
            names.append(1, static_cast<char>(name.size())).append(name);
        }
    }
    return names;
}

bool IsServerNameHost(std::string_view host) {
    // A character that no numeric address contains settles it at once; what remains could be
    // either.
    if (host.find_first_not_of("0123456789abcdefABCDEF.:") != kNowhere) {
        return true;
    }
    const bool hasDot = host.find('.') != kNowhere, hasColon = host.find(':') != kNowhere;
    const bool hasLetter = std::any_of(host.begin(), host.end(), IsAsciiLetter);
    return hasColon ? hasDot : hasLetter;
}
