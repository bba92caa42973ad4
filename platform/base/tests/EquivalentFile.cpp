/*
 * Files are stored with accents in one Unicode form and looked up in the other, and paths that
 * have no counterpart must come back as they were given.
 */
#include "platform/base/EquivalentFile.h"

#include <gtest/gtest.h>

#include "platform/testing/TemporaryFolder.h"

TEST(EquivalentFile, isFoundInEitherFormOfItsAccents)
{
    const TemporaryFolder folder;
    const std::string composedName = "Gr\u00F6\u00DFe \u2013 \u00C9t\u00E9",
                      decomposed = "Gro\u0308\u00DFe \u2013 E\u0301te\u0301";
    // The second round swaps the two forms. The folder and the file in it both have the name, so
    // each part of the path has to be matched separately.
    for (const auto& [stored, wanted] : {std::pair {composedName, decomposed}, {decomposed, composedName}}) {
        const std::filesystem::path file = folder.write(stored + "/" + stored + ".wav", "sound");
        EXPECT_EQ(findEquivalent(folder.path() / wanted / (wanted + ".wav")), file);
        EXPECT_EQ(findEquivalent(file), file);
        // No such file exists, but its folder does: the folder takes its stored form and the last
        // part stays as wanted.
        EXPECT_EQ(findEquivalent(folder.path() / wanted / "Ete.wav"), file.parent_path() / "Ete.wav");
        std::filesystem::remove_all(file.parent_path());
    }
    EXPECT_EQ(composed("\xFF"), "\xFF");
    EXPECT_EQ(findEquivalent("\u00E9"), "\u00E9");
    EXPECT_EQ(findEquivalent(""), "");
}
