// The way over the elements of a segment that the XML and the JSON form share: which of them are
// written, under which names, and what is a composite. A sink writes what it finds.
#pragma once

#include <algorithm>
#include <limits>
#include <string>
#include <string_view>

#include "edi/engine/segments/EdiSegment.h"
#include "edi/schema/SchemaModel.h"
#include "edi/translate/EdiFormStandard.h"
#include "edi/translate/FormText.h"
#include "edi/translate/XmlNames.h"

// An element, a component or a sub-component as documents show it.
struct FormPart {
    std::string_view name;
    const SchemaElement* definition = nullptr;
    // Follows another element of the same name, and is no repetition of it.
    bool isSeparate = false;
    bool isElement = false;
    bool isBinary = false;  // may hold any bytes

    std::string_view Description() const {
        return definition == nullptr ? std::string_view()
                                     : std::string_view(definition->description);
    }
    // Whether an empty value is shown as none.
    bool IsNullable() const {
        return isElement && definition != nullptr && definition->IsOptional() &&
               definition->minLength >= 1;
    }
};

// Names that differ in their last digits: BEG01, BEG02; C040.1, C040.2.
class PositionNames {
public:
    void Start(std::string_view prefix, std::string_view mark = {}) {
        text_.Clear();
        text_.Add(prefix, mark, "00");
        prefixLength_ = prefix.size() + mark.size();
    }
    // Valid until the next call.
    std::string_view At(int position, bool twoDigits) {
        if (position >= 100) {
            longText_.assign(text_.View().substr(0, prefixLength_)) += std::to_string(position);
            return longText_;
        }
        char* digit = text_.Data() + prefixLength_;
        if (twoDigits || position >= 10) {
            *digit++ = static_cast<char>('0' + position / 10);
        }
        *digit++ = static_cast<char>('0' + position % 10);
        return {text_.Data(), digit};
    }

private:
    FormText text_;
    std::string longText_;
    std::size_t prefixLength_ = 0;
};

// The names that a walk puts together. Whoever writes many segments keeps them, for their memory.
struct WalkNames {
    FormText previous;  // of the element before
    // For an element, a component and a sub-component: a changed name, and one by position.
    ByteString changed[3];
    PositionNames positions[3];
};

// Sink has OnValue(part, value), OnCompositeStart(part) and OnCompositeEnd(part), which return 0 or
// an error code.
template <class Sink>
class SegmentWalk {
public:
    SegmentWalk(const EdiFormSettings& settings, WalkNames& names, Sink& sink)
        : settings_(settings), names_(names), sink_(sink) {}

    // Elements that have no name are named by the tag and their positions. `binary` is the position
    // of the one that holds any bytes, from 1; 0 for none.
    int WriteElements(const EdiSegment& segment, std::string_view tag, int binary) {
        const int count =
            settings_.includeEmptyElements ? segment.ElementCount() : segment.TrimmedElementCount();
        const SchemaSegment* definition = segment.Definition();
        names_.previous.Clear();
        RETURN_IF_ERROR(UseXmlName(tag, kElementNamePrefix, names_.changed[0]));
        names_.positions[0].Start(tag);
        for (int i = 0; i < count; ++i) {
            const EdiElement element = segment.GetElement(i);
            FormPart part;
            part.definition = definition == nullptr ? nullptr : definition->GetElement(i);
            part.isElement = true;
            part.isBinary = i + 1 == binary;
            part.name = element.GivenName();
            if (part.name.empty()) {
                part.name = names_.positions[0].At(i + 1, true);
            } else {
                RETURN_IF_ERROR(Rename(part.definition, names_.changed[0], part.name));
            }
            // Most neighbours differ in their last digit.
            const std::string_view previous = names_.previous.View();
            part.isSeparate =
                !previous.empty() && part.name.back() == previous.back() && part.name == previous;
            if (!part.isSeparate) {
                names_.previous.Clear();
                names_.previous.Add(part.name);
            }
            const bool isComposite = part.definition != nullptr && part.definition->IsComposite();
            std::string_view value;
            RETURN_IF_ERROR(!isComposite && segment.GetPlainValue(i, value)
                                ? sink_.OnValue(part, value)
                                : WriteRepetitions(element, part));
        }
        return 0;
    }

private:
    static constexpr int kAll = std::numeric_limits<int>::max();

    int WriteRepetitions(const EdiElement& element, FormPart part) {
        // One composite makes all of them composites, for they must stay one element.
        bool isComposite = false;
        for (EdiElement each = element.FirstRepetition(); each; each = each.NextRepetition()) {
            if (each.IsComposite() || each.FirstComponent()) {
                isComposite = true;
                break;
            }
        }
        const int last =
            settings_.includeEmptyElements ? kAll : std::max(element.TrimmedRepetitionCount(), 1);
        EdiElement each = element.FirstRepetition();
        for (int i = 1; each && i <= last; ++i, each = each.NextRepetition()) {
            RETURN_IF_ERROR(isComposite ? WriteComposite(each, part)
                                        : sink_.OnValue(part, each.Value()));
            part.isSeparate = false;
        }
        return 0;
    }

    int WriteComposite(const EdiElement& element, const FormPart& part) {
        RETURN_IF_ERROR(sink_.OnCompositeStart(part));
        names_.positions[1].Start(part.name, ".");
        EdiComponentValue component = element.FirstComponent();
        if (!component && !element.Value().empty()) {
            // A plain repetition beside others with components.
            FormPart only;
            only.name = names_.positions[1].At(1, false);
            RETURN_IF_ERROR(sink_.OnValue(only, element.Value()));
        }
        const int last = settings_.includeEmptyElements ? kAll : element.TrimmedComponentCount();
        for (int i = 1; component && i <= last; ++i, component = component.Next()) {
            FormPart child;
            RETURN_IF_ERROR(NameComponent(component, i, 1, child));
            RETURN_IF_ERROR(component.FirstSubComponent()
                                ? WriteSubComponents(component, child)
                                : sink_.OnValue(child, component.Value()));
        }
        return sink_.OnCompositeEnd(part);
    }

    int WriteSubComponents(const EdiComponentValue& component, const FormPart& part) {
        RETURN_IF_ERROR(sink_.OnCompositeStart(part));
        names_.positions[2].Start(part.name, ".");
        EdiComponentValue child = component.FirstSubComponent();
        const int last =
            settings_.includeEmptyElements ? kAll : component.TrimmedSubComponentCount();
        for (int i = 1; child && i <= last; ++i, child = child.Next()) {
            FormPart value;
            RETURN_IF_ERROR(NameComponent(child, i, 2, value));
            RETURN_IF_ERROR(sink_.OnValue(value, child.Value()));
        }
        return sink_.OnCompositeEnd(part);
    }

    // As documents want it. The buffer is used when the name has to be changed.
    int Rename(const SchemaElement* definition, ByteString& buffer, std::string_view& name) {
        if (settings_.useSchemaId && definition != nullptr && !definition->alias.empty()) {
            name = definition->alias;
        }
        return UseXmlName(name, kElementNamePrefix, buffer);
    }

    int NameComponent(const EdiComponentValue& component, int position, int level, FormPart& part) {
        part.definition = component.Definition();
        part.name = part.definition == nullptr ? std::string_view() : component.GetName();
        if (part.name.empty()) {
            part.name = names_.positions[level].At(position, false);
            return 0;
        }
        return Rename(part.definition, names_.changed[level], part.name);
    }

    const EdiFormSettings& settings_;
    WalkNames& names_;
    Sink& sink_;
};
