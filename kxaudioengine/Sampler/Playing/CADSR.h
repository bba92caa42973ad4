// An envelope: attack, hold, decay, sustain, release. Its level is asked for stretch by stretch, and in each the
// sound's gain goes along a line. Positions and lengths are frames. A plain record; nothing in it allocates or locks.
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
        bool isExponential = false;  // decay and release fall by 20 dB in their time, else to their end
    };

    // Starts anew, or at a later position. Answers how long the release will last.
    Long SetParam(const Times& times, Long startPosition = 0);

    // Moves the release, unless it has begun, to a position that may lie in the past. A length below 0 keeps the old
    // one. Answers the end of the release, as endNow() does.
    Long SetEnd(Long position, Long release = -1);
    // Begins a release of that length at once.
    Long endNow(Long release);

    // How long the level goes on as it now does.
    Long stretch() const { return isSustained(1) ? m_releaseStart - m_position : stretchOfSegment(); }
    // The level now and after so many frames, at most stretch(). Moves on by these.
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
    // Moves on by any number of frames.
    void skip(Long frames)
    {
        if (isSustained(frames))
            m_position += frames;
        else
            moveFar(frames);
    }

    // True while only a release can change the level. Then the envelope can count from a start that lies so much later.
    bool isSustaining() const { return m_position >= m_decayEnd && m_position < m_releaseStart; }
    void moveStart(Long frames)
    {
        m_position -= frames;
        m_attackEnd = m_holdEnd = m_decayEnd = 0;
    }

    double level() const { return m_level; }
    Long position() const { return m_position; }
    Long releaseStart() const { return m_releaseStart; }
    // True until it is ended at once.
    bool isSounding() const { return m_releaseStart >= 1; }

private:
    // Mostly nothing happens.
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
    Long m_decayRamp = 0;        // how long the decay would take to fall as far as it can
    Long m_releaseRamp = 0;      // the same; 0: the release has not begun
    double m_releaseOffset = 0;  // the place on that ramp at which the release began, less its position
};
