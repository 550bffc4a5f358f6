// Texts as cells of the tables in the pages.
#pragma once

#include <string>
#include <string_view>

// A bar would end the cell, and a line break the table.
inline std::string Cell(std::string_view text) {
    std::string cell;
    for (const char c : text) {
        switch (c) {
            case '|':
                cell += "\\|";
                break;
            case '\r':
                cell += "\\r";
                break;
            case '\n':
                cell += "\\n";
                break;
            case '\t':
                cell += "\\t";
                break;
            default:
                cell += c;
        }
    }
    return cell;
}

// A value that hosts read or write, letter for letter.
inline std::string ValueCell(std::string_view value) {
    return value.empty() ? "empty" : "`" + Cell(value) + "`";
}
