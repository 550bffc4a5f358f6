#include "auth/TaggedFields.h"

int TaggedFields::Read(DerReader& reader) {
    fields_ = {};
    DerReader sequence;
    if (IsApplicationElement(reader.Rest())) {
        DerElement outer;
        RETURN_IF_ERROR(reader.Read(outer));
        RETURN_IF_ERROR(DerReader(outer.content).Enter(DerTag::kSequence, sequence));
    } else {
        RETURN_IF_ERROR(reader.Enter(DerTag::kSequence, sequence));
    }
    while (!sequence.AtEnd()) {
        DerElement field;
        RETURN_IF_ERROR(sequence.Read(field));
        const int number = field.tag - DerTag::ContextConstructed(0);
        if (number >= 0 && number < std::ssize(fields_) && !Has(number)) {
            fields_[number] = field.content;
        }
    }
    return 0;
}

int TaggedFields::Parse(std::string_view der) {
    DerReader reader(der);
    return Read(reader);
}

int TaggedFields::GetInteger(int number, std::int32_t& value) const {
    return DerReader(Element(number)).ReadInteger(value);
}

int TaggedFields::GetContent(int number, std::uint8_t tag, std::string_view& content) const {
    return DerReader(Element(number)).ReadContent(tag, content);
}
