// Names for new files.
#pragma once

#include <string>
#include <string_view>

namespace ztcore {

// A new UUID, such as "3F2504E0-4F89-41D3-9A0C-0305E82C3301".
std::string newUUID();

// The path of a file that does not exist yet: "Search Index %s.txt" with a new UUID in place of "%s".
std::string uniquePathInDirectory(const std::string& directory, std::string_view namePattern);

// ---- Offered: Corvina does not call these ----

// Makes an empty file of such a name, which only this user may read, and returns its path. Throws a CException when the
// folder refuses it.
std::string createUniqueTempFile(const std::string& directory, std::string_view namePattern = "tmp.%s");

}  // namespace ztcore
