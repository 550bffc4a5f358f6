/*
 * Writes the loaded sets as indented text, walking each tree from its top and appending to the
 * caller's buffer. Every level of loops moves the names two columns to the right, and the first
 * append that fails ends the walk with its code.
 */
#include "edi/schema/SchemaPrinting.h"

namespace {

int PrintNode(int indent, const SchemaNode& node, ByteString& out) {
    RETURN_IF_ERROR(out.AppendRepeat(indent, ' '));
    RETURN_IF_ERROR(out.Append(node.name));
    // A node without a limit shows its raw maximum, so an optional one may read N1Loop1[0,-1].
    RETURN_IF_ERROR(node.notUsed ? out.AppendStr("[NOT USED]")
                                 : out.AppendFormat("[%d,%d]", node.minOccurs, node.maxOccurs));
    RETURN_IF_ERROR(out.AppendStr("\r\n"));
    for (int i = 0; i < node.ChildCount(); ++i) {
        RETURN_IF_ERROR(PrintNode(indent + 2, *node.Child(i), out));
    }
    return 0;
}

}  // namespace

int PrintSchemas(const SchemaSet& schemas, ByteString& out) {
    for (int i = 0; i < schemas.Count(); ++i) {
        if (i > 0) {
            RETURN_IF_ERROR(out.AppendStr("\r\n------------------------------------------\r\n"));
        }
        const SchemaTransactionSet& set = schemas.At(i);
        RETURN_IF_ERROR(out.Append(set.name));
        RETURN_IF_ERROR(out.AppendStr("\r\n"));
        for (int child = 0; child < set.ChildCount(); ++child) {
            RETURN_IF_ERROR(PrintNode(2, *set.Child(child), out));
        }
    }
    return 0;
}
