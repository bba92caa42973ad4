// Reads the input as the list of keywords and as that of name rules, and finds keywords in a loop's path.
#include "kxloopmanagement/loop/NameKeywords.h"
#include "kxloopmanagement/ztcore/CException.h"
#include "platform/base/Log.h"
#include "platform/testing/TemporaryFolder.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size)
{
    static const TemporaryFolder folder;
    static const loop::KeywordDictionary none({});
    const LogCapture quiet;
    const std::filesystem::path file = folder.write("words", {reinterpret_cast<const char*>(data), size});
    const auto findIn = [&](const loop::KeywordDictionary& dictionary) {
        const loop::NameKeywords names(dictionary, file);
        loop::KeywordSet keywords;
        names.addKeywordsOfPath("Drums/Electric Guitar/Gtr_Funky-Kick 03.wav", keywords);
        // The input's own words, too.
        for (const auto& genre : dictionary.genres())
            names.addKeywordsOfPath(genre, keywords);
    };
    findIn(none);
    try {
        findIn(loop::KeywordDictionary(file));
    } catch (const ztcore::CException&) {
        // an entry of an unknown kind
    }
    return 0;
}
