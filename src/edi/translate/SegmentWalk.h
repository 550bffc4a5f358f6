// The way over the elements of a segment that the XML and the JSON form share: which of them are
// written, under which names, and what is a composite. A sink writes what it finds.
#pragma once

#include <string>
#include <string_view>

#include "edi/engine/EdiSegment.h"
#include "edi/schema/SchemaModel.h"
#include "edi/translate/EdiFormStandard.h"
#include "edi/translate/XmlNames.h"

// An element, a component or a sub-component as documents show it.
struct FormPart {
    std::string_view name;
    const SchemaElement* definition = nullptr;
    // Follows another element of the same name, and is no repetition of it.
    bool isSeparate = false;
    bool isElement = false;
};

// Sink has OnValue(part, value), OnCompositeStart(part) and OnCompositeEnd(part), which return 0 or
// an error code.
template <class Sink>
class SegmentWalk {
public:
    SegmentWalk(const EdiFormSettings& settings, Sink& sink) : settings_(settings), sink_(sink) {}

    // Elements that have no name are named by the tag and their positions.
    int WriteElements(const EdiSegment& segment, std::string_view tag) {
        const int count =
            settings_.includeEmptyElements ? segment.ElementCount() : segment.TrimmedElementCount();
        const SchemaSegment* definition = segment.Definition();
        previousName_.clear();
        for (int i = 0; i < count; ++i) {
            const EdiElement element = segment.GetElement(i);
            FormPart part;
            part.definition = definition == nullptr ? nullptr : definition->GetElement(i);
            part.isElement = true;
            part.name = element.GivenName();
            RETURN_IF_ERROR(part.name.empty() ? NameByPosition(tag, i + 1, part.name)
                                              : Rename(part.definition, names_[0], part.name));
            part.isSeparate = part.name == previousName_;
            if (!part.isSeparate) {
                previousName_.assign(part.name);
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
    int WriteRepetitions(const EdiElement& element, FormPart part) {
        // One composite makes all of them composites, for they must stay one element.
        bool isComposite = false;
        int count = 0;
        for (EdiElement each = element.FirstRepetition(); each; each = each.NextRepetition()) {
            isComposite = isComposite || each.IsComposite() || each.FirstComponent();
            ++count;
        }
        if (!settings_.includeEmptyElements) {
            count = std::max(element.TrimmedRepetitionCount(), 1);
        }
        EdiElement each = element.FirstRepetition();
        for (; count > 0; --count, each = each.NextRepetition()) {
            RETURN_IF_ERROR(isComposite ? WriteComposite(each, part)
                                        : sink_.OnValue(part, each.Value()));
            part.isSeparate = false;
        }
        return 0;
    }

    int WriteComposite(const EdiElement& element, const FormPart& part) {
        RETURN_IF_ERROR(sink_.OnCompositeStart(part));
        EdiComponentValue component = element.FirstComponent();
        if (!component && !element.Value().empty()) {
            // A plain repetition beside others with components.
            FormPart only;
            RETURN_IF_ERROR(AppendPosition(part.name, 1, names_[1], only.name));
            RETURN_IF_ERROR(sink_.OnValue(only, element.Value()));
        }
        int left = settings_.includeEmptyElements ? element.ComponentCount()
                                                  : element.TrimmedComponentCount();
        for (int i = 1; left > 0; --left, ++i, component = component.Next()) {
            FormPart child;
            RETURN_IF_ERROR(NameComponent(component, part, i, names_[1], child));
            RETURN_IF_ERROR(component.FirstSubComponent()
                                ? WriteSubComponents(component, child)
                                : sink_.OnValue(child, component.Value()));
        }
        return sink_.OnCompositeEnd(part);
    }

    int WriteSubComponents(const EdiComponentValue& component, const FormPart& part) {
        RETURN_IF_ERROR(sink_.OnCompositeStart(part));
        EdiComponentValue child = component.FirstSubComponent();
        int left = settings_.includeEmptyElements ? component.SubComponentCount()
                                                  : component.TrimmedSubComponentCount();
        for (int i = 1; left > 0; --left, ++i, child = child.Next()) {
            FormPart value;
            RETURN_IF_ERROR(NameComponent(child, part, i, names_[2], value));
            RETURN_IF_ERROR(sink_.OnValue(value, child.Value()));
        }
        return sink_.OnCompositeEnd(part);
    }

    // As documents want it. The buffer is used when the name has to be changed.
    int Rename(const SchemaElement* definition, ByteString& buffer, std::string_view& name) {
        if (settings_.useSchemaId && definition != nullptr && !definition->alias.empty()) {
            name = definition->alias;
        }
        if (IsXmlName(name)) {
            return 0;
        }
        buffer.Clear();
        RETURN_IF_ERROR(MakeXmlName(name, kElementNamePrefix, buffer));
        name = buffer.View();
        return 0;
    }

    // BEG01
    int NameByPosition(std::string_view tag, int position, std::string_view& name) {
        names_[0].Clear();
        RETURN_IF_ERROR(MakeXmlName(tag, kElementNamePrefix, names_[0]));
        RETURN_IF_ERROR(position < 10 ? names_[0].AppendChar('0') : 0);
        RETURN_IF_ERROR(names_[0].AppendInt(position));
        name = names_[0].View();
        return 0;
    }

    int NameComponent(const EdiComponentValue& component, const FormPart& parent, int position,
                      ByteString& buffer, FormPart& part) {
        part.definition = component.Definition();
        part.name = component.GetName();
        return part.name.empty() ? AppendPosition(parent.name, position, buffer, part.name)
                                 : Rename(part.definition, buffer, part.name);
    }

    static int AppendPosition(std::string_view parent, int position, ByteString& buffer,
                              std::string_view& name) {
        RETURN_IF_ERROR(buffer.Assign(parent));
        RETURN_IF_ERROR(buffer.AppendChar('.'));
        RETURN_IF_ERROR(buffer.AppendInt(position));
        name = buffer.View();
        return 0;
    }

    const EdiFormSettings& settings_;
    Sink& sink_;
    std::string previousName_;
    ByteString names_[3];  // of an element, a component, a sub-component
};
