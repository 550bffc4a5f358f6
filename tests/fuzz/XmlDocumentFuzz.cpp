// Files that claim to be documents: each is refused or gives a tree whose walk ends.
#include <sys/mman.h>
#include <unistd.h>

#include <cstdlib>

#include "xml/XmlReader.h"
#include "xml/XmlTestTools.h"

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    static const int file = memfd_create("document", 0);
    static const std::string path = "/proc/self/fd/" + std::to_string(file);
    if (ftruncate(file, 0) != 0 || pwrite(file, data, size, 0) != static_cast<ssize_t>(size)) {
        return 0;
    }
    XmlReader reader;
    if (reader.LoadDomFile(path) != 0) {
        return 0;
    }
    // No element is reached twice, and the name of each is in the file.
    if (OutlineOf(reader.Parser(), 100 * size + 100).size() > 100 * size) {
        std::abort();
    }
    (void)reader.SetXPath("/[1]/[last()]/..");
    (void)reader.Parser().RemoveChildren(0);
    (void)OutlineOf(reader.Parser());
    return 0;
}
