// The folders of file servers.
#pragma once

#include <string>
#include <string_view>

// Where one is after a step from a folder: "a" and "b/c" give "a/b/c", and ".." leads back. A step
// that begins with "/" counts alone.
std::string JoinFolder(std::string_view folder, std::string_view step);
