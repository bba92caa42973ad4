// The folders of index files. Main thread only. Changes take effect for the next CSearchEngine.
#pragma once

#include <string>

namespace loop {

struct IndexFolders {
    std::string index;     // for all users of the machine
    std::string oldIndex;  // of an older program
    std::string userIndex;
    bool webContentEnabled = false;  // also read indexes of loops that are not downloaded yet

    // The folders that this process uses; by default the standard ones.
    static IndexFolders& current();
};

// True for the folder of loops that come with the program, whose index is not searched here.
bool isFactoryLoopFolder(const std::string& path);

}  // namespace loop
