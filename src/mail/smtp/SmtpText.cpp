#include "mail/smtp/SmtpText.h"

#include <algorithm>

namespace {

std::size_t FindOutsideQuotes(std::string_view text, char sought) {
    bool quoted = false;
    for (std::size_t at = 0; at < text.size(); ++at) {
        if (quoted && text[at] == '\\') {
            ++at;
        } else if (text[at] == '"') {
            quoted = !quoted;
        } else if (!quoted && text[at] == sought) {
            return at;
        }
    }
    return text.npos;
}

}  // namespace

SmtpReplyLine::SmtpReplyLine(std::string_view line)
    : text(line.substr(std::min<std::size_t>(4, line.size()))) {
    const bool continues = line.size() > 3 && line[3] == '-';
    isPreliminary = !continues && line.starts_with('1');
    kind = continues || isPreliminary ? Kind::NotFinal
           : line.starts_with('2')    ? Kind::Done
           : line.starts_with('3')    ? Kind::WantsMore
                                      : Kind::Refused;
}

std::string ReversePath(std::string_view from, std::string_view returnPath) {
    from.remove_prefix(from.starts_with('<') ? 1 : 0);
    if (from.starts_with('\a')) {
        return std::string(from.substr(1));
    }
    if (!returnPath.empty()) {
        const bool hasBrackets = returnPath.starts_with('<') && returnPath.ends_with('>');
        return hasBrackets ? std::string(returnPath) : "<" + std::string(returnPath) + ">";
    }
    if (const std::size_t start = FindOutsideQuotes(from, '<'); start != from.npos) {
        from.remove_prefix(start + 1);
    }
    return "<" + std::string(from.substr(0, FindOutsideQuotes(from, '>'))) + ">";
}

// Some servers take a lone LF or CR for the end of that line.
bool HasEndOfDataLine(std::string_view body) {
    for (std::size_t at = 0; (at = body.find('.', at)) != body.npos; ++at) {
        const bool startsLine = at == 0 || body[at - 1] == '\n';
        const bool endsLine = at + 1 == body.size() || body[at + 1] == '\r' || body[at + 1] == '\n';
        if (startsLine && endsLine) {
            return true;
        }
    }
    return false;
}

int AppendWithCrLf(ByteString& out, std::string_view text) {
    RETURN_IF_ERROR(out.Reserve(out.Length() + std::ssize(text)));
    std::size_t start = 0;
    std::size_t cr = text.find('\r');
    std::size_t lf = text.find('\n');
    for (std::size_t end = 0; (end = std::min(cr, lf)) != text.npos;) {
        RETURN_IF_ERROR(out.Append(text.substr(start, end - start)));
        RETURN_IF_ERROR(out.Append("\r\n"));
        start = end + (end == cr && lf == cr + 1 ? 2 : 1);
        cr = cr < start ? text.find('\r', start) : cr;
        lf = lf < start ? text.find('\n', start) : lf;
    }
    return out.Append(text.substr(start));
}
