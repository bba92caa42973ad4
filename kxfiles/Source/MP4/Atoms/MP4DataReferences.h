// The location of sample data: in the movie's own file, in its 'mdat' atoms, or in an external file. External files to
// which a file refers are never opened.
#pragma once

#include "kxfiles/Source/MP4/Atoms/MP4Atom.h"

struct MP4FileMapping;

// The sample data. For a new movie they are in memory; for an opened file they stay in the file, and several such atoms
// are merged into one.
class MP4MediaDataAtom final : public MP4Atom {
public:
    struct FileRange {
        uint64_t offset = 0;  // in the stream
        uint64_t size = 0;
        uint64_t position = 0;  // in this atom
    };

    MP4MediaDataAtom() : MP4Atom(bytes::fourCC("mdat"), "media data") {}

    uint64_t dataSize() const;
    const std::vector<FileRange>& fileRanges() const { return m_fileRanges; }
    MP4Err addData(std::span<const uint8_t> data);
    // Both must be from the same stream.
    void appendMediaData(const MP4MediaDataAtom& other);
    // Fails if the range does not exist.
    MP4Err read(uint64_t offset, std::span<uint8_t> data) const;

private:
    void code(MP4Coder& coder) override;
    bool isWritten() const override { return dataSize() > 0; }

    MP4InputStream* m_stream = nullptr;
    std::vector<FileRange> m_fileRanges;
    MP4Handle m_data;  // follows the ranges
};

// Reads the samples of a media. Offsets count from the start of what it reads.
class MP4DataHandler {
public:
    virtual ~MP4DataHandler() = default;
    virtual MP4Err read(uint64_t offset, std::span<uint8_t> data) = 0;
    virtual uint64_t size() const = 0;
};

class MP4MediaDataHandler final : public MP4DataHandler {
public:
    explicit MP4MediaDataHandler(std::shared_ptr<const MP4MediaDataAtom> mediaData) : m_mediaData(std::move(mediaData))
    {
    }
    MP4Err read(uint64_t offset, std::span<uint8_t> data) override { return m_mediaData->read(offset, data); }
    uint64_t size() const override { return m_mediaData->dataSize(); }

private:
    const std::shared_ptr<const MP4MediaDataAtom> m_mediaData;
};

// The movie's whole file.
class MP4FileDataHandler final : public MP4DataHandler {
public:
    explicit MP4FileDataHandler(MP4InputStream& stream) : m_stream(stream) {}
    MP4Err read(uint64_t offset, std::span<uint8_t> data) override { return m_stream.readAt(offset, data); }
    uint64_t size() const override { return m_stream.size(); }

private:
    MP4InputStream& m_stream;
};

// A file with samples. An entry without a location stands for the movie's own file.
class MP4DataEntryAtom : public MP4FullAtom {
public:
    static constexpr uint32_t kSelfContained = 1;  // a flag

    // True if its samples are read from the movie's file, which requires that no other flag is set. With other flags,
    // kSelfContained only means that no location is written, and that chunk offsets are adjusted when the file's layout
    // changes.
    bool isMovieFile() const { return flags == kSelfContained; }
    bool isSelfContained() const { return flags & kSelfContained; }

    std::shared_ptr<MP4MediaDataAtom> mediaData;  // receives the entry's new samples; null if they are in another file
    std::string location;

    // The size of the entry's samples, which is also the offset of the next one.
    uint64_t getDataSize() const { return mediaData ? mediaData->dataSize() : m_dataSize; }
    MP4Err addData(std::span<const uint8_t> data);
    // Fails if the entry has its own media data, as samples cannot then be in another file.
    MP4Err checkSampleReference() const { return mediaData ? MP4ErrBadArgument : MP4ErrNone; }

protected:
    using MP4FullAtom::MP4FullAtom;

private:
    uint64_t m_dataSize = 0;
};

class MP4DataEntryURLAtom final : public MP4DataEntryAtom {
public:
    MP4DataEntryURLAtom() : MP4DataEntryAtom(bytes::fourCC("url "), "data entry URL") {}

private:
    void codeFields(MP4Coder& coder) override;
};

class MP4DataEntryURNAtom final : public MP4DataEntryAtom {
public:
    MP4DataEntryURNAtom() : MP4DataEntryAtom(bytes::fourCC("urn "), "data entry URN") {}

    std::string nameURN;

private:
    void codeFields(MP4Coder& coder) override;
};

// The entries count from 1.
class MP4DataReferenceAtom final : public MP4FullAtom {
public:
    MP4DataReferenceAtom() : MP4FullAtom(bytes::fourCC("dref"), "data reference") {}

    uint32_t getEntryCount() const { return uint32_t(m_entries.size()); }
    // Returns null if the index is invalid or the kind of entry is unknown.
    MP4DataEntryAtom* getEntry(uint32_t index) const;
    void addAtom(std::unique_ptr<MP4Atom> entry) { m_entries.push_back(std::move(entry)); }

private:
    void codeFields(MP4Coder& coder) override;

    std::vector<std::unique_ptr<MP4Atom>> m_entries;
};

class MP4DataInformationAtom final : public MP4ContainerAtom {
public:
    MP4DataInformationAtom() : MP4ContainerAtom(bytes::fourCC("dinf"), "data information") {}

    MP4DataReferenceAtom* dataReference = nullptr;

private:
    MP4Err adopt(MP4Atom& child) override;
};

// ---- Offered: Corvina does not call these ----

// Resolves an entry's location relative to the folder of the movie's file. Fails for the movie's own file.
MP4Err MP4ResolveDataEntryPath(const MP4FileMapping* movieFile, const MP4DataEntryAtom& entry, std::string& path);
// Only checks whether the file exists.
MP4Err MP4DataEntryExists(const MP4FileMapping* movieFile, const MP4DataEntryAtom& entry);
