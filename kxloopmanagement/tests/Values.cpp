// Numbers, texts and URLs.
#include <filesystem>
#include <gtest/gtest.h>

#include "kxloopmanagement/ztcore/CException.h"
#include "kxloopmanagement/ztcore/CFileUtilities.h"
#include "kxloopmanagement/ztcore/Offered/CDataValue.h"
#include "kxloopmanagement/ztcore/Offered/CURL.h"
#include "platform/testing/TemporaryFolder.h"

using namespace ztcore;

TEST(Values, AreHadAsAnyOtherType)
{
    const CInt minusOne(-1);
    // Negative numbers wrap around as in a C++ cast: -1 becomes 2^32 - 1 here, and 255 in eight
    // bits.
    EXPECT_EQ(minusOne.toUInt(), 4294967295u);
    EXPECT_EQ(minusOne.toUChar(), 255);
    EXPECT_EQ(minusOne.toULongLong(), UINT64_MAX);
    EXPECT_TRUE(minusOne.toBool());
    EXPECT_EQ(minusOne.toNSNumber(), plist::Value(-1));
    // Fractions are cut towards zero, not rounded down. Values beyond the range stop at its end,
    // where a plain cast would be undefined.
    EXPECT_EQ(CDouble(2.9).toInt(), 2);
    EXPECT_EQ(CDouble(-2.9).toInt(), -2);
    EXPECT_EQ(CDouble(1e30).toInt(), INT32_MAX);
    // Only zero is false; cutting 0.1 to an integer first would give the wrong answer.
    EXPECT_EQ(CDouble(0.1).toBool(), true);

    // Leading space and trailing words are ignored. toInt reads the double 12.7 and then cuts it
    // to 12, whereas toFloat is refused for texts.
    const CDataValueRef text(new CString(" 12.7 beats"));
    EXPECT_EQ(text->toInt(), 12);
    EXPECT_EQ(text->toDouble(), 12.7);
    EXPECT_THROW(text->toFloat(), CException);
    EXPECT_EQ(CString::createWithFourCharCode(CString("abcd").toFourCharCode())->toString(), "abcd");
    // A code needs exactly four characters, so three are refused rather than padded.
    EXPECT_THROW(CString("abc").toFourCharCode(), CException);
}

TEST(Values, HaveATextWithoutNeedlessZeros)
{
    // 1e-7 shows that very small numbers lose their decimals altogether. The two character types
    // give characters instead of numbers, and 0x8E is é as in Mac Roman.
    const std::pair<CDataValueRef, const char*> cases[] = {{CDataValueRef(new CDouble(2.5)), "2.5"},
        {CDataValueRef(new CDouble(100)), "100"}, {CDataValueRef(new CDouble(0)), "0"},
        {CDataValueRef(new CDouble(1e-7)), "0"}, {CDataValueRef(new CFloat(0.125f)), "0.125"},
        {CDataValueRef(new CULongLong(UINT64_MAX)), "18446744073709551615"}, {CDataValueRef(new CShort(-7)), "-7"},
        {CDataValueRef(new CChar('a')), "a"}, {CDataValueRef(new CUChar(0x8E)), "é"},
        {CDataValueRef(new CBool(false)), "false"}};
    for (const auto& [value, text] : cases)
        EXPECT_EQ(value->toString(), text);
    EXPECT_EQ(textOfNumber(2.0, false, 2), "2.00");
}

TEST(URLs, LeadToAFileAndBack)
{
    // These characters would end the path or start an escape if they stood in the URL as they are.
    // The lone "%" must come back as itself too.
    for (const char* path : {"/tmp/a b.txt", "/Grüße/100%/a;b?c#d.wav", "/"}) {
        const auto url = CURL::ofFile(path);
        EXPECT_EQ(url.getPath(), path);
        EXPECT_EQ(url.getString().find_first_of(" ;?#"), std::string::npos) << url.getString();
    }
    EXPECT_EQ(CURL::ofFile("/a b", true).getString(), "file:///a%20b/");
}

TEST(URLs, HaveParts)
{
    // Delimiters have to be found before the escapes are decoded: %40 must not end the password,
    // nor %26 the value of b. The colons within the brackets belong to the host, "ab" must not be
    // taken for "b", and the "b=4" after the question mark does not count.
    const CURL url("http://ann:x%40y@[::1]:80/loops/a%20b.aif;ab=0&a=1&b=2%263&c?x;b=4");
    EXPECT_EQ(url.getScheme(), "http");
    EXPECT_EQ(url.getUserName(), "ann");
    EXPECT_EQ(url.getPassword(), "x@y");
    EXPECT_EQ(url.getHostName(), "[::1]");
    EXPECT_EQ(url.getPortNumber(), 80);
    EXPECT_EQ(url.getPath(), "/loops/a b.aif");
    EXPECT_EQ(url.getParameter("b"), "2&3");
    // c is there but has no value, which gives nullopt; a parameter that is absent throws, as
    // below.
    EXPECT_EQ(url.getParameter("c"), std::nullopt);
    // A "%" without two digits after it is kept as it is.
    const CURL plain("http://host/100%");
    EXPECT_EQ(plain.getHostName(), "host");
    EXPECT_EQ(plain.getUserName(), std::nullopt);
    EXPECT_EQ(plain.getPortNumber(), std::nullopt);
    EXPECT_EQ(plain.getPath(), "/100%");
    EXPECT_THROW(plain.getParameter("b"), CException);
    // None of these has a scheme: the text is empty, a slash comes before the colon, or nothing
    // does.
    for (const char* none : {"", "/loops/a:b", ":80"})
        EXPECT_THROW(CURL {none}, CException) << none;
}

TEST(TemporaryFiles, HaveNamesOfTheirOwn)
{
    const TemporaryFolder folder;
    const auto path = createUniqueTempFile(folder.path());
    EXPECT_TRUE(std::filesystem::is_empty(path));
    EXPECT_NE(createUniqueTempFile(folder.path()), path);
    // A pattern without "%s" allows a single name, so the second call has nothing else to try and
    // throws.
    createUniqueTempFile(folder.path(), "once");
    EXPECT_THROW(createUniqueTempFile(folder.path(), "once"), CException);
    EXPECT_THROW(createUniqueTempFile(folder.path() / "none"), CException);
}
