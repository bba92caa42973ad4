// Where index files are kept. Main thread only; changes count from the next CSearchEngine on.
#pragma once

#include <string>

namespace loop {

struct IndexFolders {
    std::string index;     // for all users of the machine
    std::string oldIndex;  // of an older program
    std::string userIndex;
    bool webContentEnabled = false;  // whether lists of loops are read that are not on this disk yet

    // Those of the process, at first the standard ones.
    static IndexFolders& current();
};

// The loops that come with the program, whose index is none of those that are searched here.
bool isFactoryLoopFolder(const std::string& path);

}  // namespace loop
