// Reads the input as the list of keywords and as that of name rules, and finds keywords in a loop's path.
#include <unistd.h>

#include <filesystem>
#include <fstream>

#include "kxloopmanagement/loop/NameKeywords.h"
#include "kxloopmanagement/ztcore/CException.h"
#include "platform/base/Log.h"

namespace {

struct Scratch {
    ~Scratch() { std::filesystem::remove(file); }
    std::filesystem::path file = "/dev/shm/corvina-keywords-" + std::to_string(getpid());
};

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size)
{
    static const Scratch scratch;
    static const loop::KeywordDictionary none({});
    const LogCapture quiet;
    std::ofstream(scratch.file, std::ios::binary).write(reinterpret_cast<const char*>(data), long(size));
    const auto findIn = [](const loop::KeywordDictionary& dictionary) {
        const loop::NameKeywords names(dictionary, scratch.file);
        loop::KeywordSet keywords;
        names.addKeywordsOfPath("Drums/Electric Guitar/Gtr_Funky-Kick 03.wav", keywords);
        // The input's own words, too.
        for (const auto& genre : dictionary.genres())
            names.addKeywordsOfPath(genre, keywords);
    };
    findIn(none);
    try {
        findIn(loop::KeywordDictionary(scratch.file));
    } catch (const ztcore::CException&) {
        // an entry of an unknown kind
    }
    return 0;
}
