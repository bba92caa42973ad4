// Receives every incoming MIDI event of a document. In learn mode it finds out which hardware control the user moves,
// and its type: a button, a knob or fader, or a relative encoder.
//
//     manager->setLearnMode(true);
//     m_observation = NotificationCenter::defaultCenter().addObserver(
//         WsControllerEventManager::controllerLearnedNotification, manager,
//         [this](const auto& learned) { control().learnedController(learned.controller); });
//
// The type becomes certain only after some movement. So the same controller is announced repeatedly, each time with the
// type that fits best: use the last one. If that is still uncertain, playing the control decides (LearnedType.h).
//
// Create it with make<WsControllerEventManager>(). Main thread only, unless noted otherwise.
#pragma once

#include <QHash>
#include <atomic>
#include <memory>
#include <mutex>
#include <optional>
#include <vector>

#include "corvina/Source/Mappings/WsController.h"
#include "platform/base/NotificationName.h"
#include "platform/model/observing/Observation.h"
#include "platform/model/values/Object.h"

class ConcertDocument;
class WsCorvinaEngine;
struct MIDIActivity;

class WsControllerEventManager : public Object {
public:
    // Posted on the default centre, with the manager as sender.
    struct LearnedController {
        WsController controller;  // with its last value
    };
    static constexpr NotificationName<LearnedController> controllerLearnedNotification {
        "Controller Learned Notification"};

    // The document must have its engine already, and must outlive the manager.
    explicit WsControllerEventManager(ConcertDocument& document);
    ~WsControllerEventManager() override;
    void init() override;

    // Also follows the document's learnEnabledNotification and learnDisabledNotification. Reading is thread-safe.
    bool isLearnMode() const { return m_isLearnMode; }
    void setLearnMode(bool isLearning);

    // Marks a controller as learned that was chosen in another way, such as from a list. It is announced if it has been
    // moved since the concert was opened.
    void learnController(const WsController& controller);

    // Call before another control is learned: forgets the movements of the last one. Any thread.
    void clearLearnQueue();
    // Forgets which controllers were learned, except those assigned to screen controls. Their last values remain.
    void resetControllers();

    // Passes the event on to the engine. Called by the MIDI layer on the MIDI thread.
    void midiActivityInputMidiEvent(WsMIDIPortReference port, const CEv& event);

private:
    struct Movement {
        WsController controller;
        uint64_t time = 0;
        bool has14Bits = false;
    };

    void addToLearnQueue(const MIDIActivity& activity);
    bool trembles(const WsController& controller);
    bool neverRests(const MIDIActivity& activity);
    Movement movementBy(const MIDIActivity& activity) const;
    void learn(const WsController& controller);
    void announce(const WsController& controller);

    ConcertDocument& m_document;
    const std::shared_ptr<WsCorvinaEngine> m_engine;
    std::atomic<bool> m_isLearnMode = false;

    mutable std::mutex m_lock;
    std::optional<Movement> m_last;         // guarded by m_lock
    std::optional<Movement> m_beforePress;  // what moved when a button was pressed; guarded by m_lock

    struct LastValues {
        int32_t last = 0;
        int32_t before = 0;
        int32_t highest = 0;
    };
    QHash<WsControllerKey, LastValues> m_lastValues;  // main thread
    std::vector<Observation> m_observations;
};
