/*
 * Builds synthetic X12, EDIFACT and HL7 text by appending whole transactions or messages until the
 * text has reached the asked size. The result is therefore usually somewhat longer than asked, as
 * nothing is cut and the X12 and EDIFACT trailers come on top. Counters kept along the way fill
 * the segment and message counts of the trailers, so the totals agree with the content. Nothing is
 * random: the same size gives the same text.
 */
#include "bench/EdiInput.h"

#include <cstdio>

namespace {

// The number with leading zeros.
std::string Padded(std::size_t number, int width) {
    char text[32];
    // The asterisk takes the width from the arguments, so Padded(7, 6) gives "000007". The width
    // is a minimum: a longer number keeps its digits.
    std::snprintf(text, sizeof text, "%0*zu", width, number);
    return text;
}

}  // namespace

std::string MakeX12(std::size_t size) {
    // X12 fixes the widths of the ISA elements, so the blanks must stay. The control numbers
    // 000000001 here and 1 in GS return in IEA and GE at the end.
    std::string out =
        "ISA*00*          *00*          *ZZ*SENDER         *ZZ*RECEIVER       "
        "*260709*1200*U*00401*000000001*0*P*:~\r\n"
        "GS*PO*SENDER*RECEIVER*20260709*1200*1*X*004010~\r\n";
    std::size_t transactions = 0;
    // The size is looked at between transactions only. A size no greater than the header's length
    // gives an envelope with no transaction and GE*0.
    while (out.size() < size) {
        const std::string number = Padded(++transactions, 6);
        // The segments outside the loop: ST, BEG, REF, N1, N3, N4, CTT and SE. With three for each
        // of the 100 lines, SE reports 308. A segment added to the text must be counted here too.
        std::size_t segments = 8;
        out += "ST*850*" + number + "~\r\nBEG*00*SA*PO" + number +
               "**20260709~\r\nREF*DP*038*DEPARTMENT~\r\n"
               "N1*ST*ACME STORES 42*92*0042~\r\nN3*236 N MAIN ST*DOCK 5~\r\n"
               "N4*MIAMI*FL*33413*US~\r\n";
        for (int line = 1; line <= 100; ++line) {
            // Steps of 100 keep the article numbers distinct: transaction 1 has 000000101 to
            // 000000200, and transaction 2 goes on with 000000201.
            const std::string id = Padded(transactions * 100 + line, 9);
            out += "PO1*" + std::to_string(line) + "*" + std::to_string(line * 3) +
                   "*EA*12.75**VN*" + id + "~\r\nPID*F****ARTICLE " + id +
                   " IN A BOX~\r\nN1*BY*BUYER OF " + id + "*92*0043~\r\n";
            segments += 3;
        }
        out += "CTT*100~\r\nSE*" + std::to_string(segments) + "*" + number + "~\r\n";
    }
    return out + "GE*" + std::to_string(transactions) + "*1~\r\nIEA*1*000000001~\r\n";
}

std::string MakeEdifact(std::size_t size) {
    // UNA declares the separators that the rest uses, among them the question mark as release
    // character and the apostrophe as segment end.
    std::string out =
        "UNA:+.? '\r\nUNB+UNOC:3+4012345000009:14+4012345000016:14+260709:1200+1'\r\n";
    std::size_t messages = 0;
    while (out.size() < size) {
        const std::string number = std::to_string(++messages);
        // UNH, BGM, DTM, two NAD, UNS and UNT. Four more for each of the 100 lines make UNT report
        // 407.
        std::size_t segments = 7;
        // The "?+" in the supplier's name is an escaped plus sign, so a reader has to undo the
        // escape rather than split the element there.
        out += "UNH+" + number + "+ORDERS:D:96A:UN:EAN008'\r\nBGM+220+" + number +
               "+9'\r\nDTM+137:20260709:102'\r\nNAD+BY+4012345000009::9'\r\n"
               "NAD+SU+4012345000016::9++SUPPLIER ?+ SONS+12 MAIN STREET+TOWN++12345+DE'\r\n";
        for (int line = 1; line <= 100; ++line) {
            const std::string id = Padded(messages * 1000 + line, 8);
            out += "LIN+" + std::to_string(line) + "++40123" + id + ":EN'\r\nIMD+F++:::ARTICLE " +
                   id + " IN A BOX'\r\nQTY+21:" + std::to_string(line * 3) +
                   ":PCE'\r\nPRI+AAA:12.50::::PCE'\r\n";
            segments += 4;
        }
        out += "UNS+S'\r\nUNT+" + std::to_string(segments) + "+" + number + "'\r\n";
    }
    return out + "UNZ+" + std::to_string(messages) + "+1'\r\n";
}

std::string MakeHl7(std::size_t size) {
    std::string out;
    // HL7 messages simply follow one another without an envelope, so a size of zero gives an empty
    // string. Each has 16 segments, MSH, PID, ORC, OBR and twelve OBX, that end in a bare carriage
    // return.
    for (std::size_t message = 1; out.size() < size; ++message) {
        const std::string id = Padded(message, 8);
        out += "MSH|^~\\&|LAB|HOSPITAL|EHR|CLINIC|20260709120000||ORU^R01|" + id +
               "|P|2.3\rPID|1||" + id +
               "^^^HOSPITAL^MR||DOE^JANE^Q^^MRS||19430501|F|||"
               "236 N MAIN ST^APT 5^MIAMI^FL^33413||(305)555-0142\r"
               "ORC|RE|" +
               id + "|" + id +
               "||CM\r"
               "OBR|1|" +
               id + "|" + id + "|24331-1^LIPID PANEL^LN|||20260709080000\r";
        for (int line = 1; line <= 12; ++line) {
            // The text sent is \T\, the HL7 escape for an ampersand, so the reader has an escape
            // to resolve in each result.
            out += "OBX|" + std::to_string(line) + "|NM|" + std::to_string(2000 + line) +
                   "-3^CHOLESTEROL \\T\\ MORE^LN||" + std::to_string(150 + line) +
                   ".5|mg/dL|100-200|N|||F|||20260709080000\r";
        }
    }
    return out;
}
