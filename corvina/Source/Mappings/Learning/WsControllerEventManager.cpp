#include "corvina/Source/Mappings/Learning/WsControllerEventManager.h"

#include <algorithm>
#include <cstdlib>
#include <utility>

#include "corvina/Source/Engine/Scripts/ControllerInfo.h"
#include "corvina/Source/Engine/WsCorvinaEngine.h"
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
    if (message == midi::Sustain)
        return WsController::ButtonMomentary;
    return message < 0 ? std::optional(controller.type()) : std::nullopt;
}

// A control with 14 bits sends its coarse value as one of the controllers 0 to 31, and its fine value as the one 32
// above.
bool areCoarseAndFine(const WsController& one, const WsController& other)
{
    const auto [coarse, fine] = std::minmax({one.controllerID(), other.controllerID()});
    return coarse >= 0 && coarse < 32 && fine == coarse + 32 && one.port() == other.port()
        && one.channelID() == other.channelID();
}

constexpr uint64_t longestPause = 300'000;  // of a breath

// A wind controller sends notes, pressure and pitch bend along with the breath, which is what its player means.
bool accompaniesBreath(const WsController& controller, const WsController& breath)
{
    const int32_t message = controller.controllerID();
    return breath.controllerID() == midi::Breath && message < 0 && message != WsController::ProgramChange
        && controller.port() == breath.port();
}

// A keyboard with several zones sends each movement on the channel of each, and one with two cables through both. The
// first channel counts, as other sounds of that keyboard may have fewer zones.
bool isCopy(const MIDIActivity& activity, const WsController& first, uint64_t timeOfFirst)
{
    constexpr uint64_t latestCopy = 20'000;
    return *activity.controller != first && activity.controller->controllerID() == first.controllerID()
        && activity.time < timeOfFirst + latestCopy;
}

bool isNote(const WsController& controller)
{
    return controller.controllerID() < 0 && controller.type() == WsController::Note;
}

// A button, or the register switch of an accordion, which may choose a bank first.
bool isSwitch(const WsController& controller)
{
    const int32_t type = controller.type(), message = controller.controllerID();
    return message == WsController::ProgramChange || message == midi::BankSelect || message == midi::BankSelectLSB
        || (message >= 0
            && (type == WsController::ButtonSingle || type == WsController::ButtonAlternate
                || type == WsController::ButtonMomentary));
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
    clearLearnQueue();  // the same control may have been set up as another type meanwhile
}

void WsControllerEventManager::addToLearnQueue(const MIDIActivity& activity)
{
    if (!activity.controller || trembles(*activity.controller) || !isLearnMode())
        return;
    // Some keyboards with aftertouch end the pressure after the note, and the key has to stay the one that is learned.
    if (activity.controller->controllerID() == WsController::ChannelPressure && activity.controller->value() == 0)
        return;
    WsController controller;
    {
        const std::lock_guard lock(m_lock);
        const bool isOfBreath = m_last && accompaniesBreath(*activity.controller, m_last->controller)
            && activity.time < m_last->time + longestPause;
        if (isOfBreath || neverRests(activity) || (m_last && isCopy(activity, m_last->controller, m_last->time)))
            return;
        const auto movement = movementBy(activity);
        controller = movement.controller;
        const bool isOtherSwitch = m_last && m_last->controller.type() == WsController::Absolute
            && !isSwitch(m_last->controller) && isSwitch(controller) && controller != m_last->controller;
        const bool isBesideNotes =
            m_last && isNote(m_last->controller) && controller.port() != m_last->controller.port();
        if (isOtherSwitch || isBesideNotes)
            m_beforePress = m_last;
        m_last = movement;
    }
    learn(controller);
    announce(controller);
}

// A worn fader that nobody touches goes back and forth by a step, also before Learn is on; but so does a button that
// sends 0 and 1. A worn pitch wheel stays near its middle.
bool WsControllerEventManager::trembles(const WsController& controller)
{
    const int32_t value = controller.value();
    if (controller.controllerID() == WsController::PitchBend)
        return std::abs(value - controller.maxValue() / 2) < 256;
    auto& [last, before, highest] = m_lastValues[controller.key()];
    const bool isBack = value == before && std::abs(value - last) == 1;
    before = std::exchange(last, value);
    highest = std::max(highest, value);
    return isBack && highest > 1 && !isNote(controller) && !isSwitch(controller);
}

// Breath, or the bellows of an accordion, which may send on several channels. It must not replace the button that the
// user has pressed meanwhile. Nor must the notes of a sequencer replace what he moves on another device.
bool WsControllerEventManager::neverRests(const MIDIActivity& activity)
{
    if (!m_beforePress)
        return false;
    const auto& moving = m_beforePress->controller;
    const auto& controller = *activity.controller;
    const bool isOfKey = isNote(controller) || controller.controllerID() == midi::VelocityExtension;
    const bool isOfSequence = isNote(moving) && isOfKey && controller.port() == moving.port();
    const bool isSame = controller.port() == moving.port() && controller.controllerID() == moving.controllerID();
    if (!isOfSequence && !isSame && !accompaniesBreath(controller, moving))
        return false;
    constexpr uint64_t slowestNotes = 1'000'000;
    if (activity.time >= m_beforePress->time + (isOfSequence ? slowestNotes : longestPause)) {
        m_beforePress.reset();
        return false;
    }
    m_beforePress->time = activity.time;
    return true;
}

WsControllerEventManager::Movement WsControllerEventManager::movementBy(const MIDIActivity& activity) const
{
    Movement movement {*activity.controller, activity.time};
    auto& controller = movement.controller;
    if (const auto type = typeKnownByMessage(controller)) {
        controller.setType(*type);
        return movement;
    }
    const uint64_t gap = m_last ? activity.time - m_last->time : 0;
    if (m_last && areCoarseAndFine(m_last->controller, controller)) {
        constexpr uint64_t longestPause = 50'000;  // between the two halves of a value
        if (m_last->has14Bits || gap < longestPause) {
            // The range of a controller has 7 bits, so the coarse value is the one to learn.
            if (controller.controllerID() > m_last->controller.controllerID())
                controller = m_last->controller;
            controller.setType(WsController::Absolute);
            movement.has14Bits = true;
            return movement;
        }
    }
    const bool isSame = m_last && m_last->controller == controller;
    movement.has14Bits = isSame && m_last->has14Bits;
    const LearnedType known =
        isSame ? m_last->controller.learnedType() : LearnedType {WsController::Invalid, LearnedType::Guessed};
    controller.setLearnedType(
        typeAfterMessage(known, {controller.value(), isSame ? m_last->controller.value() : -1, gap}));
    return movement;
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
    m_last.reset();
    m_beforePress.reset();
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
