#include "mail/html/HtmlRewriter.h"

#include <algorithm>

#include "crypto/symmetric/hash/HashObject.h"
#include "mail/html/HtmlEntities.h"
#include "mime/FileTypes.h"
#include "runtime/codec/Base64.h"
#include "runtime/codec/Escapes.h"
#include "runtime/text/TextHelpers.h"
#include "xml/XmlReferences.h"

namespace {

constexpr std::string_view kDataScheme = "data:";
constexpr std::string_view kFileUrl = "file:///";
constexpr std::size_t kLongestReference = 12;

constexpr struct Entity {
    std::string_view reference;
    char character;
} kEntities[] = {{"&lt;", '<'},   {"&gt;", '>'},   {"&amp;", '&'},
                 {"&nbsp;", ' '}, {"&quot;", '"'}, {"&apos;", '\''}};

// What a start tag adds to the plain text.
constexpr std::pair<std::string_view, std::string_view> kBreaks[] = {
    {"P", "\r\n\r\n"}, {"BR", "\r\n"}, {"LI", "\r\n  "}, {"DT", "\r\n  "},
    {"DD", "\r\n  "},  {"UL", "\r\n"}, {"OL", "\r\n"},   {"TR", "\r\n"},
    {"DIV", "\r\n"},   {"TD", "  "},   {"TH", "  "}};

// Its text is none that anybody reads.
bool HoldsCode(std::string_view element) {
    return EqualsNoCase(element, "STYLE") || EqualsNoCase(element, "SCRIPT");
}

std::string_view BreakBehind(std::string_view element) {
    for (const auto& [name, text] : kBreaks) {
        if (EqualsNoCase(element, name)) {
            return text;
        }
    }
    const bool isHeading = element.size() == 2 && ToUpperAscii(element[0]) == 'H' &&
                           element[1] >= '1' && element[1] <= '9';
    return isHeading ? "\r\n" : "";
}

const Entity* FindEntity(std::string_view reference) {
    const auto found = std::ranges::find_if(
        kEntities, [&](const Entity& entity) { return EqualsNoCase(entity.reference, reference); });
    return found == std::end(kEntities) ? nullptr : found;
}

// False for a text that is no reference of ours.
bool AppendReferenced(std::string& out, std::string_view reference, std::uint32_t codePage) {
    if (const Entity* entity = FindEntity(reference)) {
        out += entity->character;
        return true;
    }
    const std::string_view name =
        reference.substr(std::min<std::size_t>(reference.size(), 1), reference.size() - 2);
    const char32_t character =
        name.starts_with('#') ? xml::ParseCharacterNumber(name) : FindHtmlCharacter(name);
    ByteString bytes;
    if (character == 0 || xml::AppendCharacterIn(codePage, character, bytes) != 0) {
        return false;
    }
    out += bytes.View();
    return true;
}

bool Contains(std::string_view text, std::string_view part) {
    return text.find(part) != text.npos;
}

std::string ResolveAgainst(std::string_view base, std::string_view value) {
    if (base.empty() || (value.size() > 1 && value[1] == ':')) {
        return std::string(value);
    }
    if (value.starts_with('/') || value.starts_with('\\')) {
        return std::string(base.substr(0, base.find(Contains(base, "/") ? '/' : '\\')))
            .append(value);
    }
    const bool hasSeparator = base.ends_with('/') || base.ends_with('\\');
    return std::string(base).append(hasSeparator ? "" : "/").append(value);
}

}  // namespace

std::string MakeContentIdText(std::string_view path) {
    std::string id;
    for (const char c : path) {
        id += IsAsciiLetter(c) || IsAsciiDigit(c) ? std::string(1, c)
                                                  : std::to_string(static_cast<unsigned char>(c));
    }
    return id;
}

bool IsImageFileName(std::string_view path) {
    static constexpr std::string_view kExtensions[] = {".jpg", ".bmp", ".png", ".gif", ".jpeg"};
    path = Trimmed(path);
    path.remove_prefix(std::min(path.rfind('.'), path.size()));
    return std::ranges::any_of(kExtensions,
                               [path](auto known) { return EqualsNoCase(path, known); });
}

std::string_view ContentTypeForExtension(std::string_view path) {
    const FileType* type = FindFileType(path);
    return type == nullptr ? "application/binary" : type->contentType;
}

HtmlRewriter::HtmlRewriter(const Options& options, HtmlContent& content)
    : options_(options), content_(content) {
    parser_.SetStrict(false);
    parser_.settings.htmlComments = true;       // else "--" in a comment ends the parse
    parser_.settings.decodeReferences = false;  // else "&#60;" becomes markup
    parser_.SetEvents(this);
}

void HtmlRewriter::DetectEncoding(std::string_view firstBytes) {
    parser_.SetDocumentEncoding(firstBytes.starts_with("\xEF\xBB\xBF") ? "UTF-8"
                                : firstBytes.starts_with("\xFE\xFF")   ? "UTF-16BE"
                                : firstBytes.starts_with("\xFF\xFE")   ? "UTF-16LE"
                                                                       : "ASCII");
}

// --- Text ---

// Without its ";" it stays as written: it may be the name of a parameter in a URL.
int HtmlRewriter::OnEvalEntity(std::string_view /*name*/, std::string_view& value) {
    if (const Entity* entity = FindEntity(value)) {
        value = entity->reference;
    }
    return 0;
}

std::string HtmlRewriter::DecodeReferences(std::string_view text) const {
    std::string decoded;
    for (std::size_t start = 0; (start = text.find('&')) != text.npos;) {
        decoded += text.substr(0, start);
        text.remove_prefix(start);
        const std::string_view reference =
            text.substr(0, text.substr(0, kLongestReference).find(';') + 1);
        const bool isKnown = AppendReferenced(decoded, reference, options_.codePage);
        decoded += isKnown ? "" : "&";
        text.remove_prefix(isKnown ? reference.size() : 1);
    }
    return decoded.append(text);
}

int HtmlRewriter::OnText(std::string_view text) {
    RETURN_IF_ERROR(content_.html.Append(text));
    ByteString& plain = content_.plainText;
    while (!text.empty() && !inCode_) {
        const std::size_t length = inPre_ ? text.npos : text.find_first_of(" \t\r\n");
        const std::string_view word = text.substr(0, length);
        RETURN_IF_ERROR(word.empty() ? AppendPlainBlank() : plain.Append(DecodeReferences(word)));
        text.remove_prefix(std::max<std::size_t>(word.size(), 1));
    }
    return 0;
}

int HtmlRewriter::AppendPlainBlank() {
    ByteString& plain = content_.plainText;
    return plain.EndsWith(" ") || plain.EndsWith("\n") ? 0 : plain.AppendChar(' ');
}

int HtmlRewriter::OnIgnorableWhitespace(std::string_view text) {
    RETURN_IF_ERROR(content_.html.Append(text));
    return content_.plainText.IsEmpty() || inCode_ ? 0 : AppendPlainBlank();
}

// --- Markup that is copied ---

int HtmlRewriter::OnComment(std::string_view text) {
    return content_.html.AppendAll({"<!--", text, "-->"});
}

int HtmlRewriter::OnMeta(std::string_view text) {
    return content_.html.AppendAll({"<!", text, ">"});
}

int HtmlRewriter::OnProcessingInstruction(std::string_view text) {
    return content_.html.AppendAll({"<?", text, ">"});
}

int HtmlRewriter::OnSpecialSection(std::string_view name, std::string_view content) {
    return content_.html.AppendAll({"<![ ", name, " [", content, "]]>"});
}

int HtmlRewriter::OnError(int code, std::string_view text) {
    warnings_.push_back({code, std::string(text)});
    return 0;
}

// --- Elements ---

int HtmlRewriter::OnEndElement(const XmlName& name, bool empty) {
    inPre_ = inPre_ && !EqualsNoCase(name.qualified, "PRE");
    inCode_ = inCode_ && !HoldsCode(name.qualified);
    return empty ? 0 : content_.html.AppendAll({"</", name.qualified, ">"});
}

int HtmlRewriter::OnStartElement(const XmlName& name, bool empty) {
    inPre_ = inPre_ || EqualsNoCase(name.qualified, "PRE");
    inCode_ = inCode_ || HoldsCode(name.qualified);
    RETURN_IF_ERROR(content_.html.AppendAll({"<", name.qualified}));
    for (int index = 0; index < parser_.GetAttributeCount(); ++index) {
        RETURN_IF_ERROR(WriteAttribute(name.qualified, ViewOf(parser_.GetAttributeName(index)),
                                       ViewOf(parser_.GetAttributeValue(index))));
    }
    RETURN_IF_ERROR(content_.html.Append(empty ? "/>" : ">"));
    return content_.plainText.Append(inCode_ ? "" : BreakBehind(name.qualified));
}

HtmlRewriter::Reference HtmlRewriter::ReferenceOf(std::string_view element,
                                                  std::string_view attribute) {
    static constexpr struct {
        std::string_view element, attribute;
        Reference reference;
    } kReferences[] = {
        {"IMG", "SRC", Reference::Picture},
        {"LINK", "HREF", Reference::Link},
        {"BODY", "BACKGROUND", Reference::Background},
        {"TABLE", "BACKGROUND", Reference::Background},
        {"TD", "BACKGROUND", Reference::Background},
        {"TH", "BACKGROUND", Reference::Background},
        {"BASE", "HREF", Reference::Base},
    };
    for (const auto& row : kReferences) {
        if (EqualsNoCase(element, row.element) && EqualsNoCase(attribute, row.attribute)) {
            return row.reference;
        }
    }
    return Reference::None;
}

int HtmlRewriter::WriteAttribute(std::string_view element, std::string_view name,
                                 std::string_view value) {
    RETURN_IF_ERROR(content_.html.AppendAll({" ", name}));
    if (value.empty()) {
        return 0;
    }
    const bool isFileUrl = EqualsNoCase(value.substr(0, kFileUrl.size()), kFileUrl);
    value.remove_prefix(isFileUrl ? kFileUrl.size() - 1 : 0);
    ByteString written(RewriteValue(ReferenceOf(element, name), value, isFileUrl));
    const std::string_view quote = written.Contains("\"") ? "'" : "\"";
    RETURN_IF_ERROR(quote == "'" ? written.ReplaceAll("'", "&#39;") : 0);
    return content_.html.AppendAll({"=", quote, written.View(), quote});
}

std::string HtmlRewriter::RewriteValue(Reference reference, std::string_view value,
                                       bool isFileUrl) {
    if (reference == Reference::Base) {
        baseHref_ = DecodeReferences(value);
    }
    const bool isRemote = Contains(value, "://") || (value.starts_with("//") && !isFileUrl) ||
                          (Contains(baseHref_, "://") && !Contains(value, kDataScheme));
    if (isRemote || reference == Reference::None || reference == Reference::Base ||
        (reference == Reference::Link && value.starts_with('/') && !isFileUrl)) {
        return std::string(value);
    }
    if (value.starts_with(kDataScheme)) {
        const bool converts = reference == Reference::Picture && options_.convertsDataUris;
        return converts ? ConvertDataUri(value) : std::string(value);
    }
    const std::string path = ResolveAgainst(isFileUrl ? "" : baseHref_, DecodeReferences(value));
    const std::string id = ContentIdFor(path);
    ResourceTable& linked = content_.linkedFiles;
    if (reference == Reference::Picture ||
        (reference == Reference::Background && IsImageFileName(path))) {
        AddImage({ByteString(path), ByteString(id), ByteString(ContentTypeForExtension(path)), {}});
    } else if (linked.Count() < ResourceTable::kMaxCount && linked.Find(path) == nullptr &&
               linked.Add(path, id) != 0) {
        throw std::bad_alloc();  // as the texts around it do
    }
    return "cid:" + id;
}

// Paths such as "p_1.png" and "p951.png" have the same text. A reader would show one for the other.
std::string HtmlRewriter::ContentIdFor(std::string_view path) const {
    const std::string text = MakeContentIdText(path);
    std::string id = text;
    const auto isTaken = [&] {
        const ResourceTable& linked = content_.linkedFiles;
        for (int file = 0; file < linked.Count(); ++file) {
            if (linked.ValueAt(file) == id && linked.NameAt(file) != path) {
                return true;
            }
        }
        return std::ranges::any_of(content_.images, [&](const HtmlImage& image) {
            return image.contentId.View() == id && image.file.View() != path;
        });
    };
    for (int number = 2; isTaken(); ++number) {
        id = text + "-" + std::to_string(number);
    }
    return id;
}

void HtmlRewriter::AddImage(HtmlImage image) {
    const auto isSame = [&](const HtmlImage& known) { return known.file.Equals(image.file); };
    if (std::ssize(content_.images) < ResourceTable::kMaxCount &&
        std::ranges::none_of(content_.images, isSame)) {
        content_.images.push_back(std::move(image));
    }
}

// As in "data:image/png;base64,iVBO...". Empty, with a warning, for any other form.
std::string HtmlRewriter::ConvertDataUri(std::string_view uri) {
    const std::string_view rest = Trimmed(uri).substr(kDataScheme.size());
    const std::size_t typeEnd = rest.find(';');
    const std::size_t dataStart = rest.find(',', typeEnd);
    bool isBase64 =
        dataStart != rest.npos && Contains(rest.substr(typeEnd, dataStart - typeEnd), "base64");
    ByteString data;
    ByteString digest;
    if (!isBase64 || DecodeIfBase64(rest.substr(dataStart + 1), isBase64, data) != 0 ||
        data.IsEmpty() || Sha1Digest(digest, data.Data(), data.Length()) != 0) {
        warnings_.push_back({-1, "Failed to convert IMG data to CID: " + std::string(uri)});
        return {};
    }
    const std::string_view type = Trimmed(rest.substr(0, typeEnd));
    const std::string name = "data-" + MakeContentIdText(type) + "-sha1-" + HexText(digest.View());
    AddImage({ByteString(name), ByteString(name), ByteString(type), std::move(data)});
    return "cid:" + name;
}
