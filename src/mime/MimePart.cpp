#include "mime/MimePart.h"

#include <initializer_list>

#include "mime/headers/EncodedWordWriter.h"
#include "mime/headers/HeaderFolding.h"

namespace {

struct Parameter {
    std::string_view name;
    std::string_view value;
};

// What is empty is left out, and without a main value the whole line.
struct LineWriter {
    int Write(std::string_view start, std::string_view mainValue,
              std::initializer_list<Parameter> parameters = {}, std::string_view further = {}) {
        if (mainValue.empty()) {
            return 0;
        }
        RETURN_IF_ERROR(out.Append(start));
        RETURN_IF_ERROR(AppendHeaderText(out, mainValue));
        for (const auto& [name, value] : parameters) {
            if (!value.empty()) {
                RETURN_IF_ERROR(out.AppendChar(';'));
                RETURN_IF_ERROR(WriteHeaderParameter(out, name, value, japanese, charset));
            }
        }
        RETURN_IF_ERROR(out.Append(further.empty() ? "" : "; "));
        RETURN_IF_ERROR(AppendHeaderText(out, further));
        return out.Append("\r\n");
    }

    ByteString& out;
    bool japanese;
    std::string_view charset;
};

}  // namespace

int MimePart::BuildHeaders(bool japanese, std::string_view charset) {
    headers.Recycle();
    LineWriter lines{headers, japanese, charset};
    RETURN_IF_ERROR(lines.Write("Content-Type: ", contentType.View(), {{"name", name.View()}},
                                contentTypeAttr.View()));
    RETURN_IF_ERROR(lines.Write("Content-Id: ", contentId.View()));
    RETURN_IF_ERROR(lines.Write("Content-Disposition: ", contentDisposition.View(),
                                {{"name", name.View()}, {"filename", filename.View()}},
                                contentDispositionAttr.View()));
    return lines.Write("Content-Transfer-Encoding: ", TransferEncodingName(encoding));
}
