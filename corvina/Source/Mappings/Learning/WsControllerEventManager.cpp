#include "corvina/Source/Mappings/Learning/WsControllerEventManager.h"

#include "corvina/Source/Engine/Scripts/WsMIDIScripts.h"
#include "corvina/Source/Engine/WsCorvinaEngine.h"
#include "corvina/Source/Engine/WsMIDILayer.h"
#include "corvina/Source/Mappings/WsHardwareSetup.h"
#include "corvina/Source/Models/ConcertDocument.h"
#include "platform/midi/Midi.h"
#include "platform/model/observing/NotificationCenter.h"

namespace {

// The type of a control if one message is enough to identify it; empty if more are needed.
std::optional<int32_t> typeKnownByMessage(const WsController& controller)
{
    int32_t steps = 0, minValue = 0, maxValue = 0;  // not used
    if (const int32_t type = WsMIDIFindScriptItemForController(controller, &steps, &minValue, &maxValue))
        return type;
    const int32_t message = controller.controllerID();
    if ((message >= WsController::Start && message <= WsController::Reset)
        || (message >= WsController::FirstMMCCommand && message <= WsController::LastMMCCommand))
        return WsController::ButtonSingle;
    return message < 0 ? std::optional(controller.type()) : std::nullopt;
}

}  // namespace

WsControllerEventManager::WsControllerEventManager(ConcertDocument& document)
    : m_document(document), m_engine(document.corvinaEngine())
{
}

WsControllerEventManager::~WsControllerEventManager() = default;

void WsControllerEventManager::init()
{
    auto& center = NotificationCenter::defaultCenter();
    m_observations.push_back(
        center.addObserver(ConcertDocument::learnEnabledNotification, &m_document, [this] { setLearnMode(true); }));
    m_observations.push_back(
        center.addObserver(ConcertDocument::learnDisabledNotification, &m_document, [this] { setLearnMode(false); }));
    m_observations.push_back(center.addObserver(WsCorvinaEngine::MIDIActivityNotification, m_engine,
        [this](const auto& activity) { addToLearnQueue(activity); }));
}

void WsControllerEventManager::midiActivityInputMidiEvent(WsMIDIPortReference port, const CEv& event)
{
    m_engine->addMidiActivityInputObject(MIDIActivity::of(port, event));
}

// ---- Learning ----

void WsControllerEventManager::setLearnMode(bool isLearning)
{
    m_isLearnMode = isLearning;
    m_passingController.reset();  // the same control may have been set up as another type meanwhile
}

void WsControllerEventManager::addToLearnQueue(const MIDIActivity& activity)
{
    if (!isLearnMode() || !activity.controller)
        return;
    auto controller = *activity.controller;
    // Some keyboards with aftertouch end the pressure after the note, and the key has to stay the one that is learned.
    if (controller.controllerID() == WsController::ChannelPressure && controller.value() == 0)
        return;
    auto type = typeKnownByMessage(controller);
    if (!type && WsMIDIControllerPassesThrough(controller.port(), controller))
        type = typeOfPassingController(controller);
    if (type) {
        // Ignore earlier movements.
        clearLearnQueue();
        controller.setType(*type);
        learn(controller);
        announce(controller);
        return;
    }
    {
        const std::lock_guard lock(m_lock);
        if (!m_currentController || !(*m_currentController == controller))
            m_controllerValues = {};
        m_currentController = controller;
        m_controllerValues.add(controller.value());
    }
    constexpr double secondsToMoveIt = 0.25;
    m_delayed.perform("parseLearnQueue", secondsToMoveIt, [this] { parseLearnQueue(); });
}

// Learned at the first message. If a button were treated as a knob, it would act again on release; an encoder would
// make its target jump from one end to the other.
int32_t WsControllerEventManager::typeOfPassingController(const WsController& controller)
{
    if (controller.controllerID() == midi::Sustain)
        return WsController::ButtonMomentary;
    if (!m_passingController || !(*m_passingController == controller))
        m_passingValues = {};
    m_passingController = controller;
    m_passingValues.add(controller.value());
    if (m_passingValues.arePresses())
        return WsController::ButtonMomentary;
    if (m_passingValues.arePressesWithoutRelease())
        return WsController::ButtonSingle;
    return m_passingValues.encoderType().value_or(WsController::Absolute);
}

void WsControllerEventManager::parseLearnQueue()
{
    std::optional<WsController> controller;
    {
        const std::lock_guard lock(m_lock);
        if (!m_currentController)
            return;
        m_currentController->setType(m_controllerValues.controllerType());
        controller = m_currentController;
    }
    learn(*controller);
    announce(*controller);
}

void WsControllerEventManager::learnController(const WsController& controller)
{
    learn(controller);
    if (const auto seen = m_engine->seenControllerOfController(controller)) {
        auto learned = controller;
        learned.setValue(seen->value());
        announce(learned);
    }
}

// This is not stored, so the concert is not changed until the controller is assigned.
void WsControllerEventManager::learn(const WsController& controller) { m_engine->addLearnedController(controller); }

void WsControllerEventManager::announce(const WsController& controller)
{
    NotificationCenter::defaultCenter().post(controllerLearnedNotification, this, {controller});
}

void WsControllerEventManager::clearLearnQueue()
{
    const std::lock_guard lock(m_lock);
    m_currentController.reset();
    m_controllerValues = {};
}

void WsControllerEventManager::resetControllers()
{
    m_engine->resetLearnedControllers();
    clearLearnQueue();
    const auto& setup = m_document.hardwareSetup();
    for (const auto& identity : m_document.screenControls()) {
        if (const auto controller = setup ? setup->uncheckedControllerForPluginIdentity(identity) : std::nullopt)
            m_engine->addLearnedController(*controller);
    }
}
