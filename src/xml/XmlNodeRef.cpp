/*
 * Walks a document by making the reference's own element the document's selection, moving that
 * selection on, and copying the place it reaches into the caller's node. Arrive does the copying
 * on code 0, so a failed step leaves the node as it was.
 */
#include "xml/XmlNodeRef.h"
#include "runtime/text/TextHelpers.h"

int XmlNodeRef::Select() const {
    return document_ == nullptr ? kInvalidXPath.code : document_->Select(element_);
}

int XmlNodeRef::Arrive(int code, XmlNodeRef& node) const {
    if (code == 0) {
        node = XmlNodeRef(*document_);
    }
    return code;
}

int XmlNodeRef::FirstChild(XmlNodeRef& node) const {
    RETURN_IF_ERROR(Select());
    return Arrive(document_->SelectChild(1), node);
}

int XmlNodeRef::NextSibling(XmlNodeRef& node) const {
    RETURN_IF_ERROR(Select());
    return Arrive(document_->SelectNextSibling(), node);
}

int XmlNodeRef::SelectPath(std::string_view path, XmlNodeRef& node) const {
    RETURN_IF_ERROR(Select());
    // The node is written after the last name was found, so it may be this reference; an empty
    // path gives this element itself.
    while (!path.empty()) {
        RETURN_IF_ERROR(document_->FindChild(TakeUntil(path, '/')));
    }
    return Arrive(0, node);
}

int XmlNodeRef::RemoveChild(const XmlNodeRef& child) const {
    RETURN_IF_ERROR(Select());
    return child.element_ == 0 ? kInvalidXPath.code : document_->RemoveChildren(child.element_);
}

int XmlNodeRef::GetAttributeCount() const {
    return Select() == 0 ? document_->GetAttributeCount() : 0;
}

const char* XmlNodeRef::GetAttributeName(int index) const {
    return Select() == 0 ? document_->GetAttributeName(index) : nullptr;
}

const char* XmlNodeRef::GetAttributeValue(int index) const {
    return Select() == 0 ? document_->GetAttributeValue(index) : nullptr;
}
