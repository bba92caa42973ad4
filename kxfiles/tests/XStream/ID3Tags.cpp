/*
 * Builds ID3 tags byte by byte, has them read from a real file and compares everything that was
 * found as one line of text. The small helpers write the headers of tags and frames, and entriesOf
 * stores the contents, runs one of the two readers on them and prints the dictionary. As the whole
 * dictionary is printed, an entry too many fails a test just as a missing one does.
 */
#include "kxfiles/Source/XStream/Files/ID3Tags.h"

#include <fcntl.h>

#include "kxfiles/Source/XStream/Sources/XStreamFileSource.h"
#include "kxfiles/tests/XStream/Streams.h"

using namespace std::string_literals;

namespace {

// Spreads the size over bytes of seven bits each, so no byte has its top bit set. 301 is 2 * 128 +
// 45 and becomes 0x022D. Sizes must stay below 2 MiB, as the third group is not masked.
uint32_t syncSafe(size_t size) { return uint32_t((size & 0x7F) | (size >> 7 & 0x7F) << 8 | (size >> 14) << 16); }

std::string tag(uint8_t version, const std::string& frames)
{
    return big("ID3", version, zeros(2), syncSafe(frames.size()), frames);
}
std::string frame(const char* id, const std::string& content)
{
    return big(id, uint32_t(content.size()), zeros(2), content);
}
// Version 4 of ID3 writes frame sizes like the tag's own size, while version 3 uses plain numbers.
// The two differ from 128 bytes on, which is why a text of 300 letters is tested.
std::string frame24(const char* id, const std::string& content)
{
    return big(id, syncSafe(content.size()), zeros(2), content);
}

// "key=value;" for each entry that `read` finds in a file of these contents.
std::string entriesOf(const std::string& contents, auto read)
{
    const TemporaryFolder folder;
    XStreamFileSource source(open(folder.write("a", contents).c_str(), O_RDONLY), kXStreamRead, true);
    CADictionary dictionary;
    read(dictionary, source);
    std::string entries;
    // Entries are expected in alphabetical order of their keys. One that is not a string must be a
    // number, since GetSInt64 is used unchecked.
    for (const auto& [key, value] : dictionary.GetKeysAndValues())
        entries += key + "="
            + (dictionary.GetString(key) ? *dictionary.GetString(key) : std::to_string(*dictionary.GetSInt64(key)))
            + ";";
    return entries;
}

}  // namespace

TEST(ID3Tags, version2FramesAreRead)
{
    const auto gapless = [](const std::string& text) { return frame("COMM", "\0engMirtSMPB\0"s + text); };
    const std::string longText(300, 'x');
    // The first byte of a text selects its encoding; the unknown 7 is skipped. The picture of 4080
    // bytes makes the next frame's header straddle byte 4096 of the frames, and the album of 5000
    // letters is left out without losing the tempo behind it. In the last case the frame claims
    // three bytes but the tag ends after one, so the BB behind it must not be read.
    const std::pair<std::string, std::string> cases[] = {
        {tag(2, "TT2\0\0\3\0Ab"s), "title=Ab;"},
        {tag(3, frame("TIT2", "\0\xC4"s) + frame("TALB", "\3\xC3\x84") + frame("TDAT", "\0"s + "0101")),
            "album=Ä;title=Ä;"},
        {tag(3,
             frame("TIT2", "\1\xFF\xFE" + little(u'A', u'b')) + frame("TALB", "\1\xFE\xFF" + big(u'C'))
                 + frame("TPE1", "\2" + big(u'D', u'\0', u'E'))),
            "album=C;artist=D;title=Ab;"},
        {tag(3, frame("TIT2", "\3\xFF") + frame("TALB", "\7x") + frame("TPE1", "")), ""},
        {tag(3, frame("TCON", "\0(17)Pop"s)), "genre=Rock;"},
        {tag(3, frame("TCON", "\0(999)"s)), ""},
        {tag(3, frame("COMM", "\0eng\0a"s) + frame("COMM", "\0engAbout\0b"s) + frame("COMM", "\0engMirtNORM\0c"s)),
            "comments=a\n\nb;"},
        {tag(3, gapless(" 00000000 00000840 000001C0 0000000000001000")),
            "encoding delay=2112;encoding drain=448;exact duration in frames=4096;"},
        {tag(3, gapless(" 00000000 00000840") + frame("TIT2", "\0"s + "1111111111111111111111111")),
            "title=1111111111111111111111111;"},
        {tag(4, frame24("TIT2", "\0"s + longText) + frame24("TALB", "\0A"s)), "album=A;title=" + longText + ";"},
        {tag(3,
             frame("APIC", zeros(4080)) + frame("TIT2", "\0Across"s) + frame("TALB", "\0"s + std::string(5000, 'x'))
                 + frame("TBPM", "\0"s + "90")),
            "tempo=90;title=Across;"},
        {tag(3, frame("TIT2", "\0A"s) + zeros(10) + frame("TALB", "\0B"s)), "title=A;"},
        {tag(3, frame("TIT2", "\0A"s) + big("TALB", 3, zeros(2), zeros(1))) + "BB", "title=A;"},
    };
    // The three bytes of padding in front show that reading starts at the given offset.
    for (const auto& [contents, entries] : cases)
        EXPECT_EQ(
            entriesOf("pad" + contents, [](auto& dictionary, auto& source) { ReadID3v2Tag(dictionary, 3, source); }),
            entries);
}

TEST(ID3Tags, version1FieldsLoseTheirPadding)
{
    // From TAG on these are 127 bytes, and the genre added below completes 128. The 7 after the
    // last zero is a track number and must not end up in the comment. The \xC4 stands alone
    // because the letters da would be read as more hex digits.
    const auto fields = "soundTAG"s + "Song" + std::string(26, ' ') + "\xC4" + "da" + zeros(27) + zeros(30) + "1999"
        + "Live" + zeros(25) + "\7";
    EXPECT_EQ(
        entriesOf(fields + "\x93", ReadID3v1Tag), "artist=Äda;comments=Live;genre=Synthpop;title=Song;year=1999;");
    EXPECT_EQ(entriesOf(fields + "\xFF", ReadID3v1Tag), "artist=Äda;comments=Live;title=Song;year=1999;");
}
