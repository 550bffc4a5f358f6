#include "mail/imap/ImapMessage.h"

#include "mime/headers/CodePages.h"
#include "mime/headers/EncodedWords.h"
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

ImapValue FindInDisposition(const ImapValue& disposition, std::string_view key) {
    for (ImapCursor members(disposition); const ImapValue member = members.Next();) {
        if (const ImapValue value = ImapFindListValue(member, key); !value.TextOrEmpty().empty()) {
            return value;
        }
    }
    return {};
}

class MessageParser {
public:
    MessageParser(const ImapParseOptions& options, ImapMessage& message)
        : options_(options), message_(message) {}

    int ParseItem(const ImapValue& name, const ImapValue& value);

private:
    int DecodeWords(ByteString& text) const {
        return options_.decodesWords ? DecodeEncodedWords(text, options_.codePage) : 0;
    }
    int ParseEnvelope(const ImapValue& envelope);
    int ParseAddressList(const ImapValue& list, ByteString& text) const;
    int AppendDisplayName(const ImapValue& name, ByteString& text) const;
    int ParseRecipients(const ImapValue& list, int kind);
    int ParseBodyStructure(const ImapValue& structure);
    int ParseChildren(const ImapValue& multipart, const std::string& idPrefix);
    int ParseBodyPart(const ImapValue& structure, const std::string& id, std::string_view mode);
    int ChooseFilename(const ImapValue& parameters, const ImapValue& disposition,
                       ByteString& filename) const;

    const ImapParseOptions& options_;
    ImapMessage& message_;
};

struct Address {
    explicit Address(const ImapValue& value) {
        ImapCursor fields(value);
        name = fields.Next();
        fields.Skip(1);
        const ImapValue mailbox = fields.Next();
        const ImapValue host = fields.Next();
        marksGroup = !host || host.IsNil();
        text = mailbox.TextOrEmpty() + "@" + host.Text();
    }

    ImapValue name;
    std::string text;
    bool marksGroup;
};

// The seven fields that every single part starts with.
int ParseBasicFields(ImapCursor& fields, ImapPart& part, ImapValue& parameters) {
    const std::string type = LowerCased(fields.Next().Text());
    RETURN_IF_ERROR(part.contentType.AppendAll({type, "/", LowerCased(fields.Next().Text())}));
    parameters = fields.Next();
    RETURN_IF_ERROR(part.parameters.Assign(parameters.raw));
    RETURN_IF_ERROR(part.charset.Assign(ImapFindListValue(parameters, "CHARSET").TextOrEmpty()));
    RETURN_IF_ERROR(part.contentId.Assign(fields.Next().TextOrEmpty()));
    fields.Skip(1);
    RETURN_IF_ERROR(part.contentEncoding.Assign(LowerCased(fields.Next().Text())));
    part.size = fields.Next().Number();
    return 0;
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
    const std::string subject = fields.Next().TextOrEmpty();
    message_.subject.Clear();
    RETURN_IF_ERROR(options_.japanese ? DecodeIso2022JpWords(message_.subject, subject)
                                      : message_.subject.Assign(subject));
    RETURN_IF_ERROR(DecodeWords(message_.subject));
    for (ByteString* text : {&message_.from, &message_.sender, &message_.replyTo}) {
        RETURN_IF_ERROR(ParseAddressList(fields.Next(), *text));
    }
    for (int kind = 0; kind < kRecipientKinds; ++kind) {
        RETURN_IF_ERROR(ParseRecipients(fields.Next(), kind));
    }
    RETURN_IF_ERROR(message_.inReplyTo.Assign(fields.Next().TextOrEmpty()));
    RETURN_IF_ERROR(DecodeWords(message_.inReplyTo));
    return message_.idHeader.Assign(fields.Next().TextOrEmpty());
}

int MessageParser::ParseAddressList(const ImapValue& list, ByteString& text) const {
    text.Clear();
    for (ImapCursor members(list); const ImapValue member = members.Next();) {
        if (const Address address(member); !address.marksGroup) {
            RETURN_IF_ERROR(text.Append(text.IsEmpty() ? "" : ", "));
            RETURN_IF_ERROR(address.name.IsNil() ? 0 : AppendDisplayName(address.name, text));
            RETURN_IF_ERROR(text.AppendAll({"<", address.text, ">"}));
        }
    }
    return DecodeWords(text);
}

int MessageParser::AppendDisplayName(const ImapValue& name, ByteString& text) const {
    if (!options_.japanese) {
        return text.AppendAll({name.AsWritten(), " "});
    }
    ByteString decoded;
    RETURN_IF_ERROR(DecodeIso2022JpWords(decoded, name.AsWritten()));
    const std::string_view quote = decoded.StartsWith("\"") ? "" : "\"";
    return text.AppendAll({quote, decoded.View(), quote, " "});
}

int MessageParser::ParseRecipients(const ImapValue& list, int kind) {
    for (ImapCursor members(list); const ImapValue member = members.Next();) {
        if (const Address address(member); !address.marksGroup) {
            ByteString name(address.name.TextOrEmpty());
            name.StripChar('\'');
            RETURN_IF_ERROR(DecodeWords(name));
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
    RETURN_IF_ERROR(filename.Assign(ImapFindListValue(parameters, "NAME").TextOrEmpty()));
    if (filename.IsEmpty() || !options_.usesNameParameter) {
        const ImapValue plain = FindInDisposition(disposition, "FILENAME");
        ByteString found((plain ? plain : FindInDisposition(disposition, "FILENAME*")).Text());
        if (int source = kNoCodePage; !plain && options_.decodesWords) {
            RETURN_IF_ERROR(DecodeRfc2231Value(found, options_.codePage, source));
        }
        if (!found.IsEmpty()) {
            filename = std::move(found);
        }
    }
    return DecodeWords(filename);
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
