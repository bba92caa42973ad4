// An envelope: attack, hold, decay, sustain, release. Its level is calculated per segment; within a segment the gain is
// interpolated linearly. Positions and lengths are in frames. Real-time safe.
#pragma once

#include "kxaudioengine/Engine/EngineTypes.h"

class CADSR {
public:
    static constexpr Long kNoRelease = 0x40000000;

    struct Times {
        Long attack = 0;
        Long hold = 0;
        Long decay = 0;
        double sustain = 1;
        Long release = 0;
        Long releaseStart = kNoRelease;
        int attackCurve = 0;         // see Fade
        // true: decay and release fall by 20 dB in their time; false: down to their final level
        bool isExponential = false;
    };

    // Restarts the envelope, optionally at a later position. Returns the length of the release.
    Long SetParam(const Times& times, Long startPosition = 0);

    // Sets the start of the release, unless it has already begun; `position` may be in the past. A negative `release`
    // keeps the old length. Returns the end of the release, like endNow().
    Long SetEnd(Long position, Long release = -1);
    // Starts a release of that length immediately.
    Long endNow(Long release);

    // Frames until the end of the current linear segment.
    Long stretch() const { return isSustained(1) ? m_releaseStart - m_position : stretchOfSegment(); }
    // Returns the current level and the one after `frames` frames (at most stretch()), and advances by these.
    struct Levels {
        double from;
        double to;
    };
    Levels GetFadeValues(Long frames)
    {
        if (!isSustained(frames))
            return moveOn(frames);
        m_position += frames;
        return { m_level, m_level };
    }
    // Advances by any number of frames.
    void skip(Long frames)
    {
        if (isSustained(frames))
            m_position += frames;
        else
            moveFar(frames);
    }

    // True during sustain. The envelope's start can then be shifted without changing the level.
    bool isSustaining() const { return m_position >= m_decayEnd && m_position < m_releaseStart; }
    void moveStart(Long frames)
    {
        m_position -= frames;
        m_attackEnd = m_holdEnd = m_decayEnd = 0;
    }

    double level() const { return m_level; }
    Long position() const { return m_position; }
    Long releaseStart() const { return m_releaseStart; }
    // False after the envelope was ended immediately.
    bool isSounding() const { return m_releaseStart >= 1; }

private:
    // Fast path for the most frequent case.
    bool isSustained(Long frames) const
    {
        return m_position >= m_decayEnd && m_position + frames <= m_releaseStart && m_level == m_sustain;
    }
    Levels moveOn(Long frames);
    void moveFar(Long frames);
    enum class Segment { Attack, Hold, Decay, Sustain, Release, Over };
    Segment segment() const;
    Long stretchOfSegment() const;
    double levelAt(Long position) const;
    void beginRelease();
    Long releaseDuration(Long release) const;

    Long m_position = 0;
    Long m_attackEnd = 0;
    Long m_holdEnd = 0;
    Long m_decayEnd = 0;
    Long m_releaseStart = kNoRelease;
    Long m_releaseEnd = kNoRelease;
    int m_attackCurve = 0;
    bool m_isExponential = false;
    double m_sustain = 1;
    double m_level = 1;
    Long m_decayRamp = 0;        // duration of the full decay ramp
    Long m_releaseRamp = 0;      // duration of the full release ramp; 0: the release has not begun
    double m_releaseOffset = 0;  // offset from m_position to the position on the release ramp
};
