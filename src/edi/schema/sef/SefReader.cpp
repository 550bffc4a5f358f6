/*
 * Reads the whole file into memory and feeds it line by line to the parser that the latest section
 * header selected. The parsers fill `file_`, and transaction sets are built only after the last
 * line, so a line may name definitions that stand further down. Ids are views into `file_.text`,
 * which therefore must not change once parsing has begun.
 */
#include "edi/schema/sef/SefReader.h"

#include <algorithm>
#include <iterator>

#include "edi/schema/SchemaLoaders.h"
#include "runtime/encoder/CodecStream.h"
#include "runtime/text/TextHelpers.h"

int LoadSefSchema(SchemaLoad& load) {
    SefReader reader(load);
    RETURN_IF_ERROR(reader.ParseFile());
    return reader.BuildTransactionSets();
}

const SefReader::Section SefReader::kSections[] = {
    {"INI", &SefReader::ParseIniLine},      {"SETS", &SefReader::ParseSetEntry},
    {"SEGS", &SefReader::ParseSegmentLine}, {"COMS", &SefReader::ParseCompositeLine},
    {"ELMS", &SefReader::ParseElementLine}, {"CODES", &SefReader::ParseCodesLine},
};

int SefReader::ParseFile() {
    int lineNumber = 0;
    int code = ReadText();
    code = code != 0 ? code : ParseLines(lineNumber);
    // `lineNumber` was passed by reference so that the failing line is known here; it is 0 when
    // the file could not be read. The first error code is returned, whatever Fail gives back.
    if (code != 0 && load_.Owner() != nullptr) {
        const std::string reason = load_.Owner()->LastErrorText();
        const std::string number = std::to_string(lineNumber);
        (void)load_.Fail({"Error while parsing SEF file at line ", number, ": ", reason});
    }
    return code;
}

int SefReader::ReadText() {
    CodecFileStream stream;
    int code = stream.Open(load_.Path(), CodecAccess::Read);
    if (code == 0) {
        // The mark has to go before parsing, because ParseLines looks for the dot of a header in
        // the very first character of a line.
        PassByteOrderMark(stream);
    }
    // An empty block can mean the end or a failed read; the stream's error, asked for after the
    // loop, tells which.
    for (std::string_view block; code == 0 && !(block = stream.Peek()).empty();) {
        RETURN_IF_ERROR(file_.text.Append(block));
        stream.Consume(block.size());
    }
    code = code != 0 ? code : stream.Error();
    return code == 0 ? 0 : load_.ReportToOwner(code, CodecErrorText(code, load_.Path()));
}

int SefReader::ParseLines(int& lineNumber) {
    LineParser parse = nullptr;
    std::string_view text = file_.text.View();
    while (!text.empty()) {
        const bool isHeader = text[0] == '.';
        const std::string_view line = Trimmed(TakeUntil(text, '\n'));
        // Files written long ago may end with the end-of-file character of their time.
        if (text.empty() && line == "\x1A") {
            break;
        }
        // Blank and ignored lines count too, so that errors give the line's number in the file.
        ++lineNumber;
        if (isHeader) {
            parse = ParseSectionHeader(line);
        } else if (parse != nullptr && !line.empty()) {
            SefLineCursor cursor(line, lineNumber, load_.Owner());
            RETURN_IF_ERROR((this->*parse)(cursor));
        }
    }
    return 0;
}

SefReader::LineParser SefReader::ParseSectionHeader(std::string_view line) {
    // Relies on the line starting with a dot. When no blank is found, npos - 1 still lies beyond
    // the end, so the whole rest is taken.
    const std::string name = UpperCased(line.substr(1, line.find_first_of(" \t") - 1));
    for (const Section& section : kSections) {
        if (name == section.name) {
            return section.parse;
        }
    }
    // The texts that belong to a section: .TEXT,SETS
    const std::string_view subject = std::string_view(name).substr(std::max(name.size(), 4UL) - 4);
    const bool known =
        subject == "SETS" || subject == "SEGS" || subject == "COMS" || subject == "ELMS";
    return known && name.starts_with("TEXT") ? &SefReader::ParseTextLine : nullptr;
}

// RELEASE4010,,004 010,X,X12-004010: version 00401 and standard X12.
int SefReader::ParseIniLine(SefLineCursor& line) {
    (void)line.ReadUntil(',');
    (void)line.ReadUntil(',');
    const std::string_view release = Trimmed(line.ReadUntil(','));
    const std::string_view standard = Trimmed(line.ReadUntil(','));
    if (EqualsNoCase(standard, "X")) {
        file_.isEdifact = false;
    } else if (EqualsNoCase(standard, "UN")) {
        file_.isEdifact = true;
    }
    const std::size_t blank = std::min(release.find(' '), release.size());
    std::string_view second = Trimmed(release.substr(blank));
    second = second.substr(0, second.find(' '));
    file_.version = release.substr(0, blank);
    // With X, 004 010 is split into 004 and 010, and only 01 of the second part is added; with UN
    // that part is kept whole, so D 97A becomes D97A. The standard must be settled before this
    // line.
    file_.version += file_.isEdifact ? second : second.substr(0, 2);
    return 0;
}

// 98=ID,2,3
int SefReader::ParseElementLine(SefLineCursor& line) {
    // Without "=" the id takes up the whole line, and the missing data type then causes the error.
    const std::string_view id = line.ReadUntil('=');
    RETURN_IF_ERROR(line.Require(id, "Element number"));
    std::string_view type;
    std::string_view minLength;
    std::string_view maxLength;
    RETURN_IF_ERROR(line.ReadRequired("Element data type", type));
    RETURN_IF_ERROR(line.ReadExpected(","));
    RETURN_IF_ERROR(line.ReadRequired("Element min length", minLength));
    RETURN_IF_ERROR(line.ReadExpected(","));
    RETURN_IF_ERROR(line.ReadRequired("Element max length", maxLength));
    file_.elements.emplace(
        id, SefElementDef{ParseDataTypeName(type), ToInt(minLength), ToInt(maxLength)});
    return 0;
}

int SefReader::ParseCodesLine(SefLineCursor& line) {
    std::string_view element;
    RETURN_IF_ERROR(line.ReadRequired("Element number", element));
    RETURN_IF_ERROR(line.ReadExpected("="));
    SefCodeSet codes;
    RETURN_IF_ERROR(codes.Parse(line));
    // The line is parsed in full first, so a broken one fails the load even when an earlier line
    // for the element already counts.
    file_.codeSets.emplace(element, std::move(codes));
    return 0;
}

// Texts never reach the schema, but a file with a broken one is refused.
int SefReader::ParseTextLine(SefLineCursor& line) {
    RETURN_IF_ERROR(line.Require(line.ReadUntil(','), "WHERE the text is"));
    const std::string_view what = Trimmed(line.ReadUntil(','));
    RETURN_IF_ERROR(line.Require(what, "WHAT the text is"));
    // Only the characters are checked and no number is made, so one too long for an int passes.
    if (!std::all_of(what.begin(), what.end(), IsAsciiDigit)) {
        return line.ReportError(std::string(what) + " can not be parsed as integer");
    }
    return 0;
}
