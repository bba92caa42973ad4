/*
 * Sends atoms through the MP4 parser and writer and compares the bytes, using files encoded by
 * ffmpeg as well as small atoms put together by hand. Most tests compare the result of rewritten()
 * with a string, which holds either the new bytes or "error " and a number, so one comparison
 * covers success and failure. Parsed gives access to the fields of an atom that was read, and
 * written() turns one made in memory into bytes. Files from ffmpeg are split by atomsIn and
 * followed down through their containers, so that a difference is reported for the innermost atom.
 */
#include <set>

#include "kxfiles/Source/MP4/Atoms/MP4MediaHeaders.h"
#include "kxfiles/Source/MP4/Atoms/MP4SampleTableAtom.h"
#include "kxfiles/Source/MP4/Atoms/MP4TrackAtoms.h"
#include "kxfiles/tests/MP4/MP4Files.h"
#include "kxfiles/tests/XStream/Streams.h"

namespace {

std::string malformed(MP4Err error = MP4ErrMalformed) { return "error " + std::to_string(error); }

// The atoms within a container, or within a file.
std::vector<std::string> atomsIn(const std::string& data)
{
    std::vector<std::string> atoms;
    // Expects plain 32-bit sizes, which include the 8 bytes of size and type: after an atom of
    // size 20 the next one starts 20 bytes on. Fewer than 8 bytes at the end are ignored.
    for (size_t at = 0; at + 8 <= data.size();) {
        const size_t size = bytes::loadBig<uint32_t>(&data[at]);
        atoms.push_back(data.substr(at, size));
        at += size;
    }
    return atoms;
}

void expectLeavesToSurvive(const std::string& data)
{
    // These are entered instead of compared, since a container may come back changed: free space
    // within it is dropped, as a case further down shows. An atom of a type not listed is compared
    // whole, with everything inside it.
    static const std::set<std::string> containers {"moov", "trak", "mdia", "minf", "dinf", "stbl", "edts", "moof"};
    for (const auto& atom : atomsIn(data)) {
        const auto type = atom.substr(4, 4);
        if (containers.contains(type))
            expectLeavesToSurvive(atom.substr(8));
        else
            EXPECT_EQ(rewritten(atom), atom) << type;
    }
}

}  // namespace

using MP4AtomsOfOtherPrograms = streamtest::StreamTest;

TEST_F(MP4AtomsOfOtherPrograms, areWrittenBackAsTheyWere)
{
    encodeWithFFmpeg({"-b:a 128k -metadata title=Träume a.m4a", "-b:a 128k a.mp4", "-b:a 96k -f ipod -ac 1 mono.m4a",
        "-c:a libmp3lame -movflags faststart mp3.mp4", "-c:a alac lossless.m4a"});
    for (const auto* name : {"a.m4a", "a.mp4", "mono.m4a", "mp3.mp4", "lossless.m4a"}) {
        SCOPED_TRACE(name);
        expectLeavesToSurvive(contentsOf(path(name)));
    }
}

TEST_F(MP4AtomsOfOtherPrograms, tellTheDecoderTheSameAsFFprobe)
{
    encodeWithFFmpeg({"-b:a 128k a.m4a"});
    const auto file = contentsOf(path("a.m4a"));
    // The search finds the type, and an atom starts with its size 4 bytes earlier.
    const size_t start = file.find("esds") - 4;
    const Parsed<MP4ESDAtom> esd(file.substr(start, bytes::loadBig<uint32_t>(&file[start])));
    const auto& config = *esd->ESDescriptor()->decoderConfig;
    EXPECT_EQ(std::to_string(config.avgBitrate) + "\n",
        run("ffprobe -v error -of csv=p=0 -show_entries stream=bit_rate a.m4a"));
    EXPECT_EQ(config.objectTypeIndication, 0x40);  // AAC
    EXPECT_EQ(config.streamType, 5);               // sound
    EXPECT_EQ(run("ffprobe -v error -show_data -show_entries stream=extradata a.m4a | grep -o ': 1210'"), ": 1210\n");
    // Just two bytes are compared, the same two that grep looks for in ffprobe's dump above.
    EXPECT_EQ(textOf(dynamic_cast<MP4DefaultDescriptor&>(*config.decoderSpecificInfo).data).substr(0, 2), "\x12\x10");
}

TEST(MP4Atoms, headersOfAllKindsAreRead)
{
    struct Case {
        const char* what;
        std::string file;
        std::string result;
    };
    const auto body = std::string("body");
    const std::string uuid(16, 'u');
    // Sizes include the header: the wide form has 4 + 4 + 8 bytes before the body, so "body" makes
    // 20, and 16 more for a user type make 36. What can be read is written back with a 32-bit
    // size, whichever form it came in. A size of 13 is one more than the 12 bytes there are.
    const Case cases[] = {
        {"unknown", atom("abcd", body), atom("abcd", body)},
        {"up to the end", big(0, "abcd", body), atom("abcd", body)},
        {"wide size", big(1, "abcd", int64_t(20), body), atom("abcd", body)},
        {"user type", atom("uuid", uuid + body), atom("uuid", uuid + body)},
        {"wide size with a user type", big(1, "uuid", int64_t(36), uuid, body), atom("uuid", uuid + body)},
        {"beyond 32 bits", big(1, "abcd", int64_t(1) << 32, body), malformed(MP4ErrSizeTooLarge)},
        {"smaller than a header", big(4, "abcd", body), malformed()},
        {"larger than the file", big(13, "abcd", body), malformed()},
        {"pictures", fullAtom("vmhd", zeros(8)), malformed()},
        {"chapters in a container", atom("tref", atom("chap", big(1))), malformed()},
        {"container with a stray byte", atom("dinf", "x"), malformed()},
        {"free space in a container", atom("dinf", atom("free", body) + atom("abcd", body)),
            atom("dinf", atom("abcd", body))},
    };
    for (const auto& [what, file, result] : cases)
        EXPECT_EQ(rewritten(file), result) << what;
}

TEST(MP4Atoms, theNextAtomIsReadFromTheEndOfTheLastOne)
{
    // smhd is longer than its known fields. The next atom must be found by the size of smhd; going
    // on from where its fields end would take the surplus text for a header.
    const Parsed<MP4ContainerAtom> parsed(
        atom("minf", fullAtom("smhd", zeros(4) + "more than its fields") + atom("abcd", "x")));
    ASSERT_EQ(parsed.error, MP4ErrNone);
    ASSERT_EQ(parsed->children().size(), 2U);
    EXPECT_EQ(parsed->children()[1]->type, fourCC("abcd"));
}

TEST(MP4Atoms, nestingHasAnEnd)
{
    std::string file;
    // Each level adds 8 bytes, so 40 levels take just 320. The parser has to stop by depth,
    // because a file of modest size could otherwise nest far deeper.
    for (int i = 0; i < 40; ++i)
        file = atom("dinf", file);
    EXPECT_EQ(rewritten(file), malformed());
}

TEST(MP4Atoms, countsBeyondTheirBytesAreRefused)
{
    // The largest 32-bit count, followed by 8 bytes at most. It has to be checked against the
    // bytes that are left before a table of that length is made.
    const auto huge = big(0xFFFFFFFF);
    for (const auto* type : {"stts", "stsc", "stco", "co64", "ctts", "stss", "stsh", "padb", "elst", "stsd", "dref"})
        EXPECT_EQ(rewritten(fullAtom(type, huge + zeros(8))), malformed(MP4ErrShortData)) << type;
    // The zero is the common sample size, which means that a table of sizes follows.
    EXPECT_EQ(rewritten(fullAtom("stsz", zeros(4) + huge)), malformed(MP4ErrShortData));
    EXPECT_EQ(rewritten(fullAtom("stz2", big(7) + huge)), malformed());  // no such width, so no bytes
    EXPECT_EQ(rewritten(fullAtom("trun", huge)), malformed());           // all samples like the defaults
}

TEST(MP4Atoms, newOnesHaveTheirDefaults)
{
    // The sample rate is a 16.16 fixed-point number, so 44100 fills the upper 16 bits and the
    // fraction below is 0.
    MP4AudioSampleEntryAtom audio;
    EXPECT_EQ(
        written(audio), atom("mp4a", zeros(16) + big(uint16_t(2), uint16_t(16), 0, uint16_t(44100), uint16_t(0))));
    MP4VideoMediaHeaderAtom video;
    EXPECT_EQ(written(video), atom("vmhd", big(1) + zeros(8)));
    MP4VisualSampleEntryAtom visual;
    EXPECT_EQ(written(visual).size(), 86U);
    MP4TrackHeaderAtom track;
    // One second count that needs more than 32 bits. Version 0 stores its lower half, 5, while
    // version 1 stores 1 and 5. Three fields grow by 4 bytes each in version 1, which takes the
    // size from 92 to 104.
    track.creationTime = (uint64_t(1) << 32) + 5;
    EXPECT_EQ(written(track).substr(0, 16), big(92, "tkhd", 7, 5));
    track.version = 1;
    EXPECT_EQ(written(track).substr(0, 20), big(104, "tkhd", 0x01000007, 1, 5));
}

TEST(MP4Atoms, sampleEntriesKeepWhatIsNotModelled)
{
    const auto config = atom("esds", zeros(4));
    const auto entry = atom("mp4a", zeros(28) + config + atom("btrt", zeros(12)));
    const auto lossless = atom("klac", zeros(8) + "config");
    const auto file = fullAtom("stsd", big(2) + entry + lossless);
    EXPECT_EQ(rewritten(file), file);
    const Parsed<MP4SampleDescriptionAtom> parsed(file);
    // Entries are numbered from 1, and a number past the last gives null.
    EXPECT_NE(parsed->getEntry(1)->ESDAtom(), nullptr);
    EXPECT_EQ(parsed->getEntry(2)->type, fourCC("klac"));
    EXPECT_EQ(parsed->getEntry(3), nullptr);
    // Unlike user data, a sample description may not end in four zero bytes.
    EXPECT_EQ(rewritten(fullAtom("stsd", big(1) + lossless + zeros(4))), malformed());
}

TEST(MP4Atoms, namesOfHandlersComeInThreeForms)
{
    const auto words = big("mhlr", "soun") + zeros(12);
    // The first form starts with its length, the second just ends with the atom; the third, below,
    // ends in a zero byte.
    for (const auto* stored : {"\5Sound", "Sound"})
        EXPECT_EQ(Parsed<MP4HandlerReferenceAtom>(fullAtom("hdlr", words + stored))->name, "Sound");
    Parsed<MP4HandlerReferenceAtom> parsed(fullAtom("hdlr", words + "Sound" + zeros(1)));
    EXPECT_EQ(parsed->name, "Sound");
    parsed->setName("Sound", true);
    // Passing true selects the form with a length in front. Setting the name also fills in "korv",
    // which takes 4 of the 12 bytes that were zero.
    EXPECT_EQ(written(*parsed.record), fullAtom("hdlr", big("mhlr", "soun", "korv") + zeros(8) + "\5Sound"));
}

TEST(MP4Atoms, userDataIsGroupedByType)
{
    // Items of one type are brought together in the order in which they came, so "c" moves ahead
    // of "b".
    const auto name = atom("name", "a"), other = atom("hnti", "b"), second = atom("name", "c");
    EXPECT_EQ(rewritten(atom("udta", name + other + second)), atom("udta", name + second + other));
    EXPECT_EQ(rewritten(atom("udta", name + zeros(4))), atom("udta", name)) << "a list may end in a zero";
    MP4UserDataAtom data;
    MP4Handle item;
    data.addItem(fourCC("name"), handleOf("text"));
    EXPECT_EQ(data.getItem(fourCC("name"), 0, item), MP4ErrNone);
    EXPECT_EQ(textOf(item), "text");
    // Items of a type are counted from 0, unlike sample entries, so 1 is already past the single
    // one.
    EXPECT_EQ(data.getItem(fourCC("name"), 1, item), MP4ErrBadArgument);
}

TEST(MP4Atoms, holdNoChildThatIsRefusedOrReplaced)
{
    MP4TrackAtom track;
    EXPECT_EQ(track.addAtom(std::make_unique<MP4TrackHeaderAtom>()), MP4ErrNone);
    EXPECT_EQ(track.addAtom(std::make_unique<MP4TrackHeaderAtom>()), MP4ErrMalformed);
    EXPECT_EQ(track.children().size(), 1U);

    // A second track header is refused above, but a second fragment header takes the place of the
    // first.
    const auto header = [](uint32_t number) { return fullAtom("mfhd", big(number)); };
    EXPECT_EQ(rewritten(atom("moof", header(1) + header(2))), atom("moof", header(2)));
}
