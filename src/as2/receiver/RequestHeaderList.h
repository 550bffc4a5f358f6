// The headers of a request, as a block gave them or as the host wrote them one by one.
#pragma once

#include <string>
#include <string_view>
#include <vector>

struct RequestHeader {
    std::string name;
    std::string value;
};

class RequestHeaderList {
public:
    int Count() const { return static_cast<int>(headers_.size()); }
    void SetCount(int count);
    const RequestHeader& At(int index) const { return headers_[static_cast<std::size_t>(index)]; }
    RequestHeader& Change(int index);

    // Replaces the list. Folded lines are joined, and lines without a colon are passed over.
    void ParseHeaderBlock(std::string_view block);
    // One line for each header, without an empty one behind them. Valid until the list changes.
    const std::string& Text();
    // The value of the first one of that name, in any case; empty when there is none.
    std::string_view Get(std::string_view name) const;

private:
    void AddLine(std::string_view line);

    std::vector<RequestHeader> headers_;
    std::string text_;
};

// What follows "name =" up to the next ";" or CR, in lower case; empty without that.
std::string ExtractOptionValue(std::string_view options, std::string_view lowerCaseName);
