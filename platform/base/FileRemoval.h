// Deletes files in a folder to which others may be able to write. They could put a closed file of this user, which they
// cannot delete themselves, in the place of another one at the last moment. So a file is moved to where nobody else can
// exchange it, and looked at again. Not real-time safe.
#pragma once

#include <filesystem>
#include <functional>
#include <optional>

#include "platform/base/HeldFolder.h"
#include "platform/base/WorkFolder.h"

class FileRemoval {
public:
    explicit FileRemoval(const HeldFolder& folder);

    // Deletes the item of that name if `isIt` returns true for it. False, with errno set, if it stays.
    bool remove(const std::filesystem::path& name, const std::function<bool(const HeldPlace& item)>& isIt);
    // The same for the very item that is open.
    bool remove(const std::filesystem::path& name, const Descriptor& item);
    // The same for the file with this state.
    bool remove(const std::filesystem::path& name, const FileState& state);

private:
    const HeldFolder m_folder;
    const bool m_isShared;
    std::optional<WorkFolder> m_work;
    HeldFolder m_closed;  // inside that
};
