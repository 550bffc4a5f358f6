#include "mime/headers/HeaderList.h"

#include <algorithm>

#include "mime/headers/HeaderFields.h"
#include "runtime/text/TextHelpers.h"

int HeaderList::CheckIndex(int index) const {
    return index >= 0 && index < Count() ? 0 : kBadArgument;
}

int HeaderList::SetCount(int count) {
    if (count < 0) {
        return kBadArgument;
    }
    entries_.resize(count);
    return 0;
}

const char* HeaderList::GetName(int index) const {
    return CheckIndex(index) == 0 ? entries_[index].name.Data() : kEmptyText;
}

const char* HeaderList::GetValue(int index) const {
    return CheckIndex(index) == 0 ? entries_[index].value.Data() : kEmptyText;
}

int HeaderList::IndexOf(std::string_view name) const {
    const auto found = std::find_if(begin(), end(), [name](const Entry& entry) {
        return EqualsNoCase(entry.name.View(), name);
    });
    return found == end() ? -1 : static_cast<int>(found - begin());
}

int HeaderList::AddLine(std::string_view name, std::string_view value) {
    if (!name.empty()) {
        Entry entry;
        RETURN_IF_ERROR(entry.name.Assign(name));
        RETURN_IF_ERROR(entry.value.Assign(value));
        entries_.push_back(std::move(entry));
        return 0;
    }
    if (!value.empty() && !entries_.empty() && !entries_.back().value.IsEmpty()) {
        RETURN_IF_ERROR(AppendToLastValue(" "));
    }
    return AppendToLastValue(value);
}

int HeaderList::AppendToLastValue(std::string_view bytes) {
    return entries_.empty() ? 0 : entries_.back().value.Append(bytes);
}

int HeaderList::ParseBlock(std::string_view text) {
    for (HeaderField field; NextHeaderLine(text, field);) {
        std::string_view name = field.name;
        std::string_view lines = field.value;
        do {
            RETURN_IF_ERROR(AddLine(name, Trimmed(TakeUntil(lines, '\n'))));
            name = {};
        } while (!lines.empty());
    }
    return 0;
}

int HeaderList::Set(std::string_view name, std::string_view value) {
    const int index = IndexOf(name);
    return index < 0 ? AddLine(name, value) : entries_[index].value.Assign(value);
}

int HeaderList::FormatLines(ByteString& out) const {
    std::string_view separator;
    for (const Entry& entry : entries_) {
        RETURN_IF_ERROR(out.AppendAll({separator, entry.name.View(), ": ", entry.value.View()}));
        separator = "\r\n";
    }
    return 0;
}
