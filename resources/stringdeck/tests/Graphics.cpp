/*
 * Tests the lookup by name, the reading of files, the ownership of data and the exported symbols.
 * The first test compares a graphic with the bytes of its file, so it needs the program's
 * resources, including knob.png. The last one loads the built library by its file name.
 */
#include <dlfcn.h>
#include <gtest/gtest.h>

#include <cstdlib>
#include <cstring>
#include <fstream>
#include <iterator>

#include "platform/testing/TemporaryFolder.h"
#include "resources/stringdeck/stringdeck.h"

namespace {

std::string contents(const StringdeckResource& resource)
{
    // The size is passed explicitly because the data need not end with a null character.
    return {static_cast<const char*>(resource.data()), size_t(resource.size())};
}

TEST(Graphics, AreFoundByTheirNameWithoutExtension)
{
    const auto* graphics = GetRessourceDictionary();
    ASSERT_TRUE(graphics);
    EXPECT_EQ(GetRessourceDictionary(), graphics);
    std::ifstream file(graphics->at("knob"), std::ios::binary);
    const std::string bytes(std::istreambuf_iterator<char>(file), {});

    StringdeckResource* knob = nullptr;
    ASSERT_EQ(GetRessource("knob", &knob), 1u);
    const std::unique_ptr<StringdeckResource> owner(knob);
    EXPECT_EQ(contents(*knob), bytes);
    EXPECT_EQ(std::string(knob->name()), "knob");
    // The letters of "imag" are 0x69, 0x6d, 0x61 and 0x67, with the first in the highest byte.
    EXPECT_EQ(knob->type(), 0x696d6167u);
    EXPECT_EQ(knob->subtype(), 0x706e6720u);
    EXPECT_EQ(knob->flags(), 0x40000000);

    // Keys have no extension, so this fails. `knob` still points to the first graphic, which shows
    // that failure resets it; `owner` keeps that graphic and deletes it.
    EXPECT_EQ(GetLibRessource("knob.png", &knob), 0);
    EXPECT_FALSE(knob);
    EXPECT_EQ(GetRessource("knob", nullptr), 0u);
}

TEST(Graphics, AreReadWholeOrNotAtAll)
{
    const TemporaryFolder folder;
    EXPECT_FALSE(readGraphic("missing", folder.path() / "missing.png"));
    EXPECT_FALSE(readGraphic("empty", folder.write("empty.png")));
    // The kernel says that this file is a page long, and hands out a few bytes.
    const std::filesystem::path shorter = "/sys/devices/system/cpu/online";
    // The reported size must exceed the real content, or the read below would succeed.
    ASSERT_GT(std::filesystem::file_size(shorter), 100u);
    EXPECT_FALSE(readGraphic("shorter", shorter));
}

TEST(Graphics, KeepCopyOrLeaveTheirData)
{
    char data[] = "data";
    const StringdeckColResource borrowing("a", 0, 4, data);
    const StringdeckColResource copying("b", StringdeckResource::copiesData, 4, data);
    // strdup() allocates with malloc(), as the destructor's free() requires.
    const StringdeckColResource owning("c", StringdeckResource::ownsData, 4, strdup("data"));
    const StringdeckColResource empty("d", StringdeckResource::copiesData, 0, data);
    // Only the borrowing resource shares this array, so it alone sees the change.
    data[0] = 'D';
    EXPECT_EQ(contents(borrowing), "Data");
    EXPECT_EQ(contents(copying), "data");
    EXPECT_EQ(contents(owning), "data");
    EXPECT_FALSE(empty.data());
}

TEST(Graphics, theLibrarysFunctionsAreFoundByTheirNames)
{
    void* library = dlopen("libstringdeck.so", RTLD_NOW);
    ASSERT_TRUE(library) << dlerror();
    // dlsym() needs the exact symbol names, which `extern "C"` keeps unmangled.
    for (const char* name : {"GetRessource", "GetLibRessource", "GetRessourceDictionary"})
        EXPECT_TRUE(dlsym(library, name)) << name;
    dlclose(library);
}

}  // namespace
