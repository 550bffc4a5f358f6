// What the sources of CertManager share about writing files.
#pragma once

#include <string_view>

// Creates or empties the file; one with a private key is for its owner alone. The codes of File.
[[nodiscard]] int WriteBytesToFile(std::string_view path, std::string_view bytes,
                                   bool holdsPrivateKey);
