#include "bench/EdiInput.h"

#include <cstdio>

namespace {

// The number with leading zeros.
std::string Padded(std::size_t number, int width) {
    char text[32];
    std::snprintf(text, sizeof text, "%0*zu", width, number);
    return text;
}

}  // namespace

std::string MakeX12(std::size_t size) {
    std::string out =
        "ISA*00*          *00*          *ZZ*SENDER         *ZZ*RECEIVER       "
        "*260709*1200*^*00501*000000001*0*P*:~\r\n"
        "GS*HC*SENDER*RECEIVER*20260709*1200*1*X*005010X222A1~\r\n";
    std::size_t transactions = 0;
    while (out.size() < size) {
        const std::string number = Padded(++transactions, 4);
        std::size_t segments = 4;
        out += "ST*837*" + number + "*005010X222A1~\r\nBHT*0019*00*" + number +
               "*20260709*1200*CH~\r\nHL*1**20*1~\r\n";
        for (int claim = 1; claim <= 50; ++claim) {
            const std::string id = Padded(transactions * 100 + claim, 9);
            out += "HL*" + std::to_string(claim + 1) +
                   "*1*22*0~\r\n"
                   "SBR*P*18*GRP" +
                   id +
                   "******MB~\r\n"
                   "NM1*IL*1*DOE" +
                   id + "*JANE*Q***MI*" + id +
                   "A~\r\n"
                   "N3*236 N MAIN ST*APT 5~\r\nN4*MIAMI*FL*33413~\r\nDMG*D8*19430501*F~\r\n"
                   "NM1*PR*2*KEY INSURANCE COMPANY*****PI*999996666~\r\n"
                   "CLM*" +
                   id +
                   "*150.25***11:B:1*Y*A*Y*I~\r\n"
                   "HI*BK:0340*BF:V7389~\r\nLX*1~\r\n"
                   "SV1*HC:99213:25*75.10*UN*1***1~\r\nDTP*472*D8*20260703~\r\n"
                   "REF*6R*" +
                   id + "~\r\n";
            segments += 13;
        }
        out += "SE*" + std::to_string(segments) + "*" + number + "~\r\n";
    }
    return out + "GE*" + std::to_string(transactions) + "*1~\r\nIEA*1*000000001~\r\n";
}

std::string MakeEdifact(std::size_t size) {
    std::string out =
        "UNA:+.? '\r\nUNB+UNOC:3+4012345000009:14+4012345000016:14+260709:1200+1'\r\n";
    std::size_t messages = 0;
    while (out.size() < size) {
        const std::string number = std::to_string(++messages);
        std::size_t segments = 7;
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
            out += "OBX|" + std::to_string(line) + "|NM|" + std::to_string(2000 + line) +
                   "-3^CHOLESTEROL \\T\\ MORE^LN||" + std::to_string(150 + line) +
                   ".5|mg/dL|100-200|N|||F|||20260709080000\r";
        }
    }
    return out;
}
