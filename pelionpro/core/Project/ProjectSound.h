// A project as the engine plays it: for each strip a stream, or a pair of them. Made from the project's data at any
// time, and ended without a trace. Main thread.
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
    // Plays all strips.
    ProjectSound(CDriver& engine, const Strips& strips);
    ~ProjectSound();
    ProjectSound(const ProjectSound&) = delete;
    ProjectSound& operator=(const ProjectSound&) = delete;

    void add(Strip& strip);
    void remove(Strip& strip);

    // After a change of the strip's settings.
    void updateChannels(Strip& strip);
    void updateInput(Strip& strip);
    void updateInputBypass(Strip& strip);
    void updateOutput(Strip& strip);
    void updateSend(Strip& strip, size_t send);

    // Puts the plug-in of a slot to work. Before it is unloaded it has to be taken out.
    void insert(Strip& strip, size_t slot);
    void take(Strip& strip, size_t slot);
    // The strip has another instrument, or none: for the strips that hear its further outputs.
    void updateFedStrips(const Strip& strip);

    // Null when the device has no such input.
    std::unique_ptr<FeedbackWatch> watchForFeedback(const Strip& input);

    void wake(Strip& strip);
    // Has the engine play what has changed, ahead of the next idle call.
    void compile();
    // What has to be seen to again and again: strips that fall asleep or doze off, notes, meters.
    void idle();

private:
    struct Place {
        StreamKind kind {};
        short index = 0;
        bool isPair = false;  // and the next one
    };
    const Place* placeOf(const Strip& strip) const;
    bool findPlace(const Strip& strip, Place& place) const;
    void sleep(Strip& strip);
    void readMeters(Strip& strip);
    void updateInputMeter(const Strip& strip, bool isNeeded);

    CDriver& m_engine;
    const Strips& m_strips;
    std::map<int32_t, Place> m_places;  // by instance
    std::map<int32_t, PeakNode*> m_inputMeters;  // before the plug-ins of auxes that an instrument feeds
};

}  // namespace pelion
