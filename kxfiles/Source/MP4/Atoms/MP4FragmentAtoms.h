// Movies in fragments. The movie atom then says in 'mvex' which values most samples of a track have, and the samples
// themselves come in 'moof' atoms. When they are read, they are merged into the tracks.
#pragma once

#include "kxfiles/Source/MP4/Atoms/MP4MediaAtoms.h"

namespace mp4 {

// Bits in the flags of a sample. The three bits from kPaddingShift on hold the padding.
constexpr uint32_t kIsNoSyncSample = 0x10000;
constexpr int kPaddingShift = 17;

struct SampleDefaults {
    uint32_t descriptionIndex = 0;
    uint32_t duration = 0;
    uint32_t size = 0;
    uint32_t flags = 0;
};

}  // namespace mp4

class MP4TrackExtendsAtom final : public MP4FullAtom {
public:
    MP4TrackExtendsAtom() : MP4FullAtom(bytes::fourCC("trex"), "track extends") {}

    uint32_t trackID = 0;
    mp4::SampleDefaults defaults;

private:
    void codeFields(MP4Coder& coder) override;
};

class MP4TrackFragmentHeaderAtom final : public MP4FullAtom {
public:
    // Flags for the optional fields that are stored.
    enum Flags : uint32_t {
        kHasBaseDataOffset = 0x01,
        kHasDescriptionIndex = 0x02,
        kHasDuration = 0x08,
        kHasSize = 0x10,
        kHasFlags = 0x20,
        kDurationIsEmpty = 0x010000,
        kBaseIsFragment = 0x020000,  // without an explicit base, offsets are relative to the movie fragment
    };

    MP4TrackFragmentHeaderAtom() : MP4FullAtom(bytes::fourCC("tfhd"), "track fragment header") {}

    uint32_t trackID = 0;
    uint64_t base_data_offset = 0;
    mp4::SampleDefaults defaults;

private:
    void codeFields(MP4Coder& coder) override;
};

// A run of consecutive samples.
class MP4TrackFragmentRunAtom final : public MP4FullAtom {
public:
    // Flags for the optional fields that are stored.
    enum Flags : uint32_t {
        kHasDataOffset = 0x001,
        kHasFirstFlags = 0x004,
        kHasDurations = 0x100,
        kHasSizes = 0x200,
        kHasSampleFlags = 0x400,
        kHasTimeOffsets = 0x800,
    };

    struct Sample {
        uint32_t duration = 0;
        uint32_t size = 0;
        uint32_t flags = 0;
        uint32_t compositionTimeOffset = 0;
    };

    MP4TrackFragmentRunAtom() : MP4FullAtom(bytes::fourCC("trun"), "track fragment run") {}

    int32_t data_offset = 0;  // from the fragment's base
    uint32_t first_sample_flags = 0;
    std::vector<Sample> samples;

    // Sets defaults that are still 0 to the values of the first sample; flags to that of `flagsFromSample`.
    void fillDefaults(mp4::SampleDefaults& defaults, size_t flagsFromSample) const;
    // Determines which values differ from the defaults and must be written.
    void computeFlags(const mp4::SampleDefaults& defaults);
    uint64_t getDataSize(const mp4::SampleDefaults& defaults) const;

private:
    void codeFields(MP4Coder& coder) override;
};

class MP4TrackFragmentAtom final : public MP4ContainerAtom, public MP4SampleReceiver {
public:
    MP4TrackFragmentAtom() : MP4ContainerAtom(bytes::fourCC("traf"), "track fragment") {}

    MP4TrackFragmentHeaderAtom* header = nullptr;
    mp4::SampleDefaults trackDefaults;  // those of the movie's 'trex' atom
    std::shared_ptr<MP4MediaDataAtom> mediaData;

    // All samples of a fragment must be added in the same way, and without a description.
    MP4Err addSamples(const MP4SampleBatch& batch, std::span<const uint8_t> data) override;
    MP4Err addSampleReferences(const MP4SampleBatch& batch, uint64_t offset) override;
    // Sets the offset of the fragment's data in the file.
    MP4Err shiftChunkOffsets(MP4OffsetShifts shifts) override;

    // Adds the samples of a parsed fragment to the tables of its media.
    MP4Err mergeIntoMedia(MP4MediaAtom& media);
    uint64_t getDataSize() const;

private:
    enum class Mode { Empty, HasData, HasReferences };

    MP4Err adopt(MP4Atom& child) override;
    void prepare() override;
    bool isWritten() const override { return !m_runs.empty(); }
    MP4Err addRun(const MP4SampleBatch& batch, int32_t dataOffset);
    MP4Err mergeRun(MP4MediaAtom& media, MP4TrackFragmentRunAtom& run) const;

    Mode m_mode = Mode::Empty;
    std::vector<MP4TrackFragmentRunAtom*> m_runs;
};
