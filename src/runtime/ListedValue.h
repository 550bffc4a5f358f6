// The values that a property takes, where that is a list: its reference page shows them, from the
// table that reads them.
#pragma once

#include <string>
#include <vector>

struct ListedValue {
    std::string value;
    std::string meaning;
};
using ValueList = std::vector<ListedValue>;
