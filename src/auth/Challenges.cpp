#include "auth/Challenges.h"

#include <algorithm>

#include "runtime/text/TextHelpers.h"

namespace {

constexpr std::string_view kBetween = " \t,";

// What stands before the next comma outside quotes.
std::string_view FirstElement(std::string_view list) {
    bool quoted = false;
    std::size_t at = 0;
    for (; at < list.size() && (quoted || list[at] != ','); ++at) {
        quoted ^= list[at] == '"';
        at += quoted && list[at] == '\\' ? 1 : 0;
    }
    return list.substr(0, at);
}

std::string_view Behind(std::string_view list, std::string_view element) {
    list.remove_prefix(element.size());
    return list.substr(std::min(list.find_first_not_of(kBetween), list.size()));
}

std::string_view LeadingWord(std::string_view element) {
    return element.substr(0, element.find_first_of(" \t="));
}

bool IsParameter(std::string_view element) {
    return Trimmed(element.substr(LeadingWord(element).size())).starts_with('=');
}

// A lone word is a scheme, unless parameters follow: some servers send qop=auth,auth-int unquoted.
bool BeginsChallenge(std::string_view list) {
    const std::string_view element = FirstElement(list);
    const bool isLoneWord = LeadingWord(element).size() == Trimmed(element).size();
    return !IsParameter(element) &&
           !(isLoneWord && IsParameter(FirstElement(Behind(list, element))));
}

}  // namespace

AuthChallenge TakeChallenge(std::string_view& value) {
    const std::string_view start = Behind(value, {});
    std::string_view rest = start;
    std::size_t length = 0;
    do {
        const std::string_view element = FirstElement(rest);
        length = start.size() - rest.size() + element.size();
        rest = Behind(rest, element);
    } while (!rest.empty() && !BeginsChallenge(rest));
    value = rest;
    const std::string_view scheme = LeadingWord(start.substr(0, length));
    return {scheme, Trimmed(start.substr(scheme.size(), length - scheme.size()))};
}
