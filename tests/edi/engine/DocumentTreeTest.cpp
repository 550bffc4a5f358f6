/*
 * Builds small documents in a DocumentTree and asks for nodes by path. MakeSegment turns short
 * texts into segments, and the fixture puts them in with the calls for containers, loops and
 * segments. Find resolves a path from the selected node and writes the result back as a full path
 * with positions, so that expectations are plain text. mode_ is handed over at each container
 * start and decides how much of the older document stays.
 */
#include "edi/engine/reader/DocumentTree.h"

#include <gtest/gtest.h>

#include "edi/engine/reader/EdiXPath.h"

namespace {

// "ST*850*0001"
EdiSegment MakeSegment(std::string_view text) {
    EdiSegment segment;
    std::size_t end = text.find('*');
    EXPECT_EQ(segment.SetTag(text.substr(0, end)), 0);
    // One element is taken in each round; ST*850 has one round, for 850, and then no more star is
    // found. A star at the end adds an empty element.
    while (end != std::string_view::npos) {
        text.remove_prefix(end + 1);
        end = text.find('*');
        EXPECT_EQ(segment.AddElement(text.substr(0, end)), 0);
    }
    return segment;
}

std::string PathOf(const DomNode* node) {
    ByteString path;
    if (node == nullptr) {
        // Makes a lookup that finds nothing comparable as text.
        return "none";
    }
    EXPECT_EQ(AppendPath(*node, path), 0);
    return "root" + std::string(path.View());
}

class DocumentTreeTest : public testing::Test {
protected:
    void Start(DomNodeKind kind, std::string_view header) {
        tree_.StartContainer(kind, MakeSegment(header), mode_);
    }
    void AddLoop(std::string_view name, std::string_view first) {
        tree_.StartLoop(name);
        tree_.AddSegment(MakeSegment(first));
        tree_.EndLoop();
    }
    void AddTransaction(std::string_view header) {
        Start(DomNodeKind::Transaction, header);
        tree_.AddSegment(MakeSegment("BEG*00*SA"));
        AddLoop("N1Loop1", "N1*BY*A/B Ltd");
        AddLoop("N1Loop1", "N1*ST*Second");
        AddLoop("N1Loop1", "N1*BY*Third");
        tree_.EndContainer(DomNodeKind::Transaction);
    }
    void AddInterchange(std::string_view controlNumber) {
        // The control number is the only element and so becomes ISA01, by which tests tell
        // interchanges apart.
        Start(DomNodeKind::Interchange, "ISA*" + std::string(controlNumber));
        Start(DomNodeKind::Group, "GS*PO");
        AddTransaction("ST*850*1");
        AddTransaction("ST*810*2");
        tree_.EndContainer(DomNodeKind::Group);
        tree_.EndContainer(DomNodeKind::Interchange);
    }
    std::string Find(std::string_view path) { return PathOf(ResolvePath(tree_, path)); }

    DocumentTree tree_;
    BuildDom mode_ = BuildDom::Document;
};

TEST_F(DocumentTreeTest, PathsFindNodes) {
    AddInterchange("1");
    // A step may give a name such as TX or the tag of the header, in upper or lower case, and
    // positions count from 1. With three N1Loop1 in a transaction, last()-3 comes to 0 and finds
    // nothing. The long number is 2 to the power of 64 plus 1, which would wrap round to 1 in 64
    // bits and find the first loop.
    static constexpr struct {
        const char* selected;
        const char* path;
        const char* found;
    } kCases[] = {
        {"/", "/", "root"},
        {"/", "/root", "root"},
        {"/", "/root/IX[1]", "root/IX[1]"},
        {"/", "/root[2]/IX[1]", "none"},
        {"/", "/ISA/GS/ST", "root/IX[1]/FG[1]/TX[1]"},
        {"/", "/ix[1]/fg[1]/tx[2]", "root/IX[1]/FG[1]/TX[2]"},
        {"/", "/IX/FG/TX[@ST01=810]", "root/IX[1]/FG[1]/TX[2]"},
        {"/", "/IX/FG/TX[ST01 = '810']", "root/IX[1]/FG[1]/TX[2]"},
        {"/", "/IX/FG/TX[@ST01=999]", "none"},
        {"/", "/IX/FG/TX[@ST09]", "none"},
        {"/", "/*/*/*/*[1]", "root/IX[1]/FG[1]/TX[1]/BEG[1]"},
        {"/", "/*/*/*/*[2]", "root/IX[1]/FG[1]/TX[1]/N1Loop1[1]"},
        {"/", "/IX/FG/TX/N1Loop1[last()]", "root/IX[1]/FG[1]/TX[1]/N1Loop1[3]"},
        {"/", "/IX/FG/TX/N1Loop1[last() - 1]", "root/IX[1]/FG[1]/TX[1]/N1Loop1[2]"},
        {"/", "/IX/FG/TX/N1Loop1[last()-3]", "none"},
        {"/", "/IX/FG/TX/N1Loop1[last()-x]", "none"},
        {"/", "/IX/FG/TX/N1Loop1[0]", "none"},
        {"/", "/IX/FG/TX/N1Loop1[4]", "none"},
        {"/", "/IX/FG/TX/N1Loop1[18446744073709551617]", "none"},
        {"/", "/IX/FG/TX/N1Loop1[1", "none"},
        // The value may hold the separator of the steps.
        {"/", "/IX/FG/TX/N1Loop1[N102=\"a/b ltd\"]/N1", "root/IX[1]/FG[1]/TX[1]/N1Loop1[1]/N1[1]"},
        // Only loops and envelopes have elements to test.
        {"/", "/IX/FG/TX/BEG[@BEG01=00]", "none"},
        {"/IX/FG/TX[2]", "N1Loop1[2]", "root/IX[1]/FG[1]/TX[2]/N1Loop1[2]"},
        {"/IX/FG/TX[2]", "../TX[1]/./BEG", "root/IX[1]/FG[1]/TX[1]/BEG[1]"},
        {"/IX", "../..", "none"},
    };
    for (const auto& c : kCases) {
        SCOPED_TRACE(testing::Message() << c.path << " from " << c.selected);
        // The selections are absolute paths, so a case does not depend on the one before it.
        tree_.Select(ResolvePath(tree_, c.selected));
        EXPECT_EQ(Find(c.path), c.found);
    }
}

TEST_F(DocumentTreeTest, PositionsStayRightWhileTheDocumentGrows) {
    Start(DomNodeKind::Interchange, "ISA");
    for (int i = 1; i <= 30; ++i) {
        AddTransaction("ST*" + std::to_string(i));
        const std::string last = "root/IX[1]/TX[" + std::to_string(i) + "]";
        EXPECT_EQ(Find("/IX/TX[last()]"), last);
        EXPECT_EQ(Find("/IX/TX[" + std::to_string(i) + "]"), last);
        // Looks into the middle as well, by tag: with 30 transactions this is number 16. Lookups
        // of earlier rounds must not spoil this one.
        EXPECT_EQ(Find("/IX/ST[" + std::to_string(i / 2 + 1) + "]"),
                  "root/IX[1]/TX[" + std::to_string(i / 2 + 1) + "]");
    }
}

TEST_F(DocumentTreeTest, ModesKeepTheLatest) {
    mode_ = BuildDom::Interchange;
    AddInterchange("1");
    AddInterchange("2");
    EXPECT_EQ(tree_.Root()->ChildCount(), 1);
    // The second interchange has taken the place of the first, hence IX[1].
    EXPECT_EQ(Find("/IX[ISA01=2]/FG/TX[2]/N1Loop1[3]"), "root/IX[1]/FG[1]/TX[2]/N1Loop1[3]");

    mode_ = BuildDom::Transaction;
    AddInterchange("3");
    EXPECT_EQ(ResolvePath(tree_, "/IX/FG")->ChildCount(), 1);
    // 810 came second, but its predecessor is gone, so it is TX[1].
    EXPECT_EQ(Find("/IX[ISA01=3]/FG/TX[ST01=810]/N1Loop1[3]"), "root/IX[1]/FG[1]/TX[1]/N1Loop1[3]");
}

TEST_F(DocumentTreeTest, ReplacedSelectionStaysReadableUntilItMovesOn) {
    mode_ = BuildDom::Transaction;
    AddInterchange("1");
    // Selects a loop in an interchange that the next two calls replace.
    tree_.Select(ResolvePath(tree_, "/IX/FG/TX/N1Loop1[2]"));
    AddInterchange("2");
    AddInterchange("3");
    EXPECT_EQ(tree_.Selected()->Name(), "N1Loop1");
    EXPECT_EQ(ResolvePath(tree_, "N1")->Tag(), "N1");
    tree_.Select(ResolvePath(tree_, "../BEG"));
    EXPECT_EQ(tree_.Selected()->Tag(), "BEG");
    // Four steps up from BEG would be the root in a tree that still hangs together; the replaced
    // part no longer leads there.
    EXPECT_EQ(Find("../../../.."), "none");
    tree_.Select(ResolvePath(tree_, "/IX/FG"));
    AddInterchange("4");
    EXPECT_EQ(tree_.Selected()->Tag(), "GS");
}

TEST_F(DocumentTreeTest, StrayEndsAndMissingTrailersLeaveAUsableTree) {
    tree_.EndLoop();
    tree_.EndContainer(DomNodeKind::Group);
    // Without an open container the segment goes right below the root.
    tree_.AddSegment(MakeSegment("XX*1"));
    Start(DomNodeKind::Interchange, "ISA");
    Start(DomNodeKind::Transaction, "ST*1");
    tree_.StartLoop("Open");
    // No group is open, and the interchange must stay open: ST*2 becomes its second transaction,
    // not a child of the first one or its loop.
    tree_.EndContainer(DomNodeKind::Group);
    Start(DomNodeKind::Transaction, "ST*2");
    tree_.EndContainer(DomNodeKind::Interchange);
    Start(DomNodeKind::Interchange, "ISA");
    EXPECT_EQ(Find("/XX"), "root/XX[1]");
    EXPECT_EQ(Find("/IX[1]/TX[2]"), "root/IX[1]/TX[2]");
    EXPECT_EQ(Find("/IX[2]"), "root/IX[2]");
    EXPECT_EQ(tree_.Root()->ChildCount(), 3);
}

}  // namespace
