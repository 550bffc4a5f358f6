/*
 * Feeds strings, files and host streams to one parser and gives the parser's failures their texts.
 * A stream or file is read in blocks: the first bytes choose the encoding, a byte order mark is
 * dropped, and the document is finished after the last block, whereas a string is only fed. The
 * getters then work on the element that the parser has selected; those for children move the
 * selection and put it back. A DOM file goes through the parser's block instead of the tokenizer.
 */
#include "xml/XmlReader.h"

#include "platform/system.h"
#include "runtime/SettingTable.h"
#include "runtime/io/FileHelpers.h"

namespace {

constexpr Failure kBadAttributeIndex{101, "Invalid attribute index."};
constexpr Failure kNoAttributes{102, "No attributes available."};
constexpr Failure kBadElementIndex{105, "Invalid element index."};
constexpr Failure kNoElements{106, "No elements available."};
constexpr Failure kMissingAttribute{107, "Attribute does not exist."};
constexpr Failure kCannotOpenFile{302, "Can't open file for reading."};

constexpr int kBlockSize = 4096;

// How a document starts, and what that says about its encoding.
constexpr struct {
    // The lengths are given because several starts contain NUL bytes, at which a plain C text
    // would end.
    std::string_view start;
    const char* encoding;
    // The bytes to drop before parsing; 0 where the start is already part of the document.
    std::size_t markLength;
} kStarts[] = {
    {{"\xEF\xBB\xBF", 3}, "UTF-8", 3}, {{"\x00\x00\xFE\xFF", 4}, "UTF-32BE", 4},
    {{"\xFE\xFF", 2}, "UTF-16BE", 2},  {{"\xFF\xFE\x00\x00", 4}, "UTF-32LE", 4},
    {{"\xFF\xFE", 2}, "UTF-16LE", 2},  {{"<\0?\0", 4}, "UTF-16LE", 0},
    {{"\0<\0?", 4}, "UTF-16BE", 0},    {{}, "UTF-8", 0},
};

}  // namespace

// --- Parsing. ---

void XmlReader::Reset() {
    errorOnEmptyAttribute_ = false;
    ResetState();
}

// The listener is asked for again at each parse, so a sink set since the last one is heard.
void XmlReader::PrepareParse(bool reset) {
    parser_.SetEvents(Listener());
    if (reset) {
        parser_.Reset();
    }
}

void XmlReader::Wipe() {
    parser_.Wipe();
    for (ByteString* text : {&subTree_, &contents_, &childName_, &entityValue_}) {
        text->Wipe();
    }
}

int XmlReader::Report(int code) {
    return code == 0 ? 0 : ReportFailure(code, parser_.ErrorText());
}

int XmlReader::ParseString(const char* text) {
    PrepareParse(false);
    return Report(parser_.FeedText(text));
}

// The parser is reset before the file is opened, so the earlier document is gone even when opening
// fails. With neither a name nor a stream, the file branch is taken too.
int XmlReader::ParseStream(std::string_view fileName, HostStream* stream, bool closeStream) {
    PrepareParse(true);
    File file;
    StreamAdapter input{stream, nullptr, closeStream};
    if (!fileName.empty() || stream == nullptr) {
        ByteString path;
        if (PathToUtf8(fileName, GetCodePage(), path) != 0 || file.OpenRead(path.View()) != 0) {
            return ReportFailure(kCannotOpenFile.code,
                                 DescribeFileFailure(kCannotOpenFile.text, fileName));
        }
        input = {nullptr, &file, true};
    }
    // The code is held until after Close, so that the input is closed after a failed read as well.
    const int code = ReadStream(input);
    input.Close();
    return code;
}

int XmlReader::ReadStream(StreamAdapter& stream) {
    char block[kBlockSize];
    std::int64_t length = 0;
    std::int64_t count = 1;
    // A stream may give less than the four bytes that tell the encoding.
    while (length < 4 && count > 0) {
        RETURN_IF_ERROR(stream.Read(block + length, kBlockSize - length, count));
        length += count;
    }
    std::string_view bytes(block, static_cast<std::size_t>(length));
    bytes.remove_prefix(DetectEncoding(bytes));
    while (count > 0) {
        // The bytes are a view of the block, so they must be fed before the next Read overwrites
        // them.
        RETURN_IF_ERROR(Report(parser_.Feed(bytes)));
        RETURN_IF_ERROR(stream.Read(block, kBlockSize, count));
        bytes = {block, static_cast<std::size_t>(count)};
    }
    return Finish(true);
}

// The first row that fits wins, so longer starts must come before their own beginnings: FF FE 00
// 00 is UTF-32LE, but would pass for UTF-16LE if FF FE were tried first.
std::size_t XmlReader::DetectEncoding(std::string_view start) {
    for (const auto& row : kStarts) {
        if (start.starts_with(row.start)) {
            parser_.SetDocumentEncoding(row.encoding);
            return row.markLength;
        }
    }
    return 0;
}

int XmlReader::Finish(bool check) {
    return check ? Report(parser_.Finish(true)) : 0;
}

// --- The selected element. ---

int XmlReader::SetXPath(std::string_view path) {
    const int code = parser_.SelectXPath(path);
    return code == 0 ? 0 : ReportFailure(code, XmlErrorText(code));
}

// Index 3 of 3 attributes gives 101; without attributes, each index gives 102.
bool XmlReader::CheckAttributeIndex(int index) {
    const int count = parser_.GetAttributeCount();
    if (index >= 0 && index < count) {
        return true;
    }
    ReportFailure(count == 0 ? kNoAttributes : kBadAttributeIndex);
    return false;
}

const char* XmlReader::GetAttributeName(int index) {
    return CheckAttributeIndex(index) ? parser_.GetAttributeName(index) : nullptr;
}

const char* XmlReader::GetAttributeValue(int index) {
    return CheckAttributeIndex(index) ? parser_.GetAttributeValue(index) : nullptr;
}

const char* XmlReader::GetAttribute(std::string_view name) const {
    for (int i = 0; i < parser_.GetAttributeCount(); ++i) {
        if (EqualsNoCase(parser_.GetAttributeName(i), name)) {
            return parser_.GetAttributeValue(i);
        }
    }
    return nullptr;
}

int XmlReader::GetRequiredAttribute(std::string_view name, ByteString& value) {
    const char* const found = GetAttribute(name);
    if (found == nullptr && errorOnEmptyAttribute_) {
        return ReportFailure(kMissingAttribute);
    }
    return value.AssignStr(found);
}

int XmlReader::SelectChild(int index) {
    const int count = parser_.GetChildCount();
    if (count <= 0) {
        return ReportFailure(kNoElements);
    }
    // Callers count from 0 and the parser from 1: of 3 children, index 2 selects child 3. The
    // selection stays moved, so callers must restore it.
    if (index < 0 || index >= count || parser_.SelectChild(index + 1) != 0) {
        return ReportFailure(kBadElementIndex);
    }
    return 0;
}

const char* XmlReader::GetChildName(int index) {
    const std::uint32_t selection = parser_.Selection();
    if (SelectChild(index) != 0) {
        return nullptr;
    }
    // The name is copied while the child is selected, because the selection goes back before the
    // return.
    childName_ = parser_.GetQualifiedName();
    (void)parser_.Select(selection);
    return childName_.Data();
}

const char* XmlReader::GetChildText(int index) {
    const std::uint32_t selection = parser_.Selection();
    if (SelectChild(index) != 0) {
        return nullptr;
    }
    const char* const text = parser_.GetText();
    (void)parser_.Select(selection);
    return text;
}

const char* XmlReader::GetOriginalText(bool withTags, ByteString& text) {
    std::string_view original;
    // A failed copy is reported like a missing subtree. Each caller passes its own buffer, so
    // GetContents leaves the text of GetSubTree alone.
    if (!parser_.GetOriginalText(withTags, original) || text.Assign(original) != 0) {
        ReportFailure(kNoSubtree);
        return nullptr;
    }
    return text.Data();
}

// --- DOM files. ---

int XmlReader::WriteDomFile(std::string_view path) {
    // Tested before the file is opened, so that without a document no file is touched.
    if (!parser_.HasRoot()) {
        return ReportFailure(kNoDocumentTree);
    }
    File file;
    if (const int code = file.OpenWrite(path)) {
        return ReportFailure(code, DescribeFileFailure("Can't open DOM file.", path));
    }
    int code = parser_.WriteBlock(file);
    // Finish runs only after a good write, and its own failure counts as a write error.
    code = code == 0 ? file.Finish() : code;
    return code == 0 ? 0
                     : ReportFailure(code, DescribeFileFailure("Error writing to DOM file.", path));
}

int XmlReader::LoadDomFile(std::string_view path) {
    PrepareParse(true);
    File file;
    if (const int code = file.OpenRead(path)) {
        return ReportFailure(code, DescribeFileFailure("Can't open DOM file.", path));
    }
    platform::SetError(0);  // a damaged file has no cause
    const int code = parser_.LoadBlock(file);
    return code == 0 ? 0
                     : ReportFailure(code, DescribeFileFailure("Can't read from DOM file.", path));
}
