#include "edi/translate/XsdModel.h"

#include <algorithm>
#include <utility>

XsdTypeEntry::XsdTypeEntry(int minimum, int maximum)
    : minLength(std::max(minimum, 0)),
      maxLength(maximum >= minLength && maximum >= 1 ? maximum : -1) {}

std::string XsdTypeEntry::TypeName() const {
    return "String_" + std::to_string(minLength) + "_" + std::to_string(maxLength) + "_Type";
}

void XsdNode::Add(XsdNode child) {
    const auto [place, isNew] = childByName_.emplace(child.name, children_.size());
    if (isNew) {
        children_.push_back(std::move(child));
        return;
    }
    hasFreeOrder = true;
    children_[place->second].Merge(std::move(child));
}

void XsdNode::Merge(XsdNode other) {
    const auto widest = [](int a, int b) { return a < 1 || b < 1 ? -1 : std::max(a, b); };
    if (kind != other.kind || originalTag != other.originalTag) {
        kind = Kind::Anything;
    }
    minOccurs = std::min(minOccurs, other.minOccurs);
    maxOccurs = widest(maxOccurs, other.maxOccurs);
    lengths = {std::min(lengths.minLength, other.lengths.minLength),
               widest(lengths.maxLength, other.lengths.maxLength)};
    isNillable = isNillable || other.isNillable;
    mayBeEmpty = mayBeEmpty || other.mayBeEmpty;
    isSeparate = isSeparate || other.isSeparate;
    MergeChildren(std::move(other));
}

// The order stays where one list only goes on further than the other.
void XsdNode::MergeChildren(XsdNode other) {
    hasFreeOrder = hasFreeOrder || other.hasFreeOrder;
    for (XsdNode& child : children_) {
        child.minOccurs = other.childByName_.contains(child.name) ? child.minOccurs : 0;
    }
    for (std::size_t i = 0; i < other.children_.size(); ++i) {
        XsdNode& child = other.children_[i];
        const auto [place, isNew] = childByName_.emplace(child.name, children_.size());
        hasFreeOrder = hasFreeOrder || place->second != i;
        if (isNew) {
            child.minOccurs = 0;
            children_.push_back(std::move(child));
        } else {
            children_[place->second].Merge(std::move(child));
        }
    }
}
