// Indexes folders of loops and searches them, even during indexing. The index files are stored in INDEXFOLDER.
//     loopsearch INDEXFOLDER
// Commands are lines of standard input; each result ends with an empty line.
//     index FOLDER                              begins in the background
//     wait                                      until that is done; says how many files were indexed, and how many not
//     find [KEYWORD,KEYWORD...]                 the paths of loops that have all
//     name TEXT | key 0..11 or -1 | scale 0..4 | signature 3/4       filters for the next searches
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <iostream>
#include <sstream>
#include <thread>

#include "kxloopmanagement/loop/DfSearchEngineWrapper.h"

namespace {

std::vector<std::string> split(const std::string& text)
{
    std::vector<std::string> parts;
    std::istringstream words(text);
    for (std::string part; std::getline(words, part, ',');)
        parts.push_back(part);
    return parts;
}

DfSignature signatureOf(const std::string& text)
{
    int top = 0;
    int bottom = 0;
    std::sscanf(text.c_str(), "%d/%d", &top, &bottom);
    return {int16_t(top), int16_t(bottom)};
}

class Session {
public:
    void answer(const std::string& command, const std::string& value)
    {
        if (command == "index")
            index(value);
        else if (command == "wait")
            waitForIndex();
        else if (command == "find")
            find(split(value));
        else if (command == "name")
            m_engine.setSearchNameFilter(value);
        else if (command == "key")
            m_engine.setProjectKey(std::atoi(value.c_str()));
        else if (command == "scale")
            m_engine.setSearchKeyType(std::atoi(value.c_str()));
        else if (command == "signature")
            m_engine.setSearchSignature(signatureOf(value));
        else
            std::cout << "unknown question\n";
        std::cout << std::endl;
    }

private:
    void index(const std::string& folder)
    {
        m_folder = folder;
        if (!m_engine.startIndexingForDirectory(folder))
            std::cout << "failed\n";
    }

    void waitForIndex()
    {
        while (m_engine.isBackgroundIndexingRunning())
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
        const long notIndexed = m_engine.finishIndexingForDirectory(m_folder);
        std::cout << m_engine.indexedFilesInLastIndexing() << " indexed, " << notIndexed << " not\n";
    }

    void find(const std::vector<std::string>& keywords)
    {
        m_engine.setSearchKeywordArray(m_engine.localizedKeywordsForRealKeywords(keywords));
        for (const auto& loop : keywords.empty() ? m_engine.infoForFilters() : m_engine.doSearch())
            std::cout << loop.filename() << "\n";
    }

    DfSearchEngineWrapper m_engine;
    std::string m_folder;
};

}  // namespace

int main(int count, char** arguments)
{
    if (count != 2) {
        std::fprintf(stderr, "loopsearch INDEXFOLDER\n");
        return EXIT_FAILURE;
    }
    DfSearchEngineWrapper::setIndexDirectory(arguments[1]);
    DfSearchEngineWrapper::setUserIndexDirectory({});
    DfSearchEngineWrapper::setOldIndexDirectory({});
    {
        Session session;
        for (std::string line; std::getline(std::cin, line);) {
            const auto space = std::min(line.find(' '), line.size());
            session.answer(line.substr(0, space), line.substr(std::min(space + 1, line.size())));
        }
    }
    DfSearchEngineWrapper::deleteSharedObjects();
}
