// A test user with an index of loops, which are silent files. Created for each test.
//
//     LoopLibrary library;
//     library.add("Funk Beat 01.wav", {"Drums", "Funk"}, {.tempo = 100});
//     sharedSEWrapper().reloadKeywords();
#pragma once

#include <vector>

#include "kxloopmanagement/loop/DfSearchEngineInnerWrapper.h"
#include "pelionloopbrowser/LBPreferences.h"
#include "pelionloopbrowser/Library/SharedSearchEngine.h"
#include "pelionloopbrowser/LoopBrowserController.h"
#include "pelionloopbrowser/Packs/DfVelvoManager.h"
#include "pelionloopbrowser/tests/OwnHome.h"
#include "platform/testing/AudioChunks.h"

inline namespace loopbrowser_testing {

// A file that the index takes when there is a keyword in its name.
inline QByteArray silentLoop()
{
    // Samples of 8 bits are unsigned in WAV files, so silence is the middle value 0x80; zeros
    // would be the lowest level.
    const auto bytes = waveFile(waveFormat(1, 1, 8, 1000) + waveChunk("data", std::string(4000, '\x80')));
    return QByteArray::fromStdString(bytes);
}

class LoopLibrary {
public:
    LoopLibrary()
    {
        // Drops what an earlier test may have left, so that the shared objects are made anew with
        // the folders of this home.
        forgetSharedObjects();
        QDir().mkpath(LBPreferences::sharedPreferences().factoryLoopIndexFolder());
        // Called for its effect only, after the factory index folder has been made.
        sharedSEWrapper();
        QDir().mkpath(root());
        m_index = DfSearchEngineInnerWrapper::sharedInnerWrapper().engine().findOrCreateIndexFile(enginePath(root()));
        // Set by hand, since the records come from add() and not from a scan of the folder.
        m_index->setState(loop::IndexState::Complete);
    }
    ~LoopLibrary()
    {
        // The reference to the index is let go before the shared engine is deleted.
        m_index = {};
        forgetSharedObjects();
    }

    struct Facts {
        float tempo = 120;
        int rootNote = 0;  // a MIDI note
        int beats = 8;
        bool isMidi = false;
        // When false, add() only makes the record and writes no file, which keeps large libraries
        // quick to build.
        bool isOnDisk = true;
        loop::TimeSignature signature;
    };

    // Returns the file's path.
    QString add(const QString& name, const std::vector<std::string>& keywords, const Facts& facts)
    {
        const auto path = root() + '/' + name;
        if (facts.isOnDisk)
            OwnHome::write(path);
        loop::CFileIndexInfo record;
        record.fileName.assign(enginePath(path));
        record.timeSignature = facts.signature;
        record.additionalFileInfo = {.tempo = facts.tempo, .rootNote = facts.rootNote, .numberOfBeats = facts.beats};
        record.contentFileType = facts.isMidi ? loop::ContentFileType::Midi : loop::ContentFileType::Audio;
        std::vector<loop::SearchKey> keys;
        for (const auto& keyword : keywords) {
            keys.emplace_back(keyword);
            // Each keyword goes into the record and, as a search key, to the index. A caller must
            // not pass more keywords than descriptorKeywords has room for.
            record.descriptorKeywords[size_t(record.descriptorCount++)] = keys.back();
        }
        m_index->addRecord(record, keys);
        return path;
    }
    // An overload and not a default argument, because the member initializers of Facts cannot be
    // used there before the enclosing class is complete.
    QString add(const QString& name, const std::vector<std::string>& keywords) { return add(name, keywords, {}); }

    QString root() const { return home.user() + "/loops"; }

    // Stands before m_index, so the environment is set up before the constructor asks for a folder
    // and is restored last.
    const OwnHome home;

private:
    static void forgetSharedObjects()
    {
        DfVelvoManager::deleteSharedVelvoManager();
        LoopBrowserController::deleteSharedObjects();
        deleteSharedSEWrapper();
        DfSearchEngineWrapper::deleteSharedObjects();
    }

    loop::CIndexFileRef m_index;
};

}  // namespace loopbrowser_testing
