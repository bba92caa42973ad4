/*
 * Collects title, artist, comments and similar texts from the ID3 tags of a sound file into a
 * dictionary. In a version 2 tag, ReadID3v2Tag() walks from frame to frame, keyOfFrame() selects
 * the useful ones, and their text is decoded and stored under that key, with separate handling for
 * comments and genres. Damage ends the walk without an error, and what was found before it stays
 * in the dictionary. The version 1 tag at the end of a file has fixed fields and is read in one
 * go.
 */
#include "kxfiles/Source/XStream/Files/ID3Tags.h"

#include <algorithm>
#include <charconv>

#include "platform/base/TextEncoding.h"

using bytes::fourCC;
using namespace xstream::info;

namespace {

// Tags store the position in this list, so the order must not change. The assertion below notices
// a missing name, but not two that have changed places.
constexpr std::string_view kGenres[] = {"Blues", "Classic Rock", "Country", "Dance", "Disco", "Funk", "Grunge",
    "Hip-Hop", "Jazz", "Metal", "New Age", "Oldies", "Other", "Pop", "R&B", "Rap", "Reggae", "Rock", "Techno",
    "Industrial", "Alternative", "Ska", "Death Metal", "Pranks", "Soundtrack", "Euro-Techno", "Ambient", "Trip-Hop",
    "Vocal", "Jazz+Funk", "Fusion", "Trance", "Classical", "Instrumental", "Acid", "House", "Game", "Sound Clip",
    "Gospel", "Noise", "AlternRock", "Bass", "Soul", "Punk", "Space", "Meditative", "Instrumental Pop",
    "Instrumental Rock", "Ethnic", "Gothic", "Darkwave", "Techno-Industrial", "Electronic", "Pop-Folk", "Eurodance",
    "Dream", "Southern Rock", "Comedy", "Cult", "Gangsta", "Top 40", "Christian Rap", "Pop/Funk", "Jungle",
    "Native American", "Cabaret", "New Wave", "Psychedelic", "Rave", "Showtunes", "Trailer", "Lo-Fi", "Tribal",
    "Acid Punk", "Acid Jazz", "Polka", "Retro", "Musical", "Rock & Roll", "Hard Rock", "Folk", "Folk-Rock",
    "National Folk", "Swing", "Fast Fusion", "Bebop", "Latin", "Revival", "Celtic", "Bluegrass", "Avantgarde",
    "Gothic Rock", "Progressive Rock", "Psychedelic Rock", "Symphonic Rock", "Slow Rock", "Big Band", "Chorus",
    "Easy Listening", "Acoustic", "Humour", "Speech", "Chanson", "Opera", "Chamber Music", "Sonata", "Symphony",
    "Booty Bass", "Primus", "Porn Groove", "Satire", "Slow Jam", "Club", "Tango", "Samba", "Folklore", "Ballad",
    "Power Ballad", "Rhythmic Soul", "Freestyle", "Duet", "Punk Rock", "Drum Solo", "A Cappella", "Euro-House",
    "Dance Hall", "Goa", "Drum & Bass", "Club-House", "Hardcore", "Terror", "Indie", "BritPop", "Afro-Punk",
    "Polsk Punk", "Beat", "Christian Gangsta Rap", "Heavy Metal", "Black Metal", "Crossover", "Contemporary Christian",
    "Christian Rock", "Merengue", "Salsa", "Thrash Metal", "Anime", "JPop", "Synthpop"};
static_assert(std::size(kGenres) == 148);

constexpr size_t kTagHeaderSize = 10;
// Includes the frame's header: with 10 bytes of that, at most 4086 bytes of data are read. Larger
// frames are skipped.
constexpr uint32_t kLargestFrame = 4096;
constexpr const char* kLatin1 = "ISO-8859-1";

// The first byte of a frame's content is cast to this type, so the order is fixed, and UTF8 must
// stay last for the range check.
enum class TextEncoding : uint8_t { Latin1, UTF16WithMark, UTF16BigEndian, UTF8 };

struct ID3FrameInfo {
    uint32_t frameID = 0;  // the three characters of version 2.2 are followed by '_'; 0 in the padding
    uint32_t dataSize = 0;
};

void setGenre(CADictionary& dictionary, size_t number)
{
    if (number < std::size(kGenres))
        dictionary.SetValue(kGenre, std::string(kGenres[number]));
}

// Empty for a frame that is skipped.
std::string_view keyOfFrame(uint32_t frameID)
{
    switch (frameID) {
    case fourCC("TALB"):
    case fourCC("TAL_"): return kAlbum;
    case fourCC("COMM"):
    case fourCC("COM_"): return kComments;
    case fourCC("TPE1"):
    case fourCC("TP1_"): return kArtist;
    case fourCC("TBPM"):
    case fourCC("TBP_"): return kTempo;
    case fourCC("TKEY"):
    case fourCC("TKE_"): return kKeySignature;
    case fourCC("TRCK"):
    case fourCC("TRK_"): return kTrackNumber;
    case fourCC("TYER"):
    case fourCC("TYE_"): return kYear;
    case fourCC("TCOM"):
    case fourCC("TCM_"): return kComposer;
    case fourCC("TEXT"):
    case fourCC("TXT_"): return kLyricist;
    case fourCC("TCON"):
    case fourCC("TCO_"): return kGenre;
    case fourCC("TIT2"):
    case fourCC("TT2_"): return kTitle;
    case fourCC("TCOP"):
    case fourCC("TCR_"): return kCopyright;
    case fourCC("TENC"):
    case fourCC("TEN_"): return kEncodingApplication;
    default: return {};
    }
}

// A number with seven bits in each of its four bytes.
uint32_t loadSyncSafe(const uint8_t* from)
{
    // The top bit of each byte is dropped: 00 00 02 01 gives 2 * 128 + 1 = 257, not 513.
    uint32_t number = 0;
    for (int i = 0; i < 4; ++i)
        number = number << 7 | (from[i] & 0x7F);
    return number;
}

// Needs 8 readable bytes from version 3 on, and 6 before. The size is sync-safe only from version
// 4 on.
ID3FrameInfo ParseID3v2Frame(const uint8_t* header, int version)
{
    const auto start = bytes::loadBig<uint32_t>(header);
    if (version > 2)
        return {start, version > 3 ? loadSyncSafe(header + 4) : bytes::loadBig<uint32_t>(header + 4)};
    // Version 2.2 has three letters and a size of three bytes. Both are loaded as four bytes, and
    // the one that does not belong is masked out. "TT2" becomes "TT2_", but three zeros stay 0, so
    // that padding is recognised.
    const uint32_t letters = start & 0xFFFFFF00;
    return {letters == 0 ? 0 : letters | '_', bytes::loadBig<uint32_t>(header + 2) & 0xFFFFFF};
}

// Takes one text and its terminator off the front of `data`. Empty when the bytes are not of that encoding.
std::string takeText(std::string_view& data, TextEncoding encoding)
{
    const bool isWide = encoding == TextEncoding::UTF16WithMark || encoding == TextEncoding::UTF16BigEndian;
    const std::string_view terminator("\0\0", isWide ? 2 : 1);
    size_t length = 0;
    // Wide text is searched in steps of two bytes, so zeros of neighbouring characters do not end
    // it, as in 41 00 00 42. Without a terminator the text runs to the end, less an odd last byte
    // if it is wide.
    while (length + terminator.size() <= data.size() && !data.substr(length).starts_with(terminator))
        length += terminator.size();
    auto text = data.substr(0, length);
    data.remove_prefix(std::min(length + terminator.size(), data.size()));

    const char* name = encoding == TextEncoding::Latin1 ? kLatin1 : "UTF-8";
    if (isWide) {
        // A mark in the text overrides the frame's encoding and is cut off. Without one,
        // UTF16WithMark is read as little-endian.
        const bool hasBigMark = text.starts_with("\xFE\xFF");
        const bool hasLittleMark = text.starts_with("\xFF\xFE") || text.starts_with("\xFF\xFF");
        name = hasBigMark || (!hasLittleMark && encoding == TextEncoding::UTF16BigEndian) ? "UTF-16BE" : "UTF-16LE";
        text.remove_prefix(hasBigMark || hasLittleMark ? 2 : 0);
    }
    return decodeText(text, name).value_or("");
}

// The language, the description and the text follow each other, and takeText() moves `data` along,
// so the order of the calls matters.
void addComment(CADictionary& dictionary, std::string_view data, TextEncoding encoding)
{
    constexpr size_t kLanguageSize = 3;
    constexpr std::string_view kGaplessDescription = "MirtSMPB";
    data.remove_prefix(std::min(kLanguageSize, data.size()));
    const auto description = takeText(data, encoding);
    auto text = takeText(data, encoding);
    // Other comments of that kind are private data of players.
    if (description.size() != kGaplessDescription.size() || !description.starts_with("Mirt"))
        return AppendComment(dictionary, std::move(text));
    if (GaplessInfo gapless; description == kGaplessDescription && ParseGaplessInfo(text, gapless) == 0) {
        dictionary.SetSInt32(kEncodingDelay, int32_t(gapless.encodingDelay));
        dictionary.SetSInt32(kEncodingDrain, int32_t(gapless.encodingDrain));
        dictionary.SetSInt64(kExactDuration, gapless.exactDuration);
    }
}

// `content` must not be empty, as its first byte is the encoding; ReadID3v2Tag() skips frames
// without data.
void AddID3FrameToDictionary(CADictionary& dictionary, std::string_view key, std::span<const uint8_t> content)
{
    const auto encoding = TextEncoding(content[0]);
    if (encoding > TextEncoding::UTF8)
        return;
    std::string_view data(reinterpret_cast<const char*>(content.data()) + 1, content.size() - 1);
    if (key == kComments)
        return addComment(dictionary, data, encoding);
    auto text = takeText(data, encoding);
    if (key != kGenre || !text.starts_with('('))
        return SetText(dictionary, key, std::move(text));
    text.erase(0, text.find_first_not_of('('));
    // "(17)" has become "17)", which is read as 17, Rock. Without a number, as in "(RX)", the
    // initial 148 remains, which setGenre() ignores.
    size_t number = std::size(kGenres);
    std::from_chars(text.data(), text.data() + text.size(), number);
    setGenre(dictionary, number);
}

uint64_t hexadecimalField(std::string_view text, size_t position, size_t width)
{
    uint64_t number = 0;
    // The position is limited because substr() throws beyond the end; a text that is too short
    // gives 0.
    for (const char digit : text.substr(std::min(position, text.size()), width)) {
        const bool isLetter = (digit >= 'a' && digit <= 'f') || (digit >= 'A' && digit <= 'F');
        if (!isLetter && (digit < '*' || digit > '?'))
            break;
        // The low four bits of 'A' and 'a' are 1, and 1 + 9 = 10.
        number = number << 4 | uint64_t((digit & 0xF) + (isLetter ? 9 : 0));
    }
    return number;
}

}  // namespace

// The caller has to know that the file ends with such a tag, as its first three bytes are not
// examined.
OSStatus ReadID3v1Tag(CADictionary& dictionary, XStreamDataSource& source)
{
    constexpr struct {
        std::string_view key;
        size_t offset, size;
    } kFields[] = {{kTitle, 3, 30}, {kArtist, 33, 30}, {kAlbum, 63, 30}, {kYear, 93, 4}, {kComments, 97, 30}};

    std::array<uint8_t, 128> tag {};
    uint32_t size = 0;
    const OSStatus status = source.ReadBytes({.positionMode = kXStreamFromEnd}, -std::ssize(tag), tag, size);
    if (status != 0 && status != kFileEnd)
        return status;
    for (const auto& field : kFields) {
        // If only spaces are left, find_last_not_of() returns npos, and npos + 1 wraps to a length
        // of 0.
        const auto text = untilZero(std::span(tag).subspan(field.offset, field.size));
        SetText(
            dictionary, field.key, decodeText(text.substr(0, text.find_last_not_of(' ') + 1), kLatin1).value_or(""));
    }
    // After a short read the last byte would still be 0, which means Blues.
    if (size == tag.size())
        setGenre(dictionary, tag.back());
    return 0;
}

// The stored size excludes header and footer, 10 bytes each: 257 means 267 bytes in the file, or
// 277 with a footer. Without a tag at the start the result is 0.
int64_t ID3v2TagSize(XStreamDataSource& source)
{
    constexpr uint8_t kHasFooter = 0x10;
    std::array<uint8_t, kTagHeaderSize> header {};
    if (source.ReadExactly(0, header) != 0 || bytes::loadBig<uint32_t>(header.data()) >> 8 != fourCC("ID3 ") >> 8)
        return 0;
    return int64_t(kTagHeaderSize) * (header[5] & kHasFooter ? 2 : 1) + loadSyncSafe(&header[6]);
}

void ReadID3v2Tag(CADictionary& dictionary, int64_t tagOffset, XStreamDataSource& source, int64_t room)
{
    std::array<uint8_t, kTagHeaderSize> header {};
    if (source.ReadExactly(tagOffset, header) != 0)
        return;
    const int version = header[3];
    const int64_t end = tagOffset + std::min(room, int64_t(kTagHeaderSize) + loadSyncSafe(&header[6]));  // no footer
    // Uses the same bytes as the tag's header, so the version and the end must be taken before the
    // loop overwrites them.
    const auto frameHeader = std::span(header).first(version > 2 ? 10 : 6);

    std::vector<uint8_t> content;
    for (int64_t position = tagOffset + int64_t(kTagHeaderSize); position + std::ssize(frameHeader) <= end;) {
        if (source.ReadExactly(position, frameHeader) != 0)
            return;
        const auto frame = ParseID3v2Frame(frameHeader.data(), version);
        position += std::ssize(frameHeader);
        // Zeros after the last frame are padding. After a size that leads beyond the end, the
        // start of the next frame is unknown.
        if (frame.frameID == 0 || frame.dataSize > end - position)
            return;
        const auto key = keyOfFrame(frame.frameID);
        if (!key.empty() && frame.dataSize > 0 && frame.dataSize + frameHeader.size() <= kLargestFrame) {
            if (source.ReadBlock(position, frame.dataSize, content) != 0)
                return;
            AddID3FrameToDictionary(dictionary, key, content);
        }
        position += frame.dataSize;
    }
}

OSStatus ParseGaplessInfo(std::string_view text, GaplessInfo& info)
{
    // Fields of 8, 8, 8 and 16 digits, each after one separating character, so the second starts
    // at 1 + 8 + 1 = 10. Missing ones become 0, and `info` is overwritten even if the result is an
    // error.
    info = {uint32_t(hexadecimalField(text, 1, 8)), uint32_t(hexadecimalField(text, 10, 8)),
        uint32_t(hexadecimalField(text, 19, 8)), int64_t(hexadecimalField(text, 28, 16))};
    return info.exactDuration != 0 ? 0 : kFileBadParameter;
}
