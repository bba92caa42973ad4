/*
 * Checks the functions that take file names apart and make new ones: finding, cutting and setting
 * extensions, telling a file's type, numbering names until one is free, and turning paths into
 * colon paths and back. Names are mostly changed in place, and limits count bytes with the
 * extension included. The tests for types, free names and colon paths work on real files in a
 * temporary folder, since their answers depend on what exists there.
 */
#include "kxfiles/Source/CFileUtilNames.h"

#include <gtest/gtest.h>

#include "kxfiles/Source/FileAttributes.h"
#include "kxfiles/Source/FileStatus.h"
#include "platform/base/Bytes.h"
#include "platform/testing/TemporaryFolder.h"

namespace {

CFileRef file(const std::string& path) { return CFileRef(path.c_str()); }

}  // namespace

TEST(FileNames, stereoExtensionsAreFoundAndCut)
{
    struct Case { std::string name; uint32_t flags; int answer; std::string after; };
    // The answer is the place in the table of extensions, 9 for ".R.aif" in any case, or with
    // kAnswerPosition the place in the name, 4 behind "Bass". A plain extension gives -2 and is
    // cut even without kCutExtension. "-L" is no match, as nothing would be left of the name.
    for (auto& [name, flags, answer, after] : std::initializer_list<Case> {
             { "Bass.R.aif", 0, 9, "Bass.R.aif" }, { "Bass.R.aif", kAnswerPosition, 4, "Bass.R.aif" },
             { "Bass.r.AIF", kCutExtension, 9, "Bass" }, { "Bass-L", 0, 6, "Bass-L" }, { "Bass.wal", 0, 16, "Bass.wal" },
             { "Bass.aiff", kAlsoPlainExtensions, -2, "Bass" }, { "Bass.aif", kAlsoPlainExtensions, -2, "Bass" },
             { "Bass.aif", kCutExtension, -1, "Bass.aif" }, { "-L", kCutExtension, -1, "-L" }, { "", 0, -1, "" } }) {
        auto changed = name;
        EXPECT_EQ(CFileUtilHasStereoExtension(changed, flags), answer) << name;
        EXPECT_EQ(changed, after);
    }
    EXPECT_EQ(CFileUtilGetStereoExtension(9), ".R.aif");
    EXPECT_EQ(CFileUtilGetStereoExtension(-1), "");
    EXPECT_EQ(CFileUtilGetStereoExtension(26), "");
    EXPECT_EQ(CFileUtilAudioFileType(13), nullptr);
    EXPECT_STREQ(CFileUtilGetPointAudioFileType(bytes::fourCC("none")).typeName, " Original Type");
}

TEST(FileNames, extensionsAreCutAndSet)
{
    struct Cut { std::string name; bool hadOne; std::string after; };
    // The answer tells of an audio extension alone: "Take(L)" loses its mark but gives false.
    // Several extensions in a row all go, as in "Take.wav.AIF".
    for (auto& [name, hadOne, after] : std::initializer_list<Cut> { { "Take.L.aif", true, "Take" },
             { "Take(L)", false, "Take" }, { "Take.txt", false, "Take.txt" }, { "Take.wav.AIF", true, "Take" } }) {
        auto changed = name;
        EXPECT_EQ(CFileUtilCutKnownAudioFileExtension(changed), hadOne) << name;
        EXPECT_EQ(changed, after);
    }
    // Length doesn't decide: "aupreset" and "textfile" both have eight letters, but the first
    // alone is cut. Digits, a final dot and a dot in a folder's name are no extension.
    for (auto& [name, hadOne, after] : std::initializer_list<Cut> { { "Take.12", false, "Take.12" },
             { "Piano.aupreset", true, "Piano" }, { "Notes.textfile", false, "Notes.textfile" },
             { "Notes.text", true, "Notes" }, { "Notes.", false, "Notes." }, { "a.b/Notes", false, "a.b/Notes" } }) {
        auto changed = name;
        EXPECT_EQ(CFileUtilCutExtension(changed), hadOne) << name;
        EXPECT_EQ(changed, after);
    }

    std::string name = "Take.L.aif";
    EXPECT_EQ(CFileUtilSetExtension(name, ".wav", 255), 4U);
    EXPECT_EQ(name, "Take.wav");
    name = "Voilé";
    // Of 9 bytes the extension takes 4, which leaves 5. The "é" has two bytes in UTF-8, the fifth
    // and sixth, and half a letter would make the name invalid.
    EXPECT_EQ(CFileUtilSetNewExtension(name, ".wav", 9), 4U) << "the letter that does not fit goes whole";
    EXPECT_EQ(name, "Voil.wav");
    name = "Take";
    // When not even the extension fits, nothing of the name remains and the extension is cut to
    // the limit.
    CFileUtilSetNewExtension(name, ".long", 3);
    EXPECT_EQ(name, ".lo");

    // The name has 28 + 4 = 32 bytes and may have 31, so one letter goes to keep the extension
    // whole.
    FSSpec spec { 1, 2, std::string(28, 'x') + ".AIF" };
    CFileUtilEnsureFSSpecExtension(&spec, ".aif");
    EXPECT_EQ(spec.name, std::string(27, 'x') + ".aif");
}

TEST(FileNames, aFilesTypeIsItsMarkOrItsExtension)
{
    const TemporaryFolder folder;
    struct Case { const char* name; uint32_t type; };
    for (const auto& [name, type] : { Case { "loop.AIF", bytes::fourCC("AIFF") }, { "clip.m4v", bytes::fourCC("mpg4") },
             { "readme.txt", 0 }, { "a.wav", bytes::fourCC("WAVE") } })
        EXPECT_EQ(CFileUtilFileType(file(folder.write(name))), type) << name;
    // The extension alone is not enough: the file has to exist.
    EXPECT_EQ(CFileUtilFileType(file(folder.path() / "missing.aif")), 0U);

    const auto marked = folder.write("marked.txt");
    const bool keepsMarks = writeFinderInfo(marked, { bytes::fourCC("Sd2f"), 0, 0 });  // not every file system does
    // A mark on the file wins over its extension; where none can be kept, ".txt" tells no type.
    EXPECT_EQ(CFileUtilFileType(file(marked)), keepsMarks ? bytes::fourCC("Sd2f") : 0);
}

TEST(FileNames, newNamesAreFree)
{
    const TemporaryFolder folder;
    const auto at = [&](const std::string& name) { return (folder.path() / name).string(); };
    for (const auto* name : { "Take.aif", "Take-1.aif", "Take", "Take 7.aif", "Take 8.aif", "v1.2/a" })
        folder.write(name);
    // "Take-1.aif" is taken too, so the count goes on to 2. Without an extension "Take-1" is free,
    // as the whole name is compared. The number goes behind "a" and not behind the dot in "v1.2".
    EXPECT_EQ(CFileUtilCreateUniqueFileName(at("Take.aif")), at("Take-2.aif"));
    EXPECT_EQ(CFileUtilCreateUniqueFileName(at("Take")), at("Take-1"));
    EXPECT_EQ(CFileUtilCreateUniqueFileName(at("v1.2/a")), at("v1.2/a-1"));
    EXPECT_EQ(CFileUtilCreateUniqueFileName(at("free.aif")), at("free.aif"));

    const auto unique = [&](const std::string& name, std::string_view separators, std::string_view suffix, size_t length) {
        return std::string(CFileUtilCreateUniqueFileName(file(at(name)), separators, suffix, length));
    };
    // A number already behind the separator is counted on: 7 and 8 are taken, so 9 follows. A
    // suffix is first tried without a number. With 8 bytes, "-1.aif" takes 6 and leaves "Ta".
    EXPECT_EQ(unique("Take 7.aif", " ", "", 255), at("Take 9.aif"));
    EXPECT_EQ(unique("Take.aif", "-", "", 255), at("Take-2.aif"));
    EXPECT_EQ(unique("Take.aif", "-", " copy", 255), at("Take copy.aif"));
    EXPECT_EQ(unique("Take.aif", "-", "", 8), at("Ta-1.aif"));

    // A link that leads elsewhere takes its own name, and does not lead the search away.
    std::filesystem::create_symlink(at("v1.2/a"), at("link"));
    EXPECT_EQ(CFileUtilCreateUniqueFileName(at("link")), at("link-1"));
}

TEST(FileNames, newSpecificationsLeavePairsTogether)
{
    const TemporaryFolder folder;
    const auto unique = [&](const char* name, const FSSpec* exclude) {
        FSSpec spec;
        EXPECT_TRUE(CFileUtilMakeFSSpecFromPath(folder.path().c_str(), name, &spec));
        return CFileUtilCreateUniqueFileName(spec, exclude).name;
    };
    folder.write("Guitar.R.aif");
    // The left name is free, but its right partner exists, and a new file would form a pair with
    // it by accident. The number goes before the stereo extension so that the new name can have a
    // partner too. Naming the partner as excluded lifts this.
    EXPECT_EQ(unique("Guitar.L.aif", nullptr), "Guitar#1.L.aif");
    const FSSpec partner(file(folder.path() / "Guitar.R.aif"));
    EXPECT_EQ(unique("Guitar.L.aif", &partner), "Guitar.L.aif");
    folder.write("Guitar#4.aif");
    EXPECT_EQ(unique("Guitar#4.aif", nullptr), "Guitar#5.aif");
    const auto longName = std::string(27, 'x') + ".aif";
    folder.write(longName);
    // The limit of 31 bytes holds here too: 25 + 2 + 4.
    EXPECT_EQ(unique(longName.c_str(), nullptr), std::string(25, 'x') + "#1.aif");
}

TEST(FileNames, colonPathsLeadBackToTheFile)
{
    const TemporaryFolder folder;
    const auto path = folder.write("Grand Piano/Soft Samples/C3.aif");
    const auto full = CFileUtilMakeFullPath(file(path), 255, true);
    EXPECT_TRUE(full.ends_with(":Grand Piano:Soft Samples:")) << full;
    // A file gives the path of its folder, and a folder gives its own.
    EXPECT_EQ(CFileUtilMakeFullPath(file(folder.path() / "Grand Piano/Soft Samples"), 255, true), full);
    const auto volume = full.substr(0, full.find(':'));
    EXPECT_EQ(CFileUtilMakeFullPath(file(path), 255, false), volume);
    // The 18 bytes are exactly those of ":...:Soft Samples:". Folders in the middle give way
    // first, while the volume and the last folder stay.
    EXPECT_EQ(CFileUtilMakeFullPath(file(path), volume.size() + 18, true), volume + ":...:Soft Samples:");
    EXPECT_LE(CFileUtilMakeFullPath(file(path), 5, true).size(), 5U);

    FSSpec spec;
    EXPECT_EQ(CFileUtilMakeFSSpecFromPath(&spec, full, "C3.aif"), kFileOk);
    EXPECT_EQ(std::string(CFileRef(spec, false, false)), path);
    // A missing file still fills in the specification, so that it can be used to create the file.
    // A missing folder is told apart by another status.
    EXPECT_EQ(CFileUtilMakeFSSpecFromPath(&spec, full, "D3.aif"), kFileNotFound);
    EXPECT_EQ(spec.name, "D3.aif");
    EXPECT_EQ(CFileUtilMakeFSSpecFromPath(&spec, full + "Gone", "D3.aif"), kFileNoFolder);
    EXPECT_EQ(CFileUtilMakeFSSpecFromPath(&spec, "", "C3.aif"), kFileNoFolder);

    std::string name;
    EXPECT_EQ(CFileUtilGetDirName(FSSpec(file(path)).vRefNum, FSSpec(file(path)).parID, &name), kFileOk);
    EXPECT_EQ(name, "Soft Samples");
    EXPECT_EQ(CFileUtilGetDirName(1, -1, &name), kFileNotFound);
}

TEST(FileNames, aStereoPartnerKeepsTheCaseOfTheName)
{
    // The new letter takes the case of the one it replaces, and the rest of the name stays: "L"
    // becomes "R" in "Kick.L.WAV", "r" becomes "l" in "Kick(r)".
    const std::pair<const char*, const char*> cases[] = { { "Kick.L.WAV", "Kick.R.WAV" }, { "kick.r.wav", "kick.l.wav" },
        { "Kick.L.aif", "Kick.R.aif" }, { "KICK.WAL", "KICK.WAR" }, { "Kick(r)", "Kick(l)" } };
    for (const auto& [name, expected] : cases) {
        FSSpec spec, partner;
        spec.name = name;
        EXPECT_TRUE(CFileUtilGetStereoPartnerFSSpec(spec, &partner));
        EXPECT_EQ(partner.name, expected);
    }
}
