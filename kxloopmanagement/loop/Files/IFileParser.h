// Reads the musical information, search tags and sound format of a loop file. There is a parser for each format. It
// reads only the requested parts, each once, from the file's headers:
//
//     const auto file = IFile::createFile(path);
//     auto& parser = *file->parser();
//     parser.parse(ParseFlag::BasicInfo | ParseFlag::Category);
//     std::cout << parser.basicInfo().numberOfBeats << " beats in " << parser.duration() << " seconds\n";
//
// If a file does not have the parser's format, the first parse() throws a CException. Other missing or damaged data
// keep their defaults.
#pragma once

#include <algorithm>
#include <optional>
#include <string>
#include <vector>

#include "frameworks/KxCore/core/LoopMetadata.h"
#include "kxloopmanagement/loop/Files/Chunks.h"
#include "kxloopmanagement/loop/Files/TransientDetection.h"

namespace loop {

namespace ParseFlag {
enum : uint16_t {
    BasicInfo = 1,        // beats, key, signature, loop or one-shot
    Transients = 2,       // analyses the sound if the file does not list them
    TextChunks = 4,       // name, author and so on
    Format = 8,           // known after any parse()
    Data = 16,            // the same
    Category = 32,        // search tags; in CAF files also the data of BasicInfo
    TransientCheck = 64,  // whether the file lists its transients
};
}

struct SearchTags {
    std::string category;  // the instrument
    std::string subcategory;
    std::string genre;
    std::vector<std::string> descriptors;
};

struct FileTexts {
    std::string name;
    std::string author;
    std::string copyright;
    std::string annotation;
};

class IFileParser : public ztcore::CSharedObject {
public:
    explicit IFileParser(IFileDataRef fileData) : m_fileData(std::move(fileData)) {}

    virtual void parse(uint16_t flags);

    // Whether the file strictly conforms to its format.
    virtual bool validate() { return true; }

    const tagging::BasicTaggingChunk& basicInfo() const { return m_basicInfo; }
    bool isOneShot() const { return m_basicInfo.loopType == kOneShot; }
    uint32_t beatsAsStored() const { return m_beatsAsStored; }  // 0 if they were estimated
    int32_t quarterNoteCount() const;                           // 0 without a signature
    const std::optional<SearchTags>& searchTags() const { return m_searchTags; }
    const FileTexts& texts() const { return m_texts; }
    bool isMidiFile() const { return m_isMidiFile; }  // the loop has notes too

    // Throws when the file has none.
    const AudioStreamBasicDescription& getFormat() const;
    int64_t dataOffset() const { return m_dataOffset; }
    int64_t dataLength() const { return m_dataLength; }
    virtual float duration() const { return float(seconds()); }

    bool areTransientsValid() const { return m_areTransientsValid; }  // stored in the file and up to date

    // From 0 to 100; higher values also detect weaker onsets.
    void setSensitivity(int32_t sensitivity) { m_sensitivity = sensitivity; }
    int32_t sensitivity() const { return m_sensitivity; }
    void setDivision(int32_t division) { m_division = division; }  // grid divisions per 4/4 bar
    int32_t division() const { return m_division; }
    // Detects transients in the sound, replacing the current ones.
    void detectTransients();

    void setFileData(IFileDataRef fileData) { m_fileData = std::move(fileData); }

    // ---- Offered: Corvina does not call these ----

    // Positions are in frames of the file or, if set, at the target sample rate.
    std::vector<TransientMarker> getTransients() const;
    void setTargetSampleRate(double rate) { m_targetSampleRate = rate; }
    int64_t targetDataLength() const;

protected:
    static constexpr int16_t kOneShot = 2;

    // The parsing steps. They use chunks(), which parse() has listed after the container's header.
    virtual void readContainerHeader() = 0;  // leaves the file's position at the first chunk
    virtual std::vector<Chunk> listChunks() { return loop::listChunks(file()); }
    virtual void readDataChunk() = 0;
    virtual void readFormat() = 0;
    virtual void readBasicInfo() {}
    virtual void readTransients() {}
    virtual void readTextChunks() {}
    virtual void readCategory() {}
    virtual void checkTransients() {}

    IFileData& file() const { return *m_fileData; }
    const std::vector<Chunk>& chunks() const { return m_chunks; }
    const Chunk* findChunk(const char (&type)[5]) const;
    // Seeks to the data of the first chunk of that type in an AIFF or WAVE file; returns false if there is none.
    // Ignores the size of a chunk at the start of the file, as it is 0 in unfinished recordings.
    bool seekContainer(const char (&type)[5]);

    void setFormat(const AudioStreamBasicDescription& format);
    // Sets the location of the sound: starts `headerSize` bytes into its chunk, and ends with the chunk or the file.
    void setData(const Chunk& chunk, int64_t headerSize);
    int64_t frameCount() const;
    double seconds() const;

    // For files that do not describe their music: a loop in 4/4 with estimated beats, or a one-shot if it is very short
    // or long.
    void estimateMusic();
    // Estimates the number of beats: the smallest power of two with a tempo of at least 75 bpm.
    void estimateBeats();

    // For validate(): true if this container extends to the end of the AIFF or WAVE file, and starts with these two
    // chunks.
    bool beginsWith(const char (&container)[5], const char (&first)[5], const char (&second)[5]);

    tagging::BasicTaggingChunk m_basicInfo;
    uint32_t m_beatsAsStored = 0;
    std::optional<SearchTags> m_searchTags;
    FileTexts m_texts;
    bool m_isMidiFile = false;
    std::vector<TransientMarker> m_transients;
    bool m_areTransientsValid = false;

private:
    void parseHeader();

    IFileDataRef m_fileData;
    uint16_t m_doneFlags = 0;
    std::vector<Chunk> m_chunks;
    std::optional<AudioStreamBasicDescription> m_format;
    int64_t m_dataOffset = 0;
    int64_t m_dataLength = 0;
    int32_t m_sensitivity = 0;
    int32_t m_division = 16;
    double m_targetSampleRate = 0;
    std::optional<BlockEnergies> m_energies;
};

using IFileParserRef = ztcore::Ref<IFileParser>;

}  // namespace loop
