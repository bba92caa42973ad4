// The edits of a track: which parts of its media play at what time. Edits count from 1.
#pragma once

#include "kxfiles/Source/MP4/Atoms/MP4Atom.h"

class MP4EditListAtom final : public MP4FullAtom {
public:
    static constexpr int64_t kNoMedia = -1;

    struct Edit {
        uint64_t duration = 0;         // in units of the movie
        int64_t mediaTime = kNoMedia;  // in units of the media; negative in an empty edit, which is silent
        uint32_t rate = 1;             // whole numbers only

        bool isEmpty() const { return mediaTime < 0; }
        friend bool operator==(const Edit&, const Edit&) = default;
    };

    // What plays at a time of the movie.
    struct Place {
        int64_t mediaTime = kNoMedia;
        uint32_t rate = 0x10000;
    };

    MP4EditListAtom() : MP4FullAtom(bytes::fourCC("elst"), "edit list") {}

    const std::vector<Edit>& edits() const { return m_edits; }
    uint32_t getTotalDuration() const;

    // Only the first edit can have a start time, which inserts silence before it. Pass -1 for all others.
    MP4Err insertSegment(int32_t movieStart, const Edit& edit);

    // ---- Offered: Corvina does not call these ----

    // The silence at the start; 0 if there is none.
    uint32_t getInitialEmptyDuration() const;
    // Null if there is no such edit. `start` is in units of the movie.
    const Edit* getEdit(uint32_t index, uint64_t& start) const;
    // Time is converted in whole seconds.
    MP4Err mapMovieTime(uint64_t time, uint32_t movieTimeScale, uint32_t mediaTimeScale, Place& place) const;

    // Sets the duration of the silence at the start. An empty list also gets an edit with the total duration.
    void setInitialEmptyEdit(uint32_t duration, uint64_t totalDuration);

private:
    void codeFields(MP4Coder& coder) override;

    std::vector<Edit> m_edits;
};

class MP4EditAtom final : public MP4ContainerAtom {
public:
    MP4EditAtom() : MP4ContainerAtom(bytes::fourCC("edts"), "edit") {}

    MP4EditListAtom* editList = nullptr;

    uint32_t getTotalDuration() const { return editList ? editList->getTotalDuration() : 0; }

private:
    MP4Err adopt(MP4Atom& child) override
    {
        return child.type == bytes::fourCC("elst") ? place(editList, child, MP4ErrNotFound) : MP4ErrNone;
    }
};
