// Plays a project through the engine, with one or two streams for each strip. Can be created from the project's data
// and destroyed at any time. Main thread only.
#pragma once

#include <map>
#include <vector>

#include "pelionpro/core/Strips/Strip.h"

class CDriver;

namespace pelion {

class FeedbackWatch;
class PeakNode;

using Strips = std::map<int32_t, std::unique_ptr<Strip>>;

class ProjectSound {
public:
    // Creates the streams of all strips.
    ProjectSound(CDriver& engine, const Strips& strips);
    ~ProjectSound();
    ProjectSound(const ProjectSound&) = delete;
    ProjectSound& operator=(const ProjectSound&) = delete;

    void add(Strip& strip);
    void remove(Strip& strip);

    // Call these after a strip's settings have changed.
    void updateChannels(Strip& strip);
    void updateInput(Strip& strip);
    void updateInputBypass(Strip& strip);
    void updateOutput(Strip& strip);
    void updateSend(Strip& strip, size_t send);

    // Inserts a slot's plug-in into the stream. It must be removed again before it is unloaded.
    void insert(Strip& strip, size_t slot);
    void take(Strip& strip, size_t slot);
    // Call it when a strip's instrument has changed: updates the strips that are fed by its extra outputs.
    void updateFedStrips(const Strip& strip);

    // Returns null if the device has no such input.
    std::unique_ptr<FeedbackWatch> watchForFeedback(const Strip& input);

    void wake(Strip& strip);
    // Applies changes to the engine now instead of at the next idle call.
    void compile();
    // Periodic work: puts strips to sleep, handles waiting notes, reads meters. holdsOutside: see
    // PnStripsHoldOutside().
    void idle(bool holdsOutside);

private:
    struct Place {
        StreamKind kind {};
        short index = 0;
        bool isPair = false;  // also uses the next stream
    };
    const Place* placeOf(const Strip& strip) const;
    bool findPlace(const Strip& strip, Place& place) const;
    bool feedsStrip(const Strip& instrument) const;
    bool isStillFed(const Strip& strip) const;
    bool isHowling(Strip& strip) const;
    void sleep(Strip& strip);
    void shareReturns();
    void readMeters(Strip& strip);
    void updateInputMeter(const Strip& strip, bool isNeeded);

    CDriver& m_engine;
    const Strips& m_strips;
    std::map<int32_t, Place> m_places;  // by instance
    // measure the signal before the plug-ins, for aux strips that an instrument feeds
    std::map<int32_t, PeakNode*> m_inputMeters;
};

}  // namespace pelion
