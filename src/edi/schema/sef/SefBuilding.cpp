// From the definitions of a SEF file to transaction sets.
#include <utility>

#include "edi/schema/sef/SefReader.h"

namespace {

// The designator is looked at after the mark and wins, so @ together with C ends at 0. Other
// characters leave the value that the reference gave.
void ApplyRequirement(const SefMaskEntry& mask, SchemaElement& element) {
    if (mask.mark == '#' || mask.mark == '-') {
        element.minOccurs = 0;
    } else if (mask.mark == '@') {
        element.minOccurs = 1;
    }
    if (mask.designator == 'M') {
        element.minOccurs = 1;
    } else if (mask.designator == 'C' || mask.designator == 'X') {
        element.minOccurs = 0;
    }
}

// A bound that the mask gives replaces the one already set. An element of 1 to 35 under a mask
// with only a maximum of 20 becomes 1 to 20.
void ApplyBounds(const SefMaskEntry& mask, SchemaElement& element) {
    const auto apply = [](int given, int& bound) {
        bound = given == SefMaskEntry::kNotGiven ? bound : given;
    };
    apply(mask.minLength, element.minLength);
    apply(mask.maxLength, element.maxLength);
    apply(mask.repeat, element.maxOccurs);
}

// The entry for the element at this index; null when the mask ends before it.
const SefMaskEntry* EntryAt(const SefMask* mask, std::size_t index) {
    return mask != nullptr && index < mask->size() ? &(*mask)[index] : nullptr;
}

}  // namespace

int SefReader::BuildTransactionSets() {
    if (file_.sets.empty()) {
        return load_.ReportToOwner(kNoSchema);
    }
    for (const SefSetDef& definition : file_.sets) {
        RETURN_IF_ERROR(BuildTransactionSet(definition, load_.AddTransactionSet()));
    }
    return 0;
}

int SefReader::BuildTransactionSet(const SefSetDef& definition, SchemaTransactionSet& set) {
    // Names are kept unique within one set, and the place must not carry over from the set before.
    // The element lists cached in the definitions do carry over.
    names_ = UniqueNames();
    place_ = SefPlace();
    place_.set = definition.id;
    set.specName = file_.isEdifact ? "EFACT" : "X12";
    set.version = file_.version;
    set.docType = definition.id;
    set.name = set.specName + "_" + set.version + "_" + set.docType;
    return BuildNodes(definition.nodes, set);
}

int SefReader::BuildNodes(const std::vector<SefSetNode>& nodes, SchemaNode& parent) {
    for (const SefSetNode& node : nodes) {
        if (node.isLoop) {
            SchemaLoop& loop = parent.AddChild(std::make_unique<SchemaLoop>());
            RETURN_IF_ERROR(BuildLoop(node, loop));
        } else {
            SchemaSegment& segment = parent.AddChild(std::make_unique<SchemaSegment>());
            RETURN_IF_ERROR(BuildSegment(node, segment));
        }
    }
    return 0;
}

int SefReader::BuildLoop(const SefSetNode& group, SchemaLoop& loop) {
    // The children come first because the loop takes its minimum, position and usage from the
    // first of them. With a mandatory N1 in front and a group maximum of 200, the loop occurs 1 to
    // 200 times. A group without children leaves these three at their defaults.
    RETURN_IF_ERROR(BuildNodes(group.children, loop));
    loop.maxOccurs = group.maxOccurs;
    if (const SchemaNode* first = loop.Child(0)) {
        loop.minOccurs = first->minOccurs;
        loop.position = first->position;
        loop.notUsed = first->notUsed;
    }
    const std::string base = std::string(loop.GetTag()) + "Loop";
    RETURN_IF_ERROR(load_.CountNode(base.size()));
    loop.name = names_.Make(base, true);
    return 0;
}

int SefReader::BuildSegment(const SefSetNode& reference, SchemaSegment& segment) {
    const std::string_view tag = reference.segment;
    SefGroupDef* definition = FindDefinition(file_.segments, tag);
    if (definition == nullptr) {
        return load_.Fail({"Could not find segment ", tag});
    }
    RETURN_IF_ERROR(load_.CountNode(tag.size()));
    segment.tag = tag;
    segment.name = names_.Make(tag, false);
    segment.minOccurs = reference.usage.IsMandatory() ? 1 : 0;
    segment.maxOccurs = reference.maxOccurs;
    segment.notUsed = reference.usage.mark == '.';
    segment.position = reference.position;

    // The codes of an element are looked up by place_, so it must name this segment before the
    // elements are built.
    place_.segment = tag;
    place_.segmentOrdinal = reference.ordinal;
    const SefMask* mask = definition->FindMask(reference.mask);
    // Segments that use the same definition and mask share one list. The key is the address of the
    // mask, so masks must not move while the cache is in use.
    SharedElements elements = definition->built[mask];
    if (elements == nullptr) {
        // BuildSimpleElement raises the flag when a code set depends on the place. Such a list
        // fits this segment alone, so null is stored and the next use builds it anew.
        codesDependOnPlace_ = false;
        RETURN_IF_ERROR(BuildElements(*definition, mask, elements));
        definition->built[mask] = codesDependOnPlace_ ? nullptr : elements;
    }
    segment.ShareElements(std::move(elements));
    // Rules are built for each segment even when its elements are shared, and they take their
    // names from those elements, which therefore have to be set before.
    return BuildRules(definition->rules, tag, segment.Elements(), segment.rules);
}

int SefReader::BuildElements(const SefGroupDef& definition, const SefMask* mask,
                             SharedElements& built) {
    const std::size_t count = definition.elements.size();
    RETURN_IF_ERROR(load_.CountObjects(static_cast<std::int64_t>(count), place_.segment.size()));
    std::vector<SchemaElement> elements(count);
    for (std::size_t i = 0; i < count; ++i) {
        // Positions count from 1. BuildComposite overwrites this id with that of the composite.
        elements[i].id = MakePositionName(place_.segment, static_cast<int>(i) + 1);
        RETURN_IF_ERROR(BuildElement(definition.elements[i], EntryAt(mask, i), elements[i]));
    }
    built = MakeSharedElements(std::move(elements));
    return 0;
}

int SefReader::BuildElement(const SefElementRef& reference, const SefMaskEntry* mask,
                            SchemaElement& element) {
    place_.element = reference.ordinal;
    place_.component = 0;
    // An id found among the simple elements is one of them; any other must name a composite, or
    // the load fails.
    const SefElementDef* simple = FindDefinition(file_.elements, reference.id);
    if (simple == nullptr) {
        RETURN_IF_ERROR(BuildComposite(reference, mask, element));
    } else {
        RETURN_IF_ERROR(BuildSimpleElement(reference, *simple, element));
    }
    // The mask comes last because the builders set the same members from the reference. Its
    // lengths and repeat go to simple elements, while a composite takes just the requirement.
    if (mask != nullptr) {
        ApplyRequirement(*mask, element);
        if (simple != nullptr) {
            ApplyBounds(*mask, element);
        }
    }
    return 0;
}

int SefReader::BuildSimpleElement(const SefElementRef& reference, const SefElementDef& definition,
                                  SchemaElement& element) {
    element.dataType = definition.type;
    // A negative length means that the reference gives none. With 1 to 80 defined and a maximum of
    // 35 in the reference, the element gets 1 to 35, which a mask may still change afterwards.
    element.minLength = reference.minLength >= 0 ? reference.minLength : definition.minLength;
    element.maxLength = reference.maxLength >= 0 ? reference.maxLength : definition.maxLength;
    element.minOccurs = reference.usage.IsMandatory() ? 1 : 0;
    element.maxOccurs = reference.repeat;
    SefCodeSet* codes = FindDefinition(file_.codeSets, reference.id);
    if (codes == nullptr) {
        return 0;
    }
    // Only raised here, as one dependent code set is enough to keep the whole list out of the
    // cache.
    codesDependOnPlace_ = codesDependOnPlace_ || codes->DependsOnPlace();
    return codes->FindCodes(place_, load_, element.codes);
}

int SefReader::BuildComposite(const SefElementRef& reference, const SefMaskEntry* mask,
                              SchemaElement& composite) {
    const std::string_view id = reference.id;
    const SefGroupDef* definition = FindDefinition(file_.composites, id);
    if (definition == nullptr) {
        return load_.Fail({"Could not find composite ", id});
    }
    const std::size_t count = definition->elements.size();
    RETURN_IF_ERROR(load_.CountObjects(static_cast<std::int64_t>(count), id.size()));
    composite.kind = SchemaElementKind::Composite;
    composite.id = id;
    composite.minOccurs = reference.usage.IsMandatory() ? 1 : 0;
    composite.maxOccurs = reference.repeat;

    // The entry in the mask of the segment selects the mask for the components, which is looked up
    // in the definition of the composite.
    const SefMask* componentMask =
        mask == nullptr ? nullptr : definition->FindMask(mask->compositeMask);
    composite.components.resize(count);
    for (std::size_t i = 0; i < count; ++i) {
        const SefElementRef& part = definition->elements[i];
        // Components must be simple elements, so a composite inside a composite fails here.
        const SefElementDef* element = FindDefinition(file_.elements, part.id);
        if (element == nullptr) {
            return load_.Fail({"Could not find element ", part.id});
        }
        SchemaElement& component = composite.components[i];
        component.id = MakePositionName(id, static_cast<int>(i) + 1);
        // Set before the component is built, as its codes depend on it too.
        place_.component = part.ordinal;
        RETURN_IF_ERROR(BuildSimpleElement(part, *element, component));
        if (const SefMaskEntry* entry = EntryAt(componentMask, i)) {
            ApplyRequirement(*entry, component);
            ApplyBounds(*entry, component);
        }
    }
    return BuildRules(definition->rules, id, composite.components, composite.rules);
}

int SefReader::BuildRules(const std::vector<SefRuleDef>& definitions, std::string_view prefix,
                          const std::vector<SchemaElement>& elements,
                          std::vector<SchemaRule>& rules) {
    for (const SefRuleDef& definition : definitions) {
        RETURN_IF_ERROR(load_.CountObjects(
            static_cast<std::int64_t>(definition.subjects.size()) + 1, prefix.size()));
        SchemaRule& rule = rules.emplace_back();
        rule.type = definition.type;
        for (const std::string_view subject : definition.subjects) {
            // EDIFACT numbers the places in tens: 020 is the second one.
            const int position = ToInt(file_.isEdifact ? subject.substr(0, 2) : subject);
            // In EDIFACT 100 gives 10, as the last digit is cut off. A position of 0 or beyond the
            // last element is not used as an index but gets a name made from the prefix, so
            // subjects and positions keep the same length. cmp_less_equal compares the signed
            // position with the unsigned size by value.
            const bool exists = position >= 1 && std::cmp_less_equal(position, elements.size());
            rule.subjects.push_back(exists ? elements[position - 1].id
                                           : MakePositionName(prefix, position));
            rule.positions.push_back(position);
        }
    }
    return 0;
}
