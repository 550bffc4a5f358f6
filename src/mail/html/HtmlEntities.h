// The named characters of HTML 4, such as "&uuml;" and "&euro;".
#pragma once

#include <string_view>

// 0 for an unknown name, which stands without "&" and ";".
char32_t FindHtmlCharacter(std::string_view name);
