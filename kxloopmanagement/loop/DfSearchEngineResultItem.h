// A loop that a search has found. A value, cheap to copy; two are equal when they are the same file.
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
        float length = 0;            // in seconds; 0 for what is no loop
        float tempo = 0;             // beats per minute; -1 for what is no loop
        int rootNote = kNoRootNote;  // 0 to 11: semitones above C
        int numberOfBeats = 0;
        bool isMidiFile = false;  // has notes besides its sound
        DfSignature signature;
        int fileMatch = 0;       // what the browser's match function has returned
        bool isWebLoop = false;  // known, but not on this disk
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
    // Asks the browser's match function how well such a loop fits; the tempo is times 10000.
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
