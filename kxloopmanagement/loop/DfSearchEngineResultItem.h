// A loop in search results. A value type that is cheap to copy; equal if the file is the same.
#pragma once

#include <cmath>
#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <utility>

#include "kxloopmanagement/loop/CFileIndexInfo.h"

struct DfSignature {
    int16_t topNumber = 0;  // beats per bar; 0/0: any
    int16_t bottomNumber = 0;

    friend bool operator==(const DfSignature&, const DfSignature&) = default;
};

class DfSearchEngineResultItem {
public:
    static constexpr int kNoRootNote = -1;

    // Everything but the file's name.
    struct Facts {
        float length = 0;            // in seconds; 0 if it is not a loop
        float tempo = 0;             // beats per minute; -1 if it is not a loop
        int rootNote = kNoRootNote;  // 0 to 11: semitones above C
        int numberOfBeats = 0;
        bool isMidiFile = false;  // also contains notes
        DfSignature signature;
        int fileMatch = 0;       // result of the browser's match function
        bool isWebLoop = false;  // known, but not downloaded yet
    };

    DfSearchEngineResultItem(std::string filename, const Facts& facts)
        : m_filename(std::make_shared<const std::string>(std::move(filename))), m_facts(facts)
    {
    }

    const std::string& filename() const { return *m_filename; }  // the absolute path, in the bytes that the disk has
    float length() const { return m_facts.length; }
    float tempo() const { return m_facts.tempo; }
    int rootNote() const { return m_facts.rootNote; }
    int numberOfBeats() const { return m_facts.numberOfBeats; }
    bool isMidiFile() const { return m_facts.isMidiFile; }
    bool isWebLoop() const { return m_facts.isWebLoop; }
    DfSignature signature() const { return m_facts.signature; }
    int fileMatch() const { return m_facts.fileMatch; }
    // Updates fileMatch() with the browser's match function. The tempo is passed in units of 1/10000 bpm.
    void updateFileMatch(const std::function<int(int rootNote, int tempo)>& match)
    {
        const bool isPossible = std::abs(m_facts.tempo) < loop::AdditionalFileInfo::kMaxTempo;
        const int tempo = isPossible ? int(m_facts.tempo * 10'000.0) : 0;
        m_facts.fileMatch = match ? match(m_facts.rootNote, tempo) : 0;
    }

    friend bool operator==(const DfSearchEngineResultItem& a, const DfSearchEngineResultItem& b)
    {
        return a.m_filename == b.m_filename || *a.m_filename == *b.m_filename;
    }

private:
    std::shared_ptr<const std::string> m_filename;
    Facts m_facts;
};

template <>
struct std::hash<DfSearchEngineResultItem> {
    size_t operator()(const DfSearchEngineResultItem& item) const { return hash<string>()(item.filename()); }
};
