// Texts that a host gives in its code page, where something else reads UTF-8: key files,
// certificates, the system's libraries.
#pragma once

#include <cstdint>
#include <string_view>

#include "runtime/SecretString.h"

// Replaces `utf8`; the text may lie in it. No copy of a password is left behind on the way. 434 for
// what is no text of the page.
[[nodiscard]] int HostTextToUtf8(std::string_view text, std::uint32_t codePage, SecretString& utf8);
