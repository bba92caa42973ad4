// Loop files for tests of the index, which are plain text: their keywords, one a line, then what else they say, such as
// "root 57". An empty file is no loop.
//
//     PlainLoops loops;
//     loops.add("Drums/Beat 01.aif", "Drums\nKick\nroot 57");
//     CSearchEngine engine(PlainLoops::read);
#pragma once

#include <filesystem>
#include <fstream>
#include <sstream>
#include <string>

#include "kxloopmanagement/loop/IndexFolders.h"
#include "kxloopmanagement/loop/ReadLoopFile.h"
#include "kxloopmanagement/ztcore/CException.h"
#include "platform/testing/TemporaryFolder.h"

class PlainLoops {
public:
    // Creates separate folders for the index files.
    PlainLoops()
    {
        // These folders are shared by the whole program, so a PlainLoops must be made before an
        // engine that is to use them.
        loop::IndexFolders::current() = {
            .index = folder.path() / "index", .oldIndex = folder.path() / "old", .userIndex = folder.path() / "user"};
    }

    std::string root() const { return folder.path() / "loops"; }
    std::string add(const std::string& name, std::string_view text) const
    {
        // Writing to a name that exists replaces the text, which is how tests change a loop or,
        // with an empty text, break it.
        return folder.write("loops/" + name, text);
    }
    void remove(const std::string& name) const { std::filesystem::remove(root() + "/" + name); }

    static loop::LoopFile read(const std::string& path)
    {
        std::ifstream text(path);
        if (!text)
            ztcore::CException(ztcore::ErrorType::IO, "failed to open file '%s'", path.c_str()).raise();
        loop::LoopFile file;
        file.timeSignature = {4, 4};
        file.additionalFileInfo = {.tempo = 120, .numberOfBeats = 8};
        file.needsNameKeywords = path.ends_with(".wav");
        bool isLoop = false;
        // Any line makes the file a loop, even one that takeLine does not understand, since the
        // flag is set after each. Only a file without lines leaves it false.
        for (std::string line; std::getline(text, line); isLoop = true)
            takeLine(line, file);
        if (!isLoop)
            ztcore::CParamException("'%s' is no loop", path.c_str()).raise();
        return file;
    }

    TemporaryFolder folder;

private:
    static void takeLine(const std::string& line, loop::LoopFile& file)
    {
        std::istringstream words(line);
        std::string name;
        int value = 0;
        // The whole line must be a keyword. Otherwise the next condition reads name and value for
        // all branches below it: "key 2" fills both, fails on "root" and goes on to "key". Without
        // a number, as in "midi", value is 0.
        if (const auto* keyword = loop::KeywordDictionary::shared().find(line))
            file.searchTags.insert(*keyword);
        else if (words >> name >> value && name == "root")
            file.additionalFileInfo.rootNote = value;
        else if (name == "key")
            file.keyType = loop::KeyType(value);
        else if (name == "beats")
            file.timeSignature.topNumber = int16_t(value);
        else if (name == "midi")
            file.contentFileType = loop::ContentFileType::Midi;
    }
};
