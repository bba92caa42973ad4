/*
 * Finds PNG files by name in a map that is built once, and reads the requested file anew on each
 * call. GetRessource decodes the name, looks up its path and has readGraphic load the bytes;
 * GetLibRessource narrows its result. The bytes come from malloc() and pass to the resource, which
 * then passes to the caller.
 */
#include "resources/stringdeck/stringdeck.h"

#include <cstdlib>
#include <fstream>
#include <limits>

#include "platform/base/Folders.h"
#include "platform/base/TextEncoding.h"

using std::filesystem::path;

namespace {

std::map<std::string, path> graphicsIn(const path& folder)
{
    std::map<std::string, path> graphics;
    // With an error code, a missing folder yields no entries instead of an exception, so the
    // dictionary is null.
    std::error_code error;
    for (const auto& file : std::filesystem::directory_iterator(folder, error)) {
        if (file.path().extension() == ".png")
            graphics.emplace(file.path().stem(), file.path());
    }
    return graphics;
}

}  // namespace

const std::map<std::string, path>* GetRessourceDictionary()
{
    static const auto graphics = graphicsIn(resourceFolder() / "stringdeck");
    return graphics.empty() ? nullptr : &graphics;
}

std::unique_ptr<StringdeckPngResource> readGraphic(const std::string& name, const path& path)
{
    std::ifstream file(path, std::ios::binary | std::ios::ate);
    // The file is opened at its end, so its position is its size, or -1 if opening failed.
    const std::streamoff size = file.tellg();
    if (size <= 0 || size > std::numeric_limits<int32_t>::max())
        return nullptr;
    std::unique_ptr<char, decltype(&std::free)> data(static_cast<char*>(std::malloc(size_t(size))), std::free);
    file.seekg(0);
    if (!data || !file.read(data.get(), size))
        return nullptr;
    return std::make_unique<StringdeckPngResource>(
        name, StringdeckResource::ownsData, int32_t(size), data.release());
}

uint32_t GetRessource(const char* name, StringdeckResource** resource)
{
    if (!resource)
        return 0;
    *resource = nullptr;
    const auto* graphics = GetRessourceDictionary();
    const auto key = name ? decodeText(name, "MACINTOSH") : std::nullopt;
    if (!graphics || !key)
        return 0;
    // A key exists only if `name` is not null, so it can become a string here.
    if (const auto found = graphics->find(*key); found != graphics->end())
        *resource = readGraphic(name, found->second).release();
    return *resource ? 1 : 0;
}

uint8_t GetLibRessource(const char* name, StringdeckResource** resource)
{
    return uint8_t(GetRessource(name, resource));
}
