// Reads the samples of a track in the order of its edits.
//
//     std::unique_ptr<MP4TrackReader> reader;
//     MP4CreateTrackReader(track, reader);
//     while (reader->getNextAccessUnit(data, sample) == MP4ErrNone)
//         play(data, sample);
#pragma once

#include <optional>

#include "kxfiles/Source/MP4/MP4Track.h"

constexpr MP4Err kMP4EndOfStream = 1;

class MP4TrackReader {
public:
    ~MP4TrackReader();
    MP4TrackReader(const MP4TrackReader&) = delete;

    // For the descriptors in the samples of an object descriptor stream. Packets cannot have one.
    void setSLConfig(const MP4SLConfig& config) { m_slConfig = config; }

    // Times are those of the track, in units of its media.
    MP4Err getNextAccessUnit(MP4Handle& data, MP4Sample& sample);
    // Like getNextAccessUnit(), but preceded by a header with packet number and time stamps.
    MP4Err getNextPacket(MP4Handle& packet);

private:
    friend MP4Err MP4CreateTrackReader(MP4TrackAtom& track, std::unique_ptr<MP4TrackReader>& reader);

    // The samples of an edit; without edits, all. Times are in units of the media.
    struct Stretch {
        uint64_t trackStart = 0;
        uint64_t mediaStart = 0;
        uint64_t trackEnd = UINT64_MAX;
        uint32_t nextSample = 1;
        uint32_t lastSample = 0;
    };

    explicit MP4TrackReader(MP4TrackAtom& track, MP4MediaAtom& media) : m_track(track), m_media(media) {}
    MP4Err start();
    // Passes over silence.
    MP4Err loadEdit();

    MP4TrackAtom& m_track;
    MP4MediaAtom& m_media;
    std::optional<MP4SLConfig> m_slConfig;
    Stretch m_stretch;
    uint32_t m_edit = 1;
    uint32_t m_numEdits = 0;
    uint8_t m_packetNumber = 0;  // 5 bits
    bool m_rewritesCommands = false;
};

MP4Err MP4CreateTrackReader(MP4TrackAtom& track, std::unique_ptr<MP4TrackReader>& reader);
