#include "runtime/text/HostText.h"

#include "platform/text/text.h"

int HostTextToUtf8(std::string_view text, std::uint32_t codePage, SecretString& utf8) {
    if (text.empty() || platform::ResolveCodePage(codePage) == platform::kUtf8CodePage) {
        return utf8.Replace(text);
    }
    SecretString wide;
    RETURN_IF_ERROR(wide.AssignAsWideN(text, codePage));
    return utf8.AssignFromWideN(wide.WideView().data(), std::ssize(wide.WideView()),
                                platform::kUtf8CodePage);
}
