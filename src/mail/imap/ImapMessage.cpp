#include "mail/imap/ImapMessage.h"

#include "mime/ReceivedAddresses.h"
#include "mime/headers/AddressTokens.h"
#include "mime/headers/CodePages.h"
#include "mime/headers/EncodedWords.h"
#include "mime/headers/HeaderFolding.h"
#include "mime/headers/HeaderParameters.h"
#include "runtime/text/TextHelpers.h"

namespace {

constexpr int kRecipientKinds = 3;  // To, Cc and Bcc, in the order of the envelope

bool IsMultipart(const ImapValue& structure) {
    return structure.IsList() && Trimmed(structure.inside).starts_with('(');
}

std::string SubtypeOfMultipart(const ImapValue& structure) {
    ImapCursor fields(structure);
    ImapValue field = fields.Next();
    while (field.IsList()) {
        field = fields.Next();
    }
    return LowerCased(field.Text());
}

// The parameters of a disposition, as in ("attachment" ("FILENAME" "a.pdf")).
ImapValue ParametersOf(const ImapValue& disposition) {
    ImapCursor members(disposition);
    ImapValue member = members.Next();
    while (member && !member.IsList()) {
        member = members.Next();
    }
    return member;
}

// Servers take the quotes off. Without them `"a, b"@x` would be two addresses.
bool IsDotAtom(std::string_view mailbox) {
    return mailbox.find_first_of("\" \t\r\n()<>[]:;,@\\") == mailbox.npos;
}

struct Address {
    explicit Address(const ImapValue& value) {
        ImapCursor fields(value);
        name = fields.Next();
        fields.Skip(1);
        const std::string mailbox = fields.Next().TextOrEmpty();
        const ImapValue host = fields.Next();
        marksGroup = !host || host.IsNil();
        text = (IsDotAtom(mailbox) ? mailbox : QuoteImapString(mailbox)) + "@" + host.Text();
    }

    ImapValue name;
    std::string text;
    bool marksGroup;
};

class MessageParser {
public:
    MessageParser(const ImapParseOptions& options, ImapMessage& message)
        : options_(options), message_(message) {}

    int ParseItem(const ImapValue& name, const ImapValue& value);

private:
    // Appends.
    int DecodeWords(ByteString& out, std::string_view text) const;
    int ParseEnvelope(const ImapValue& envelope);
    int ParseAddressList(const ImapValue& list, ByteString& text) const;
    int DecodeName(ByteString& out, const Address& address) const;
    int ParseRecipients(const ImapValue& list, int kind);
    int ParseBodyStructure(const ImapValue& structure);
    int ParseChildren(const ImapValue& multipart, const std::string& idPrefix);
    int ParseBodyPart(const ImapValue& structure, const std::string& id, std::string_view mode);
    int ChooseFilename(const ImapValue& parameters, const ImapValue& disposition,
                       ByteString& filename) const;
    int FindName(const ImapValue& list, const char* name, ByteString& value) const;

    const ImapParseOptions& options_;
    ImapMessage& message_;
};

// The seven fields that every single part starts with.
int ParseBasicFields(ImapCursor& fields, ImapPart& part, ImapValue& parameters) {
    const std::string type = LowerCased(fields.Next().Text());
    RETURN_IF_ERROR(part.contentType.AppendAll({type, "/", LowerCased(fields.Next().Text())}));
    parameters = fields.Next();
    RETURN_IF_ERROR(part.parameters.Assign(parameters.raw));
    // Other types are bytes, whatever their sender calls them.
    const bool isText = part.contentType.StartsWith("text/");
    RETURN_IF_ERROR(part.charset.Assign(
        isText ? ImapFindListValue(parameters, "CHARSET").TextOrEmpty() : std::string()));
    RETURN_IF_ERROR(part.contentId.Assign(fields.Next().TextOrEmpty()));
    fields.Skip(1);
    RETURN_IF_ERROR(part.contentEncoding.Assign(LowerCased(fields.Next().Text())));
    part.size = fields.Next().Number();
    return 0;
}

int MessageParser::DecodeWords(ByteString& out, std::string_view text) const {
    ByteString japanese;
    if (options_.japanese) {
        RETURN_IF_ERROR(DecodeIso2022JpWords(japanese, text));
        text = japanese.View();
    }
    return options_.decodesWords ? DecodeWordsAppend(out, text, options_.codePage)
                                 : out.Append(text);
}

int MessageParser::ParseItem(const ImapValue& name, const ImapValue& value) {
    static constexpr std::pair<std::string_view, ByteString ImapMessage::*> kTexts[] = {
        {"FLAGS", &ImapMessage::flags},
        {"INTERNALDATE", &ImapMessage::internalDate},
        {"X-GM-MSGID", &ImapMessage::gmMessageId},
        {"X-GM-THRID", &ImapMessage::gmThreadId},
        {"X-GM-LABELS", &ImapMessage::gmLabels},
    };
    for (const auto& [item, field] : kTexts) {
        if (name.Is(item)) {
            return (message_.*field).Assign(value.TextOrEmpty());
        }
    }
    if (name.Is("UID") && options_.idIsUid) {
        return message_.id.Assign(value.Text());
    }
    if (name.Is("RFC822.SIZE")) {
        message_.size = value.Number();
    }
    if (name.Is("ENVELOPE")) {
        return ParseEnvelope(value);
    }
    return name.Is("BODY") || name.Is("BODYSTRUCTURE") ? ParseBodyStructure(value) : 0;
}

// --- The envelope ---

int MessageParser::ParseEnvelope(const ImapValue& envelope) {
    ImapCursor fields(envelope);
    RETURN_IF_ERROR(message_.date.Assign(fields.Next().TextOrEmpty()));
    message_.subject.Clear();
    RETURN_IF_ERROR(DecodeWords(message_.subject, fields.Next().TextOrEmpty()));
    for (ByteString* text : {&message_.from, &message_.sender, &message_.replyTo}) {
        RETURN_IF_ERROR(ParseAddressList(fields.Next(), *text));
    }
    for (int kind = 0; kind < kRecipientKinds; ++kind) {
        RETURN_IF_ERROR(ParseRecipients(fields.Next(), kind));
    }
    message_.inReplyTo.Clear();
    RETURN_IF_ERROR(DecodeWords(message_.inReplyTo, fields.Next().TextOrEmpty()));
    return message_.idHeader.Assign(fields.Next().TextOrEmpty());
}

int MessageParser::ParseAddressList(const ImapValue& list, ByteString& text) const {
    text.Clear();
    for (ImapCursor members(list); const ImapValue member = members.Next();) {
        if (const Address address(member); !address.marksGroup) {
            ByteString name;
            RETURN_IF_ERROR(DecodeName(name, address));
            RETURN_IF_ERROR(text.Append(text.IsEmpty() ? "" : ", "));
            RETURN_IF_ERROR(
                name.IsEmpty() ? text.AppendAll({"<", address.text, ">"})
                               : AppendMailbox(text, name.View(), address.text, options_.codePage));
        }
    }
    return 0;
}

int MessageParser::DecodeName(ByteString& out, const Address& address) const {
    return DecodeDisplayName(out, address.name.TextOrEmpty(),
                             [this](ByteString& decoded, std::string_view words) {
                                 return DecodeWords(decoded, words);
                             });
}

int MessageParser::ParseRecipients(const ImapValue& list, int kind) {
    for (ImapCursor members(list); const ImapValue member = members.Next();) {
        if (const Address address(member); !address.marksGroup) {
            ByteString name;
            RETURN_IF_ERROR(DecodeName(name, address));
            name.StripChar('\'');
            RETURN_IF_ERROR(message_.recipients.Add(address.text, name.View(), {}, kind));
        }
    }
    return 0;
}

// --- The structure ---

int MessageParser::ParseBodyStructure(const ImapValue& structure) {
    message_.hasStructure = true;
    message_.isSinglePart = !IsMultipart(structure);
    message_.parts.clear();
    if (!message_.isSinglePart) {
        RETURN_IF_ERROR(message_.contentType.Assign("multipart/" + SubtypeOfMultipart(structure)));
        return ParseChildren(structure, "");
    }
    ImapCursor fields(structure);
    ImapPart part;
    ImapValue parameters;
    RETURN_IF_ERROR(ParseBasicFields(fields, part, parameters));
    message_.contentType = std::move(part.contentType);
    message_.contentEncoding = std::move(part.contentEncoding);
    message_.charset = std::move(part.charset);
    message_.size = message_.bodySize = part.size;
    return 0;
}

int MessageParser::ParseChildren(const ImapValue& multipart, const std::string& idPrefix) {
    const std::string subtype = SubtypeOfMultipart(multipart);
    ImapCursor children(multipart);
    int number = 0;
    for (ImapValue child; (child = children.Next()).IsList();) {
        RETURN_IF_ERROR(ParseBodyPart(child, idPrefix + std::to_string(++number), subtype));
    }
    return 0;
}

int MessageParser::ParseBodyPart(const ImapValue& structure, const std::string& id,
                                 std::string_view mode) {
    if (IsMultipart(structure)) {
        return ParseChildren(structure, id + ".");
    }
    ImapCursor fields(structure);
    ImapPart part;
    ImapValue parameters;
    RETURN_IF_ERROR(part.id.Assign(id));
    RETURN_IF_ERROR(part.multipartMode.Assign(mode));
    RETURN_IF_ERROR(ParseBasicFields(fields, part, parameters));
    const bool isMessage = part.contentType.Equals("message/rfc822");
    fields.Skip(isMessage ? 1 : 0);  // the envelope
    const ImapValue embedded = isMessage ? fields.Next() : ImapValue();
    fields.Skip(isMessage || part.contentType.StartsWith("text/") ? 2 : 1);  // lines, MD5
    const ImapValue disposition = fields.Next();
    RETURN_IF_ERROR(part.disposition.Assign(disposition.IsNil() ? "" : disposition.raw));
    RETURN_IF_ERROR(isMessage ? 0 : ChooseFilename(parameters, disposition, part.filename));
    message_.parts.push_back(std::move(part));
    return embedded.IsList() ? ParseBodyPart(embedded, IsMultipart(embedded) ? id : id + ".1", mode)
                             : 0;
}

int MessageParser::ChooseFilename(const ImapValue& parameters, const ImapValue& disposition,
                                  ByteString& filename) const {
    RETURN_IF_ERROR(FindName(parameters, "name", filename));
    if (filename.IsEmpty() || !options_.usesNameParameter) {
        ByteString found;
        RETURN_IF_ERROR(FindName(ParametersOf(disposition), "filename", found));
        filename = found.IsEmpty() ? std::move(filename) : std::move(found);
    }
    return 0;
}

// The forms of RFC 2231 go before the plain one, which is there for old readers.
int MessageParser::FindName(const ImapValue& list, const char* name, ByteString& value) const {
    ByteString header;
    for (ImapCursor pairs(list); const ImapValue parameter = pairs.Next();) {
        RETURN_IF_ERROR(header.AppendAll({"; ", parameter.Text(), "="}));
        RETURN_IF_ERROR(AppendQuotedString(header, pairs.Next().TextOrEmpty()));
    }
    if (options_.decodesWords) {
        return FindDecodedParameter(header.View(), name, options_.codePage, value);
    }
    const ImapValue plain = ImapFindListValue(list, name);
    const ImapValue written = plain ? plain : ImapFindListValue(list, std::string(name) + "*");
    return written ? value.Assign(written.TextOrEmpty()) : 0;
}

}  // namespace

int ParseImapMessage(const ImapValue& items, const ImapParseOptions& options,
                     ImapMessage& message) {
    MessageParser parser(options, message);
    for (ImapCursor pairs(items); const ImapValue name = pairs.Next();) {
        RETURN_IF_ERROR(parser.ParseItem(name, pairs.Next()));
    }
    return 0;
}
