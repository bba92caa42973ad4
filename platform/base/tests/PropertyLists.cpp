// What engine code sees of property lists. platform/model's tests hold both formats against other tools and against
// damaged files.
#include <gtest/gtest.h>

#include "platform/base/Bytes.h"
#include "platform/base/LargestSizes.h"
#include "platform/base/plist/PropertyList.h"

namespace {

using namespace plist;

// The bytes are not copied: the text has to last until read returns.
Value readText(std::string_view text, std::string* error = nullptr)
{
    return read({reinterpret_cast<const uint8_t*>(text.data()), text.size()}, error);
}

TEST(PropertyLists, valuesReadBackEqualAndOnlyAsTheirOwnKind)
{
    // The values lie at the edges of their kinds. The padding list has data of 0 to 3 bytes,
    // because base64 in the XML form ends in two equals signs after 1 byte, in one after 2 and in
    // none after 3.
    const Value record = Dictionary {{"name", "Größe 🎹"}, {"key", 36}, {"gain", -0.25}, {"loops", true},
        {"largest", UINT64_MAX}, {"date", Date {-86400}}, {"object", Uid {70000}},
        {"padding", List {Data {}, Data {1}, Data {1, 2}, Data {1, 2, 255}}}};
    for (const auto format : {Format::Xml, Format::Binary}) {
        const auto copy = read(write(record, format));
        EXPECT_TRUE(copy == record);
        EXPECT_EQ(copy["key"].integer(), 36);
        EXPECT_EQ(copy["key"].number(), 36);
        // An integer can be read as a number, but other kinds are not converted: 36 is no text and
        // true is not 1. UINT64_MAX is beyond a signed 64-bit integer, so integer() gives nothing.
        EXPECT_FALSE(copy["key"].text() || copy["largest"].integer() || copy["loops"].number());
        // A missing key gives an empty value that can be asked for keys again, so a chain of
        // lookups needs no checks between.
        EXPECT_FALSE(copy["missing"]["deeper"]);
    }
}

TEST(PropertyLists, xmlOfOtherWritersIsRead)
{
    // Comments and CDATA sections do not split a string. Spaces within base64 are skipped, so AQI=
    // gives the bytes 1 and 2. Of two equal keys the later one counts.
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
    // One list fewer than the limit would leave room and one more is refused, so this value sits
    // exactly on it.
    Value deepest = 1;
    for (int depth = 0; depth < largest::nestedValues; ++depth)
        deepest = List {deepest};
    for (const auto format : {Format::Xml, Format::Binary}) {
        EXPECT_TRUE(read(write(deepest, format)) == deepest);
        EXPECT_TRUE(write(List {deepest}, format).empty());
    }
    // The arrays are never closed, yet the error has to name their depth: the reader stops at the
    // limit and does not go on to the end of the text.
    std::string xml = "<plist>", error;
    for (int depth = 0; depth < 200'000; ++depth)
        xml += "<array>";
    EXPECT_FALSE(readText(xml, &error));
    EXPECT_EQ(error, "The property list nests too deep.");
}

TEST(PropertyLists, sizeIsLimitedAlikeWhenReadAndWritten)
{
    // The list counts as a value too, so with its elements it makes just the largest number.
    const Value longest = List(largest::valuesInArchive - 1, true);
    const auto bytes = write(longest, Format::Binary);
    EXPECT_TRUE(read(bytes) == longest);
    std::string error;
    EXPECT_TRUE(write(List {longest, longest}, Format::Binary, &error).empty());
    EXPECT_EQ(error, "The property list is too large.");

    // Lists of lists that each hold the one before a hundred times.
    Value nested = List(100, true);
    // Four rounds make 100 to the power of 5, or ten billion, values at the bottom. Writing has to
    // give up long before it has put them all out.
    for (int depth = 0; depth < 4; ++depth)
        nested = List(100, nested);
    for (const auto format : {Format::Xml, Format::Binary})
        EXPECT_TRUE(write(nested, format).empty());

    // A table for far more objects than the file needs to expand, as compressed files can hold it.
    Data table(64 << 20, 8);
    constexpr std::string_view head = "bplist00";
    std::ranges::copy(head, table.begin());
    // The last 32 bytes are the trailer of the binary format. Its first six are of no use here,
    // which leaves 26.
    std::ranges::fill(std::span(table).last(32), 0);
    const auto trailer = std::span(table).last(26);
    trailer[0] = trailer[1] = 1;
    // The 40 bytes are 8 of head and 32 of trailer. The rest is a table of one-byte offsets for
    // 67,108,824 objects, each of which points at byte 8. The 8 stored there is the format's mark
    // for false.
    bytes::storeBig<uint64_t>(&trailer[2], table.size() - 40);
    bytes::storeBig<uint64_t>(&trailer[18], 8);
    EXPECT_FALSE(read(table, &error));
    EXPECT_EQ(error, "The property list is too large.");
}

TEST(PropertyLists, damagedUtf8IsWrittenAsReplacementCharacters)
{
    // A broken sequence becomes one character together with the bytes that continue it: C0 80
    // gives one and F0 9F another. The z after E4 does not belong to it and is kept.
    for (const auto format : {Format::Xml, Format::Binary})
        EXPECT_TRUE(read(write("a\xE4z\xC0\x80\xF0\x9F", format)) == Value("a\uFFFDz\uFFFD\uFFFD"));
}

}  // namespace
