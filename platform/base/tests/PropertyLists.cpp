// What engine code sees of property lists. platform/model's tests hold both formats against other tools and against
// damaged files.
#include <gtest/gtest.h>

#include "platform/base/plist/PropertyList.h"

namespace {

using namespace plist;

Value readText(std::string_view text, std::string* error = nullptr)
{
    return read({reinterpret_cast<const uint8_t*>(text.data()), text.size()}, error);
}

TEST(PropertyLists, valuesReadBackEqualAndOnlyAsTheirOwnKind)
{
    const Value record = Dictionary {{"name", "Größe 🎹"}, {"key", 36}, {"gain", -0.25}, {"loops", true},
        {"largest", UINT64_MAX}, {"date", Date {-86400}}, {"object", Uid {70000}},
        {"padding", List {Data {}, Data {1}, Data {1, 2}, Data {1, 2, 255}}}};
    for (const auto format : {Format::Xml, Format::Binary}) {
        const auto copy = read(write(record, format));
        EXPECT_TRUE(copy == record);
        EXPECT_EQ(copy["key"].integer(), 36);
        EXPECT_EQ(copy["key"].number(), 36);
        EXPECT_FALSE(copy["key"].text() || copy["largest"].integer() || copy["loops"].number());
        EXPECT_FALSE(copy["missing"]["deeper"]);
    }
}

TEST(PropertyLists, xmlOfOtherWritersIsRead)
{
    const std::pair<const char*, Value> cases[] = {
        {"<integer> 0x1F </integer>", 31},
        {"<real>+1.5e3</real>", 1500.0},
        {"<string>a<!-- b --><![CDATA[<c>]]>&#228;</string>", "a<c>ä"},
        {"<data>\n\tAQ\n\tI=\n</data>", Data {1, 2}},
        {"<dict><key>a</key><true/><key>a</key><false/></dict>", Dictionary {{"a", false}}},
    };
    for (const auto& [xml, expected] : cases)
        EXPECT_TRUE(readText(std::string("<!DOCTYPE plist SYSTEM 'x'><plist>") + xml + "</plist>") == expected) << xml;
}

TEST(PropertyLists, nestingIsLimitedAlikeWhenReadAndWritten)
{
    Value deepest = 1;
    for (int depth = 0; depth < maxDepth; ++depth)
        deepest = List {deepest};
    for (const auto format : {Format::Xml, Format::Binary}) {
        EXPECT_TRUE(read(write(deepest, format)) == deepest);
        EXPECT_TRUE(write(List {deepest}, format).empty());
    }
    std::string xml = "<plist>", error;
    for (int depth = 0; depth < 200'000; ++depth)
        xml += "<array>";
    EXPECT_FALSE(readText(xml, &error));
    EXPECT_EQ(error, "The property list nests too deep.");
}

TEST(PropertyLists, damagedUtf8IsWrittenAsReplacementCharacters)
{
    for (const auto format : {Format::Xml, Format::Binary})
        EXPECT_TRUE(read(write("a\xE4z\xC0\x80\xF0\x9F", format)) == Value("a\uFFFDz\uFFFD\uFFFD"));
}

}  // namespace
