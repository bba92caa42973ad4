// What others would gain if a file of this user got a copy in a folder that they share. Not real-time safe.
#pragma once

#include <filesystem>

namespace pelion {

// Whether somebody could read the copy who cannot read the file.
bool canMoreRead(const std::filesystem::path& file, const std::filesystem::path& folder);
// Whether somebody could delete the copy who cannot delete the file.
bool canMoreDelete(const std::filesystem::path& file, const std::filesystem::path& folder);

}  // namespace pelion
