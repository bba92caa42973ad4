// A track's media: its header, its handler, and the media information, which adds and reads samples.
#pragma once

#include "kxfiles/Source/MP4/Atoms/MP4DataReferences.h"
#include "kxfiles/Source/MP4/Atoms/MP4SampleTableAtom.h"

class MP4TrackAtom;

// Seconds since the beginning of 1904.
uint64_t MP4GetCurrentTime();

class MP4MediaHeaderAtom final : public MP4FullAtom {
public:
    MP4MediaHeaderAtom() : MP4FullAtom(bytes::fourCC("mdhd"), "media header") {}

    // The next three fields are stored with 64 bits in version 1, else with 32.
    uint64_t creationTime = 0;
    uint64_t modificationTime = 0;
    uint64_t duration = 0;
    uint32_t timeScale = 0;  // units per second
    uint16_t packedLanguage = 0;
    uint16_t lx_quality = 0;

private:
    void codeFields(MP4Coder& coder) override;
};

class MP4HandlerReferenceAtom final : public MP4FullAtom {
public:
    MP4HandlerReferenceAtom() : MP4FullAtom(bytes::fourCC("hdlr"), "handler reference") {}

    uint32_t lx_componentType = 0;
    uint32_t handlerType = 0;  // the type of media, such as 'soun'
    uint32_t lx_componentManufacturer = 0;
    uint32_t lx_componentFlags = 0;
    uint32_t lx_componentFlagsMask = 0;
    std::string name;

    // A counted name is stored with its length before it, and together with type and manufacturer.
    void setName(std::string newName, bool isCounted)
    {
        name = std::move(newName);
        m_hasCountedName = isCounted;
    }

private:
    void codeFields(MP4Coder& coder) override;
    void readName(MP4Coder& coder);
    void writeName(MP4Coder& coder);

    bool m_hasCountedName = false;
};

// Receives new samples: the media information, or a track fragment if the movie is written in fragments.
class MP4SampleReceiver {
public:
    virtual ~MP4SampleReceiver() = default;

    virtual MP4Err addSamples(const MP4SampleBatch& batch, std::span<const uint8_t> data) = 0;
    // For samples that are already in the file.
    virtual MP4Err addSampleReferences(const MP4SampleBatch& batch, uint64_t offset) = 0;
    virtual MP4Err shiftChunkOffsets(MP4OffsetShifts shifts) = 0;
};

class MP4MediaInformationAtom final : public MP4ContainerAtom, public MP4SampleReceiver {
public:
    MP4MediaInformationAtom() : MP4ContainerAtom(bytes::fourCC("minf"), "media information") {}

    MP4DataInformationAtom* dataInformation = nullptr;
    MP4SampleTableAtom* sampleTable = nullptr;
    MP4Atom* mediaTypeHeader = nullptr;

    // The open data handler, and the index of its data reference; null and 0 if none is open.
    std::shared_ptr<MP4DataHandler> dataHandler;
    uint32_t dataReferenceIndex = 0;

    // Creates the children for a new media. Without a location, samples are stored in the media data.
    MP4Err createForHandler(
        uint32_t handlerType, const std::string& location, std::shared_ptr<MP4MediaDataAtom> mediaData);

    MP4Err addSamples(const MP4SampleBatch& batch, std::span<const uint8_t> data) override;
    MP4Err addSampleReferences(const MP4SampleBatch& batch, uint64_t offset) override;
    MP4Err shiftChunkOffsets(MP4OffsetShifts shifts) override;
    MP4Err getDuration(uint32_t& duration) const;

    // Opens the data handler, unless it is open. Fails if the samples are in another file.
    MP4Err openDataReference(uint32_t index);
    void closeDataHandler();
    MP4Err setMediaDataAtom(const std::shared_ptr<MP4MediaDataAtom>& mediaData);

    MP4DataReferenceAtom* dataReference() const { return dataInformation ? dataInformation->dataReference : nullptr; }

    // ---- Offered: Corvina does not call these ----

    // Whether the file is there.
    MP4Err checkDataReference(uint32_t index, const MP4FileMapping* movieFile) const;

private:
    void code(MP4Coder& coder) override;
    MP4Err adopt(MP4Atom& child) override;
    MP4Err addDescription(std::span<const uint8_t> description);
    MP4Err findDataEntry(uint32_t index, MP4DataEntryAtom*& entry) const;

    MP4InputStream* m_inputStream = nullptr;  // from which the atom was parsed
};

class MP4MediaAtom final : public MP4ContainerAtom {
public:
    MP4MediaAtom() : MP4ContainerAtom(bytes::fourCC("mdia"), "media") {}

    MP4TrackAtom* track = nullptr;
    MP4MediaHeaderAtom* mediaHeader = nullptr;
    MP4HandlerReferenceAtom* handlerReference = nullptr;
    MP4MediaInformationAtom* mediaInformation = nullptr;

    // Creates the children for a new media of the track.
    MP4Err setupMedia(MP4TrackAtom& owner, uint32_t handlerType, uint32_t timeScale, const std::string& location);
    // Add samples of an object descriptor stream one at a time: their descriptors are replaced by references.
    MP4Err addSamples(const MP4SampleBatch& batch, std::span<const uint8_t> data);
    MP4Err addSampleReferences(const MP4SampleBatch& batch, uint64_t offset);
    MP4Err shiftChunkOffsets(MP4OffsetShifts shifts);
    MP4Err updateDuration();
    // Redirects all further samples to a fragment; null ends that.
    void setSampleReceiver(MP4SampleReceiver* receiver) { m_receiver = receiver; }

private:
    MP4Err adopt(MP4Atom& child) override;
    MP4SampleReceiver* receiver() const { return m_receiver ? m_receiver : mediaInformation; }

    MP4SampleReceiver* m_receiver = nullptr;
};
