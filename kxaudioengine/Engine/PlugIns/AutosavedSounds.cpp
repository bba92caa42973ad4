/*
 * Records in a map shared by all concerts which autosaved copy last referred to each file. While a
 * Collecting exists, reported files are entered under its concert and copy number; once that copy
 * is written, copyWasWritten() deletes the concert's files with a lower number.
 */
#include "kxaudioengine/Engine/PlugIns/AutosavedSounds.h"

#include <filesystem>
#include <map>

#include "platform/base/FileRemoval.h"
#include "platform/base/HeldFolder.h"

inline namespace kxaudioengine {

namespace {

struct Naming {
    const AutosavedSounds* concert;
    uint32_t copy;  // number of the last copy that refers to the file
    ItemNumber file;
};
std::map<std::string, Naming> s_files;
AutosavedSounds* s_collecting = nullptr;

}  // namespace

AutosavedSounds::Collecting::Collecting(AutosavedSounds& sounds) : m_copy(++sounds.m_lastCopy)
{
    s_collecting = &sounds;
}

AutosavedSounds::Collecting::~Collecting() { s_collecting = nullptr; }

AutosavedSounds::~AutosavedSounds()
{
    std::erase_if(s_files, [this](const auto& file) { return file.second.concert == this; });
}

void AutosavedSounds::copyWasWritten(uint32_t copy)
{
    std::erase_if(s_files, [=, this](const auto& file) {
        const auto& [path, naming] = file;
        // After copy 5 is written, a file last named by copy 4 goes, while one named by copy 5
        // stays.
        if (naming.concert != this || naming.copy >= copy)
            return false;
        // Others may share this library, and have put a link or another folder in the place of this one.
        const std::filesystem::path place(path);
        FileRemoval(HeldFolder(place.parent_path())).remove(place.filename(), [&](const HeldPlace& found) {
            return found.folder.numberOf(found.name) == naming.file;
        });
        return true;
    });
}

// One more than the last number exceeds every recorded one, so no file of this concert is spared.
void AutosavedSounds::allAreGone() { copyWasWritten(m_lastCopy + 1); }

void AutosavedSounds::fileWasWritten(const std::string& path)
{
    const std::filesystem::path place(path);
    if (s_collecting && !path.empty())
        s_files[path] = {
            s_collecting, s_collecting->m_lastCopy, HeldFolder(place.parent_path()).numberOf(place.filename())};
}

void AutosavedSounds::fileIsStored(const std::string& path)
{
    const auto file = s_files.find(path);
    if (file == s_files.end())
        return;
    // Outside a Collecting the pointer is null, so a reference from the concert itself, or from
    // another concert, removes the entry and thereby keeps the file.
    if (file->second.concert == s_collecting)
        file->second.copy = s_collecting->m_lastCopy;
    else
        s_files.erase(file);
}

}  // namespace kxaudioengine
