#include "net/CommandLine.h"

#include <new>

CommandLine::CommandLine(std::string_view command, std::string_view argument,
                         std::size_t secretStart) {
    if (bytes_.AppendAll({command, argument.empty() ? "" : " ", argument, "\r\n"}) != 0) {
        throw std::bad_alloc();  // as ByteString does: an empty line would pass for the command
    }
    const std::string_view line = Bytes().substr(0, Bytes().size() - 2);
    masked_ = line.substr(0, secretStart);
    masked_.resize(line.size(), '*');
    masked_ += "\r\n";
}
