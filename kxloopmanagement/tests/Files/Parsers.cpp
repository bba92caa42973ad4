/*
 * Checks the AIFF, WAVE and CAF parsers with small files that the tests build themselves.
 * musicOf() and tagsOf() condense what a parser reports into one line of text, so that each case
 * of a table is a file with its expected line. The later tests go through readLoopFile() for the
 * values of the index, or ask the parser directly for texts, length and validity. The last one
 * covers how IFile::createFile() chooses or refuses a file.
 */
#include <gtest/gtest.h>
#include <sys/stat.h>

#include "kxloopmanagement/loop/ReadLoopFile.h"
#include "kxloopmanagement/tests/Files/LoopFiles.h"
#include "platform/base/WaveChunks.h"

using namespace loop;

namespace {

std::string join(const std::vector<std::string>& texts)
{
    std::string joined;
    for (const auto& text : texts)
        joined += (joined.empty() ? "" : ",") + text;
    return joined;
}

// Such as "8 beats 4/4 root 57 key 1 loop", or why the file is refused.
std::string musicOf(const std::string& name, const std::string& contents)
{
    // Opening and parsing are both inside the try, so a refusal at either step becomes the text to
    // compare.
    try {
        const OpenLoop loop(name, contents);
        loop.parser.parse(ParseFlag::BasicInfo | ParseFlag::Category);
        const auto& info = loop.parser.basicInfo();
        return std::to_string(info.numberOfBeats) + " beats " + std::to_string(info.signatureNumerator) + "/"
            + std::to_string(info.signatureDenominator) + " root " + std::to_string(info.rootNote) + " key "
            + std::to_string(info.keyType) + (loop.parser.isOneShot() ? " one-shot" : " loop");
    } catch (const ztcore::CException& problem) {
        return problem.what();
    }
}

// "none" means that the file has no tags at all, "|||" that it has tags without any text.
// Exceptions are not caught here and fail the test.
std::string tagsOf(const std::string& name, const std::string& contents)
{
    const OpenLoop loop(name, contents);
    loop.parser.parse(ParseFlag::Category);
    const auto& tags = loop.parser.searchTags();
    return tags ? tags->category + "|" + tags->subcategory + "|" + tags->genre + "|" + join(tags->descriptors) : "none";
}

// expected does not own its text. Strings that are not literals, such as tagged in the AIFF test,
// must outlive the table.
struct Case {
    const char* name;
    std::string contents;
    const char* expected;
};

}  // namespace

TEST(AIFFLoops, TellTheirMusic)
{
    // Without a description the parser estimates the beats from the length. The expected counts in
    // these tests are powers of two near 120 beats a minute: 2 s give 4.
    const std::string untagged = "4 beats 4/4 root 0 key 3 loop";
    const std::string tagged = "8 beats 6/8 root 57 key 1 loop";
    const std::string description = basc(8, 57, 1, 6, 8, 1);
    // Declares 3 bytes, so the next chunk should start behind a pad byte. The cases below have the
    // description with and without that byte, and both must be found.
    const std::string oddChunk = "ABCD" + big(3) + "abc";
    // A root note of -1 is reported as 0. A one-shot ignores its 8 stored beats and gets 2 for its
    // 1 s. The cut-off chunk ends behind the root note, so the fields after it read as 0, yet it
    // counts as a loop. A description of version 2 is ignored: the 40 s are estimated as 64 beats
    // and are too long for a loop. The refused files at the end must give exactly these messages.
    const Case cases[] = {
        {"described", aiffLoop(2, description), tagged.c_str()},
        {"compressed container", aiffLoop(2, description, "AIFC"), tagged.c_str()},
        {"behind an odd chunk with a pad byte", aiffLoop(2, oddChunk + zeros(1) + description), tagged.c_str()},
        {"behind an odd chunk without one", aiffLoop(2, oddChunk + description), tagged.c_str()},
        {"behind an empty chunk of its type", aiffLoop(2, aiffChunk("basc", "") + description), tagged.c_str()},
        {"no key", aiffLoop(2, basc(8, -1, 0, 4, 4, 1)), "8 beats 4/4 root 0 key 0 loop"},
        {"a one-shot has its beats estimated", aiffLoop(1, basc(8, 60, 2, 4, 4, 2)),
            "2 beats 4/4 root 60 key 2 one-shot"},
        {"cut off", aiffLoop(2, aiffChunk("basc", big(1, 8, int16_t(57)))), "8 beats 0/0 root 57 key 0 loop"},
        {"untagged", aiffLoop(2), untagged.c_str()},
        {"of another version", aiffLoop(40, basc(8, 57, 1, 4, 4, 1, 2)), "64 beats 4/4 root 0 key 3 one-shot"},
        {"a WAVE file", waveLoop(2), "Couldn't find FORM header."},
        {"another form", aiffLoop(2, {}, "ILBM"), "the format tag is 'ILBM', not AIFF or AIFC!"},
        {"no sound", aiffFile(aiffCommon(1, 8, kRate)), "couldn't find sound data chunk tag"},
        {"no format", aiffFile(aiffSound(9)), "couldn't find common chunk"},
        {"32 bits", aiffFile(aiffCommon(1, 32, kRate) + aiffSound(9)),
            "sample size is greater than 24 bits (it is 32 bits)"},
        {"no channels", aiffFile(aiffCommon(0, 8, kRate) + aiffSound(9)), "new format info is not valid. Cannot set"},
    };
    for (const auto& c : cases)
        EXPECT_EQ(musicOf("loop.aif", c.contents), c.expected) << c.name;
}

TEST(WAVELoops, TellTheirMusic)
{
    // Not const, because the table below overwrites its data size in place.
    auto uncounted = waveLoop(2);
    // 2 s of 24 bits, as most programs write them.
    const auto extensible = [](uint16_t tag, const std::string& guidTail) {
        // The format is extended by 22 bytes: the valid bits, the channel mask, and a GUID that
        // starts with the real format tag. At 3 bytes a frame, 6 * kRate bytes are 2 s.
        return waveFile(waveChunk("fmt ",
                            little(uint16_t(0xFFFE), uint16_t(1), uint32_t(kRate), uint32_t(3 * kRate), uint16_t(3),
                                uint16_t(24), uint16_t(22), uint16_t(24), uint32_t(4), tag)
                                + guidTail)
            + waveChunk("data", zeros(size_t(6 * kRate))));
    };
    // Built from a range and not from a C string, which would end at the first zero byte.
    const std::string guidTail(std::begin(wave::guidTail), std::end(wave::guidTail));
    // Only the low byte of an acid root note counts: 0x0139 gives 0x39, which is 57. Without the
    // flag 2 the note is dropped. A loop with 0 beats has its whole chunk ignored, root note
    // included, and gets an estimate, but a one-shot may have 0 beats. A data size of 0 means
    // sound up to the end of the file, here 2 s and so 4 beats. With an unknown GUID the message
    // names the outer tag fffe, not the inner one. The key type is 3 throughout, as acid has none.
    const Case cases[] = {
        {"described", waveLoop(4, acid(2, 0x0139, 8)), "8 beats 4/4 root 57 key 3 loop"},
        {"unfinished, without an overall size", waveLoop(4, acid(2, 57, 8)).replace(4, 4, 4, '\0'),
            "8 beats 4/4 root 57 key 3 loop"},
        {"unfinished, without any size", uncounted.replace(uncounted.find("data") + 4, 4, 4, '\0'),
            "4 beats 4/4 root 0 key 3 loop"},
        {"no root note", waveLoop(4, acid(0, 57, 8)), "8 beats 4/4 root 0 key 3 loop"},
        {"a one-shot without beats", waveLoop(4, acid(3, 60, 0)), "0 beats 4/4 root 60 key 3 one-shot"},
        {"a loop without beats", waveLoop(2, acid(2, 60, 0)), "4 beats 4/4 root 0 key 3 loop"},
        {"half a second", waveLoop(0.5), "1 beats 4/4 root 0 key 3 loop"},
        {"a second", waveLoop(1), "2 beats 4/4 root 0 key 3 loop"},
        {"short", waveLoop(0.49), "1 beats 4/4 root 0 key 3 one-shot"},
        {"30 seconds", waveLoop(30), "64 beats 4/4 root 0 key 3 loop"},
        {"long", waveLoop(30.01), "64 beats 4/4 root 0 key 3 one-shot"},
        {"very long", waveLoop(400), "256 beats 4/4 root 0 key 3 one-shot"},
        {"an AIFF file", aiffLoop(2), "couldn't find RIFF tag"},
        {"another form", "RIFF" + little(4) + "AVI ", "WAVE is not in the RIFF tag!"},
        {"no sound", waveFile(waveFormat(1, 1, 8, kRate)), "couldn't find data tag"},
        {"no format", waveFile(waveChunk("data", "12")), "couldn't find format tag"},
        {"24 bits", extensible(1, guidTail), "4 beats 4/4 root 0 key 3 loop"},
        {"compressed, in an extensible format", extensible(2, guidTail),
            "unsupported WAV format (the format tag is 2)"},
        {"an extension of someone's own", extensible(1, std::string(14, 'x')),
            "unsupported WAV format (the format tag is fffe)"},
        {"40 bits", waveFile(waveFormat(1, 1, 40, kRate) + waveChunk("data", "12")),
            "PCM sample size is greater than 32 bits (it is 40 bits)"},
        {"4 bits", waveFile(waveFormat(1, 1, 4, kRate) + waveChunk("data", "12")),
            "sample size is less than 8 bits (it is 4 bits)"},
    };
    for (const auto& c : cases)
        EXPECT_EQ(musicOf("loop.wav", c.contents), c.expected) << c.name;
}

TEST(CAFLoops, TellTheirMusic)
{
    // A uuid chunk with another identifier; the search for the metadata must go on behind it.
    const auto other = cafChunk("uuid", std::string(20, 'x'));
    const auto signature = [](const char* text) {
        return cafMetadata({{"beat count", "8"}, {"time signature", text}});
    };
    // Of two entries with the same key the last wins: "B" is 11 semitones above 48, so 59. Once
    // there is metadata, missing values are not estimated from the length; without a usable
    // signature the file is a one-shot with 0/0, and "4/" and "4/4/4" are as good as none. The
    // untagged file of 4 s is estimated at 8 beats. A size of -12 would cancel the 12 bytes of the
    // chunk's own header and lead back to the same chunk forever, so the search has to end there.
    const Case cases[] = {
        {"described behind other chunks",
            cafLoop(4,
                other + other
                    + cafMetadata({{"beat count", "8"}, {"time signature", "4/4"}, {"key signature", "F#"},
                        {"key type", "minor"}})),
            "8 beats 4/4 root 53 key 1 loop"},
        {"the last of two entries", cafLoop(4, cafMetadata({{"key signature", "C"}, {"key signature", "B"}})),
            "0 beats 0/0 root 59 key 0 one-shot"},
        {"no signature", cafLoop(4, cafMetadata({{"beat count", "8"}})), "8 beats 0/0 root 0 key 0 one-shot"},
        {"half a signature", cafLoop(4, signature("4/")), "8 beats 0/0 root 0 key 0 one-shot"},
        {"three numbers", cafLoop(4, signature("4/4/4")), "8 beats 0/0 root 0 key 0 one-shot"},
        {"no entries", cafLoop(4, cafChunk("uuid", std::string(kCAFMetadata) + zeros(5))),
            "0 beats 4/4 root 0 key 0 one-shot"},
        {"untagged", cafLoop(4), "8 beats 4/4 root 0 key 3 loop"},
        {"a WAVE file", waveLoop(2), "the format tag is not CAF!"},
        {"no sound", "caff" + big(0x10000), "couldn't find sound data chunk tag"},
        {"a chunk of negative size", "caff" + big(0x10000) + "free" + big(int64_t(-12)),
            "couldn't find sound data chunk tag"},
    };
    for (const auto& c : cases)
        EXPECT_EQ(musicOf("loop.caf", c.contents), c.expected) << c.name;
}

TEST(LoopFiles, HaveSearchTags)
{
    // Fields of 50 bytes each, then the number of descriptors and the descriptors. The genre fills
    // its field without a final zero.
    const auto cate = [](uint32_t version, uint16_t count, const std::string& descriptors) {
        return aiffChunk("cate",
            big(version, text50("Drums"), text50("Kick"), text50(std::string(50, 'g')), zeros(66), count, descriptors));
    };
    // One letter less than the field holds, because the parser treats the last byte as the
    // terminator.
    const auto longGenre = std::string(49, 'g');
    EXPECT_EQ(tagsOf("a.aif", aiffLoop(1, cate(1, 2, text50("Dry") + text50("Clean")))),
        "Drums|Kick|" + longGenre + "|Dry,Clean");
    // The count claims far more descriptors than the chunk has room for; reading must stop at the
    // chunk's end.
    EXPECT_EQ(tagsOf("a.aif", aiffLoop(1, cate(1, 9999, text50("Dry")))), "Drums|Kick|" + longGenre + "|Dry")
        << "only one is there";
    EXPECT_EQ(tagsOf("a.aif", aiffLoop(1, cate(1, 0, ""))), "Drums|Kick|" + longGenre + "|");
    // Like the description, tags of another version are ignored as a whole.
    EXPECT_EQ(tagsOf("a.aif", aiffLoop(1, cate(2, 0, ""))), "none");
    EXPECT_EQ(tagsOf("a.wav", waveLoop(1)), "none");
    // Category and genre keep only the part before the first comma, whereas descriptors are a list
    // separated by commas.
    EXPECT_EQ(tagsOf("a.caf",
                  cafLoop(1,
                      cafMetadata({{"category", "Drums,x"}, {"subcategory", "Kick"}, {"genre", "Jazz,Blues"},
                          {"descriptors", "Dry,Clean,Part"}}))),
        "Drums|Kick|Jazz|Dry,Clean,Part");
    // A subcategory without its category is dropped, but the file still counts as tagged.
    EXPECT_EQ(tagsOf("a.caf", cafLoop(1, cafMetadata({{"subcategory", "Kick"}}))), "|||");
}

TEST(LoopFiles, HaveTexts)
{
    const auto info = [](const std::string& entries) { return waveChunk("LIST", "INFO" + entries); };
    // Both files must give the same texts. In the WAVE file the later name replaces "Old", the
    // author ends at the zero byte, and lists and entries of other kinds are passed over. Its name
    // has the byte 8A, which is an a with two dots in Mac Roman and must come out as UTF-8. The
    // comment claims 99 bytes, of which only three are there.
    const std::pair<const char*, std::string> files[] = {
        {"a.aif", aiffLoop(1, aiffChunk("NAME", "Be\xC3\xA4t") + aiffChunk("AUTH", "Ann") + aiffChunk("ANNO", "odd"))},
        {"a.wav",
            waveLoop(1,
                info(waveChunk("INAM", "Old")) + waveChunk("LIST", "adtl")
                    + info(waveChunk("IART", std::string("Ann\0x", 5)) + waveChunk("ISFT", "me")
                        + waveChunk("INAM", "Be\x8At") + "ICMT" + little(99) + "odd"))},
    };
    for (const auto& [name, contents] : files) {
        const OpenLoop loop(name, contents);
        loop.parser.parse(ParseFlag::TextChunks);
        const auto& texts = loop.parser.texts();
        EXPECT_EQ(texts.name, "Be\xC3\xA4t") << name;
        EXPECT_EQ(texts.author, "Ann") << name;
        EXPECT_EQ(texts.copyright, "") << name;
        EXPECT_EQ(texts.annotation, "odd") << name;
    }
}

TEST(LoopFiles, AreDescribedForTheIndex)
{
    const TemporaryFolder folder;
    const auto read = [&](const char* name, const std::string& contents) {
        return readLoopFile(folder.write(name, contents));
    };

    // 12 eighths in 4 s are 6 quarters, hence a tempo of 90. The ".mid" chunk alone makes it a
    // MIDI loop.
    const auto tagged = read("a.aif", aiffLoop(4, basc(12, 57, 1, 6, 8, 1) + aiffChunk(".mid", "MThd")));
    EXPECT_FLOAT_EQ(tagged.additionalFileInfo.tempo, 90);
    EXPECT_EQ(tagged.additionalFileInfo.rootNote, 57);
    EXPECT_EQ(tagged.additionalFileInfo.numberOfBeatsDerived, 1U) << "12 eighths are 6 quarters";
    EXPECT_EQ(tagged.timeSignature, (TimeSignature {6, 8}));
    EXPECT_EQ(tagged.keyType, KeyType::Minor);
    EXPECT_EQ(tagged.contentFileType, ContentFileType::Midi);
    EXPECT_FLOAT_EQ(tagged.duration, 4);

    // 8 beats in 4 s give 120. The whole struct is compared, so fields not named here must have
    // their defaults, among them transientsDerived, as the file has a strc chunk.
    // searchTagsDerived is set because there are no tags.
    const auto wave = read("a.wav", waveLoop(4, acid(0, 0, 8) + waveChunk("strc", zeros(60)))).additionalFileInfo;
    EXPECT_EQ(wave, (AdditionalFileInfo {.tempo = 120, .numberOfBeats = 8, .searchTagsDerived = 1}));

    // 0.1 s is too short for a loop, so the tempo is the mark for one-shots and not a number of
    // beats a minute.
    EXPECT_EQ(read("b.wav", waveLoop(0.1)).additionalFileInfo.tempo, AdditionalFileInfo::kNoLoop);
    // Here and in the next case tempoOf() would divide by zero without its check.
    EXPECT_EQ(read("b.aif", aiffLoop(0, basc(8, 0, 0, 4, 4, 1))).additionalFileInfo.tempo, 0) << "a loop of no length";
    EXPECT_EQ(read("c.aif", aiffLoop(2, basc(8, 0, 0, 0, 0, 1))).additionalFileInfo.tempo, 0)
        << "a loop without a signature";
    // At 120 beats a minute 1.75 s would be 3.5 beats. The estimate is 4, and the tempo follows
    // from it: 4 * 60 / 1.75 = 137.14. The three formats must agree.
    for (const auto& [name, contents] :
        {std::pair("d.aif", aiffLoop(1.75)), {"d.wav", waveLoop(1.75)}, {"d.caf", cafLoop(1.75)}}) {
        const auto plain = read(name, contents);
        EXPECT_EQ(plain.additionalFileInfo.numberOfBeats, 4) << name;
        EXPECT_NEAR(plain.additionalFileInfo.tempo, 137.14, 0.01) << name;
    }
    EXPECT_THROW(readLoopFile(folder.path() / "missing.wav"), ztcore::CException);
}

TEST(LoopFiles, EndWhereTheirSoundEnds)
{
    // The size is only what the chunk claims. There are always 2004 bytes: the edit count and 2000
    // frames, which last 2 s.
    const auto sound = [](int64_t size) { return "data" + big(size) + zeros(4 + 2000); };
    const auto header = "caff" + big(0x10000) + cafChunk("desc", big(double(kRate), "lpcm", 0, 1, 1, 1, 8));
    // The packet table says that 1500 frames count, so the length is 1.5 s although 2000 frames
    // are there.
    const auto packets = cafChunk("pakt", big(int64_t(9), int64_t(1500), 0, 0));
    auto cutOff = waveLoop(4);
    // Removes the last 1000 frames but leaves the sizes in the headers at 4 s; what is really
    // there decides.
    cutOff.resize(cutOff.size() - 1000);
    // A size of -1 means sound up to the end of the file, and a size beyond the end is limited to
    // it. The compressed file has 689 packets of 34 bytes with 64 frames each, so 44096 frames at
    // 44100 Hz.
    const struct {
        const char* name;
        std::string contents;
        float seconds;
    } cases[] = {
        {"whole.caf", header + sound(2004), 2},
        {"sound to the end.caf", header + sound(-1), 2},
        {"sound beyond the end.caf", header + sound(99999), 2},
        {"frames that count.caf", header + packets + sound(2004), 1.5},
        {"compressed.caf",
            "caff" + big(0x10000) + cafChunk("desc", big(44100.0, "ima4", 0, 34, 64, 1, 0))
                + cafChunk("data", zeros(4 + 34 * 689)),
            44096 / 44100.0F},
        {"cut off.wav", cutOff, 3},
    };
    for (const auto& c : cases) {
        const OpenLoop loop(c.name, c.contents);
        // The length is available even if no part of the metadata is asked for.
        loop.parser.parse(0);
        EXPECT_FLOAT_EQ(loop.parser.duration(), c.seconds) << c.name;
    }
}

TEST(LoopFiles, AreValidWhenTheyFollowTheRules)
{
    const auto isValid = [](const char* name, const std::string& contents) {
        // The temporary OpenLoop lives until the end of the full expression, so the file is still
        // open while validate() runs.
        return OpenLoop(name, contents).parser.validate();
    };
    EXPECT_TRUE(isValid("a.aif", aiffFile(aiffCommon(1, 8, kRate) + aiffSound(8))));
    // validate() is stricter than parse(): the same chunks in an AIFC container fail here,
    // although the AIFF test above reads such a file.
    EXPECT_FALSE(isValid("a.aif", aiffFile(aiffCommon(1, 8, kRate) + aiffSound(8), "AIFC")));
    // A single byte behind the container is enough to fail, and so is sound that comes before the
    // common chunk.
    EXPECT_FALSE(isValid("a.aif", aiffFile(aiffCommon(1, 8, kRate) + aiffSound(8)) + "x"));
    EXPECT_FALSE(isValid("a.aif", aiffFile(aiffSound(8) + aiffCommon(1, 8, kRate))));
    EXPECT_TRUE(isValid("a.wav", waveLoop(1)));
    EXPECT_FALSE(isValid("a.wav", waveLoop(1, acid(0, 0, 8))));
}

TEST(LoopFiles, AreChosenByTheirExtension)
{
    const TemporaryFolder folder;
    for (const auto* name : {"a.AIFF", "a.aifc", "a.Wav", "a.wave", "a.caf", "a.caff"}) {
        // The extension chooses the format whatever its case. Create makes an empty file, which
        // opens but cannot be parsed.
        const auto file = IFile::createFile(folder.path() / name, IFile::Open::Create);
        EXPECT_EQ(file->fileData()->size(), 0) << name;
        EXPECT_THROW(file->parser()->parse(0), ztcore::CException) << name;
    }
    EXPECT_THROW(IFile::createFile(folder.write("a.mp3")), ztcore::CException);
    // Opening a pipe for reading normally waits for a writer, so without a refusal the test would
    // hang instead of failing.
    ASSERT_EQ(::mkfifo((folder.path() / "pipe.wav").c_str(), 0600), 0);
    EXPECT_THROW(IFile::createFile(folder.path() / "pipe.wav"), ztcore::CException) << "nobody writes into it";

    // Offline ignores the path and returns the same shared file each time. Parsing it does nothing
    // harmful even with all flags, but it has no length to report.
    const auto offline = IFile::createFile("anything", IFile::Open::Offline);
    EXPECT_EQ(offline, IFile::createFile("else", IFile::Open::Offline));
    offline->parser()->parse(0xFFFF);
    EXPECT_EQ(offline->fileData()->readSamples(500).size(), 800U);
    EXPECT_THROW(offline->parser()->duration(), ztcore::CException);
}
