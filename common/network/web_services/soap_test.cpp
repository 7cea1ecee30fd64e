#include <gtest/gtest.h>

#include "common/network/web_services/soap.h"

// Subscribers give parameters that come back with each event.
TEST(SoapMarkup, can_be_read_again_after_it_was_copied)
{
    constexpr const char *language_namespace = "http://www.w3.org/XML/1998/namespace";
    xml_tree given = parseXmlBuffer(
        "<m:x xmlns:m='urn:m' m:y='&lt;1&gt;' z='2' xml:lang='en'>3<m:inner/></m:x>");
    ASSERT_TRUE(given);
    xml_tree copy = parseXmlBuffer(soap_copy_markup(*given));
    ASSERT_TRUE(copy);
    EXPECT_EQ(copy->name_space, "urn:m");
    EXPECT_EQ(copy->text, "3");
    EXPECT_EQ(copy->children.size(), 1u);
    ASSERT_EQ(copy->attributes.size(), 3u);
    EXPECT_EQ(copy->attributes[0].name_space, "urn:m");
    EXPECT_EQ(copy->attributes[0].value, "<1>");
    EXPECT_EQ(copy->attributes[1].name_space, "");
    EXPECT_EQ(copy->attributes[2].name_space, language_namespace);
    EXPECT_EQ(copy->attributes[2].value, "en");
}
