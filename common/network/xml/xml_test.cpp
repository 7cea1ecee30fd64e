/*
 * Parses short documents and checks the names, texts and attributes that the lookups find in them,
 * then reads back what the writer has written. Documents that must be refused are tried next to
 * one that just reaches the limit on depth.
 */
#include "common/network/xml/xml.h"

#include <gmock/gmock.h>

namespace {

constexpr char a[] = "urn:a", b[] = "urn:b";

std::string nested_elements(int depth)
{
    std::string document;
    // Wraps from the inside out: a depth of 2 gives "<a><a></a></a>".
    for (int i = 0; i < depth; ++i)
        document = "<a>" + document + "</a>";
    return document;
}

}  // namespace

TEST(Xml, finds_elements_whatever_their_prefixes)
{
    // Two spellings of the same tree, one with prefixes throughout and one with default namespaces
    // that change on the way down.
    for (const char *document :
         {"<x:r xmlns:x='urn:a' xmlns:y='urn:b'><x:i><y:w>7</y:w></x:i><y:w y:u='1' u='2'> 8 </y:w>"
          "</x:r>",
          "<r xmlns='urn:a'><i><w xmlns='urn:b'>7</w></i><q:w xmlns:q='urn:b' q:u='1' u='2'> 8 "
          "</q:w></r>"}) {
        xml_tree tree = parseXmlBuffer(document);
        ASSERT_TRUE(tree) << document;
        EXPECT_TRUE(tree->is({a, "r"}));
        // The search goes through the whole tree and meets the w inside i first. child_text()
        // below sees direct children alone and so finds the other w, with 8.
        EXPECT_EQ(getFirstElementByTagname(tree.get(), {b, "w"})->text, "7");
        EXPECT_EQ(getFirstElementByTagname(tree.get(), {a, "w"}), nullptr);
        EXPECT_EQ(tree->child_text({b, "w"}), "8");
        EXPECT_EQ(*tree->child({b, "w"})->attribute({b, "u"}), "1");
        // An attribute without a prefix has no namespace, even where a default one is declared.
        EXPECT_EQ(*tree->child({b, "w"})->attribute({{}, "u"}), "2");
    }
}

TEST(Xml, keeps_a_text_whole)
{
    xml_tree tree = parseXmlBuffer("<r>\n a &amp; b\n&#99;<i>x</i> d </r>");
    ASSERT_TRUE(tree);
    // The pieces on both sides of the inner element are joined, and its own x stays out. Only the
    // outer white space goes; the line break within remains.
    EXPECT_EQ(tree->text, "a & b\nc d");
}

TEST(Xml, resolves_qualified_names_in_texts)
{
    xml_tree tree = parseXmlBuffer("<r xmlns:p='urn:a'><i xmlns:q='urn:b'>p:One q:Two</i></r>");
    ASSERT_TRUE(tree);
    const xml_element_t &inner = *tree->children[0];
    EXPECT_EQ(inner.resolve("p:One"), (xml_name{a, "One"}));
    EXPECT_EQ(inner.resolve("q:Two"), (xml_name{b, "Two"}));
    // The declaration of q stands on the child, and the search goes only upwards.
    EXPECT_EQ(tree->resolve("q:Two"), (xml_name{{}, "Two"}));
}

TEST(Xml, refuses_what_is_no_plain_document)
{
    constexpr int deepest = 100;
    std::string too_deep = nested_elements(deepest + 1);
    // One byte more than the longest namespace allowed.
    std::string long_namespace = "<r xmlns='" + std::string(257, 'n') + "'/>";
    for (std::string_view document :
         {std::string_view{""}, std::string_view{"<r><i></i>"}, std::string_view{"<r/><r/>"},
          std::string_view{"<p:r/>"}, std::string_view{"<r xmlns='u\x7F'/>"},
          std::string_view{"<!DOCTYPE r [<!ENTITY e 'x'>]><r>&e;</r>"}, std::string_view{too_deep},
          std::string_view{long_namespace}})
        EXPECT_FALSE(parseXmlBuffer(document)) << document;
    EXPECT_TRUE(parseXmlBuffer(nested_elements(deepest)));
}

TEST(Xml, reads_what_it_writes)
{
    constexpr char text[] = "a < b && \"c\" > 'd'";
    xml_writer out;
    out.element("p:r", {{"xmlns:p", a}, {"u", text}}, [&] {
        out.element("p:n", -3);
        out.element("p:t", text);
    });
    EXPECT_THAT(out.text(), testing::HasSubstr("<p:n>-3</p:n><p:t>a &lt; b &amp;&amp;"));
    xml_tree tree = parseXmlBuffer(out.text());
    ASSERT_TRUE(tree);
    EXPECT_EQ(*tree->attribute({{}, "u"}), text);
    EXPECT_EQ(tree->child_text({a, "t"}), text);
}
