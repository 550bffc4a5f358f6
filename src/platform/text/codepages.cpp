#include "platform/text/codepages.h"

#include <atomic>
#include <cerrno>
#include <cstdio>
#include <cstring>
#include <list>
#include <mutex>

#include <iconv.h>

#include "platform/system.h"
#include "platform/text/multibyte.h"
#include "platform/text/utf8.h"

namespace platform {

namespace {

// Pages that iconv doesn't know as "CP" and their number.
constexpr struct {
    std::uint32_t codePage;
    const char* name;
    const char* writer = nullptr;  // null: the same
} kPageNames[] = {
    {37, "IBM037"},
    {38, "IBM038"},
    {708, "ASMO-708"},
    {951, "BIG5-HKSCS"},
    {10000, "MACINTOSH"},
    {10001, "SHIFT_JIS"},
    {10002, "BIG5"},
    {10003, "EUC-KR"},
    {10007, "MAC-CYRILLIC"},
    {10008, "EUC-CN"},
    {10017, "MAC-UK"},
    {10021, "TIS-620"},
    {10029, "MAC-CENTRALEUROPE"},
    {10079, "MAC-IS"},
    {12000, "UTF-32LE"},
    {12001, "UTF-32BE"},
    {20002, "BIG5"},
    {20105, "ISO_646.IRV:1991"},
    {20106, "DIN_66003"},
    {20107, "SEN_850200_B"},
    {20108, "NS_4551-1"},
    {20261, "T.61-8BIT"},
    {20269, "ISO_6937"},
    {20273, "IBM273"},
    {20277, "IBM277"},
    {20278, "IBM278"},
    {20280, "IBM280"},
    {20284, "IBM284"},
    {20285, "IBM285"},
    {20290, "IBM290"},
    {20297, "IBM297"},
    {20420, "IBM420"},
    {20423, "IBM423"},
    {20424, "IBM424"},
    {20833, "IBM933"},  // 833 is its single-byte half
    {20838, "IBM9030"},
    {20866, "KOI8-R"},
    {20871, "IBM871"},
    {20880, "IBM880"},
    {20905, "IBM905"},
    {20932, "EUC-JP"},
    {20936, "EUC-CN"},
    {20949, "CP949", "EUC-KR"},  // so much mail has more than EUC-KR
    {21025, "IBM1025"},
    {21866, "KOI8-U"},
    {28592, "ISO-8859-2"},
    {28593, "ISO-8859-3"},
    {28594, "ISO-8859-4"},
    {28595, "ISO-8859-5"},
    {28596, "ISO-8859-6"},
    {28597, "ISO-8859-7"},
    {28598, "ISO-8859-8"},
    {28599, "ISO-8859-9"},
    {28600, "ISO-8859-10"},
    {28603, "ISO-8859-13"},
    {28604, "ISO-8859-14"},
    {28605, "ISO-8859-15"},
    {28606, "ISO-8859-16"},
    {38598, "ISO-8859-8"},
    // Mail in these pages often has half-width katakana, which only the third revision reads; but
    // few receivers would understand all that it writes.
    {50220, "ISO-2022-JP-3", "ISO-2022-JP"},
    {50221, "ISO-2022-JP-3", "ISO-2022-JP"},
    {50222, "ISO-2022-JP-3", "ISO-2022-JP"},
    {50225, "ISO-2022-KR"},
    {50227, "ISO-2022-CN"},
    {51932, "EUC-JP"},
    {51936, "EUC-CN"},
    {51949, "CP949", "EUC-KR"},
    {54936, "GB18030"},
    {65000, "UTF-7"},
};

class Converter {
public:
    Converter(const char* to, const char* from) : handle_(iconv_open(to, from)) {
        if (!IsOpen()) {
            SetError(FromErrno(errno));
        }
    }
    ~Converter() {
        if (IsOpen()) {
            iconv_close(handle_);
        }
    }
    Converter(const Converter&) = delete;
    Converter& operator=(const Converter&) = delete;

    bool IsOpen() const { return handle_ != reinterpret_cast<iconv_t>(-1); }

    // Converts up to the end or to the first character that has no counterpart, and returns what
    // is left. `put` takes the bytes of the result piece by piece.
    template <typename Put>
    std::string_view Convert(std::string_view in, const Put& put) {
        char* from = const_cast<char*>(in.data());
        std::size_t left = in.size();
        while (Step(&from, &left, put) == E2BIG) {
        }
        return in.substr(in.size() - left);
    }

    // Ends the text: some pages return to their first state, others hold a character back.
    template <typename Put>
    void Finish(const Put& put) {
        Step(nullptr, nullptr, put);
    }

    // Whether the last conversion stopped at a character that the end of the text cuts short.
    bool WasCutShort() const { return error_ == EINVAL; }

private:
    template <typename Put>
    int Step(char** from, std::size_t* left, const Put& put) {
        char piece[1024];
        char* to = piece;
        std::size_t room = sizeof(piece);
        const bool failed = iconv(handle_, from, left, &to, &room) == static_cast<std::size_t>(-1);
        error_ = failed ? errno : 0;
        put(std::string_view(piece, static_cast<std::size_t>(to - piece)));
        return error_;
    }

    iconv_t handle_;
    int error_ = 0;
};

// Hands the UTF-16 units in the bytes of a conversion's result to `out`.
auto PutUnits(Utf16Output& out) {
    return [&out](std::string_view bytes) {
        for (std::size_t at = 0; at + 1 < bytes.size(); at += sizeof(char16_t)) {
            char16_t unit = 0;
            std::memcpy(&unit, bytes.data() + at, sizeof(unit));
            out.Put(unit);
        }
    };
}

std::string_view AsBytes(std::u16string_view units) {
    return {reinterpret_cast<const char*>(units.data()), units.size() * sizeof(char16_t)};
}

// Asks for each byte by itself. False when one of them is only a part of something longer.
bool ReadSingleBytes(Converter& converter, std::array<char16_t, 256>& units) {
    for (std::size_t value = 0; value < units.size(); ++value) {
        const char byte = static_cast<char>(value);
        char16_t unit[4] = {kReplacement};
        Utf16Output out(unit, std::size(unit));
        const bool converted = converter.Convert({&byte, 1}, PutUnits(out)).empty();
        if (!converted && converter.WasCutShort()) {
            return false;
        }
        converter.Finish(PutUnits(out));
        if (converted && out.Finish() != 1) {
            return false;
        }
        units[value] = unit[0];
    }
    return true;
}

constexpr bool IsWindowsPage(std::uint32_t codePage) {
    return codePage >= 1250 && codePage <= 1258;
}

// Hebrew and Vietnamese texts write some letters as a letter and a mark, which a map cannot.
constexpr bool SplitsLetters(std::uint32_t codePage) {
    return codePage == 1255 || codePage == 1258;
}

void NamePage(std::uint32_t codePage, SystemPage& page) {
    page.codePage = codePage;
    std::snprintf(page.reader, sizeof(page.reader), "CP%u", codePage);
    const char* writer = page.reader;
    for (const auto& row : kPageNames) {
        if (row.codePage == codePage) {
            std::snprintf(page.reader, sizeof(page.reader), "%s", row.name);
            writer = row.writer != nullptr ? row.writer : row.name;
        }
    }
    std::snprintf(page.writer, sizeof(page.writer), "%s", writer);
}

bool LoadPage(std::uint32_t codePage, SystemPage& page) {
    NamePage(codePage, page);
    Converter converter("UTF-16LE", page.reader);
    if (!converter.IsOpen()) {
        return false;
    }
    std::array<char16_t, 256> units{};
    page.readsByMap = ReadSingleBytes(converter, units);
    page.writesByMap = page.readsByMap && !SplitsLetters(codePage);
    for (std::size_t byte = 0; byte < units.size() && IsWindowsPage(codePage); ++byte) {
        if (units[byte] == kReplacement) {
            units[byte] = static_cast<char16_t>(byte);
        }
    }
    page.map = SingleByteMap(units);
    if (!page.writesByMap) {
        // An open conversion keeps its module loaded: a stranger's header can change the charset
        // with every word. Our caller's lock guards the list.
        static std::list<Converter> keptOpen;
        keptOpen.emplace_back("UTF-16LE", page.reader);
    }
    return true;
}

// Opening a conversion loads a module each time that threads use several pages in turn, which
// takes a thousand times longer than converting a short text. So each page is asked once for its
// map. The places outnumber the pages that iconv has numbers for.
constinit SystemPage knownPages[256]{};
constinit std::atomic<std::size_t> knownCount{0};  // entries below it never change again
constinit std::mutex loading;

const SystemPage* FindKnownPage(std::uint32_t codePage) {
    const std::size_t count = knownCount.load(std::memory_order_acquire);
    for (std::size_t at = 0; at < count; ++at) {
        if (knownPages[at].codePage == codePage) {
            return &knownPages[at];
        }
    }
    return nullptr;
}

// Half-width katakana U+FF61 to U+FF9F in full width, for pages that have only these.
constexpr char16_t kFullWidthKatakana[] =
    u"。「」、・ヲァィゥェォャュョッーアイウエオカキクケコサシスセソタチツテトナニヌネノ"
    u"ハヒフヘホマミムメモヤユヨラリルレロワン゛゜";
static_assert(std::size(kFullWidthKatakana) - 1 == 0xFF9F - 0xFF61 + 1);

bool ReadShiftJisPair(std::string_view pair, Utf16Output& out) {
    const SystemPage* page = pair.empty() ? nullptr : FindSystemPage(kShiftJis);
    if (page == nullptr) {
        return false;
    }
    Converter converter("UTF-16LE", page->reader);
    return converter.IsOpen() && converter.Convert(pair, PutUnits(out)).empty();
}

char16_t SubstituteFor(char16_t unit) {
    return unit >= 0xFF61 && unit <= 0xFF9F ? kFullWidthKatakana[unit - 0xFF61] : u'?';
}

}  // namespace

const SystemPage* FindSystemPage(std::uint32_t codePage) {
    if (const SystemPage* page = FindKnownPage(codePage)) {
        return page;
    }
    const std::lock_guard lock(loading);
    if (const SystemPage* page = FindKnownPage(codePage)) {
        return page;
    }
    const std::size_t count = knownCount.load(std::memory_order_relaxed);
    if (count == std::size(knownPages)) {
        SetError(kInvalidParameter);
        return nullptr;
    }
    if (!LoadPage(codePage, knownPages[count])) {
        return nullptr;
    }
    knownCount.store(count + 1, std::memory_order_release);
    return &knownPages[count];
}

bool ReadSystemPage(const SystemPage& page, std::string_view in, Utf16Output& out) {
    if (page.readsByMap) {
        page.map.ToUtf16(in, out);
        return true;
    }
    Converter converter("UTF-16LE", page.reader);
    if (!converter.IsOpen()) {
        return false;
    }
    UnknownCharacters unknown(page.codePage);
    for (;;) {
        const std::string_view rest = converter.Convert(in, PutUnits(out));
        unknown.Pass(in.substr(0, in.size() - rest.size()));
        in = rest;
        if (in.empty() || converter.WasCutShort()) {
            break;
        }
        unknown.Take(in);
        if (!ReadShiftJisPair(unknown.InShiftJis(), out)) {
            out.Put(kReplacement);
        }
    }
    if (!in.empty()) {
        out.Put(kReplacement);
    }
    converter.Finish(PutUnits(out));
    return true;
}

bool WriteSystemPage(const SystemPage& page, std::u16string_view in, ByteOutput& out) {
    if (page.writesByMap) {
        page.map.FromUtf16(in, out);
        return true;
    }
    Converter converter(page.writer, "UTF-16LE");
    if (!converter.IsOpen()) {
        return false;
    }
    const auto put = [&out](std::string_view bytes) { out.PutRun(bytes.data(), bytes.size()); };
    while (!in.empty()) {
        in = in.substr(in.size() - converter.Convert(AsBytes(in), put).size() / sizeof(char16_t));
        if (!in.empty()) {
            const char16_t substitute = SubstituteFor(in.front());
            if (!converter.Convert(AsBytes({&substitute, 1}), put).empty()) {
                converter.Convert(AsBytes(u"?"), put);
            }
            in.remove_prefix(1);
        }
    }
    converter.Finish(put);
    return true;
}

}  // namespace platform
