// Hears every MIDI event that comes in for a document, and while the user learns, finds out which control he moves and
// what kind of control that is: a button, a knob or fader, or an encoder that only tells how far it was turned.
//
//     manager->setLearnMode(true);
//     m_observation = NotificationCenter::defaultCenter().addObserver(
//         WsControllerEventManager::controllerLearnedNotification, manager,
//         [this](const auto& learned) { control().learnedController(learned.controller); });
//
// What a control is shows only when it has been moved for a while. So the same controller is announced again and again,
// with the type that fits it best by then: take the last. One announcement can come after the learn mode has ended, so
// ask isLearnMode().
//
// Made with make<WsControllerEventManager>(). Main thread, where nothing else is said.
#pragma once

#include <atomic>
#include <memory>
#include <mutex>
#include <optional>
#include <vector>

#include "corvina/Source/Mappings/Learning/ControllerValues.h"
#include "corvina/Source/Mappings/WsController.h"
#include "platform/base/NotificationName.h"
#include "platform/model/application/DelayedCalls.h"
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

    // The document has its engine already, and outlives the manager.
    explicit WsControllerEventManager(ConcertDocument& document);
    ~WsControllerEventManager() override;
    void init() override;

    // Also follows the document's learnEnabledNotification and learnDisabledNotification. Any thread may ask.
    bool isLearnMode() const { return m_isLearnMode; }
    void setLearnMode(bool isLearning) { m_isLearnMode = isLearning; }

    // Takes a controller as learned that was chosen in another way. It is announced when it has been moved since the
    // concert was opened.
    void learnController(const WsController& controller);

    // Forgets how the last control has moved, when another one is to be learned. Any thread.
    void clearLearnQueue();
    // Forgets what has been moved and learned, but for the controllers that are assigned to screen controls.
    void resetControllers();

    // Hands the event on to the engine. For the MIDI layer, on the MIDI thread.
    void midiActivityInputMidiEvent(WsMIDIPortReference port, const CEv& event);

private:
    void addToLearnQueue(const MIDIActivity& activity);
    int32_t typeOfPassingController(const WsController& controller);
    void parseLearnQueue();
    void learn(const WsController& controller);
    void announce(const WsController& controller);

    ConcertDocument& m_document;
    const std::shared_ptr<WsCorvinaEngine> m_engine;
    std::atomic<bool> m_isLearnMode = false;

    std::mutex m_lock;
    std::optional<WsController> m_currentController;  // that is being moved, while its type is not known
    ControllerValues m_controllerValues;

    std::optional<WsController> m_passingController;  // that is being moved. Main thread
    ControllerValues m_passingValues;

    std::vector<Observation> m_observations;
    DelayedCalls m_delayed;
};
