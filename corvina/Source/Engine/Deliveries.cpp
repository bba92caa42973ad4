/*
 * Carries MIDI activity, changed values and commands between the threads of the engine. Producers
 * put their news into queues or, under m_lock, into one collection for the main thread and one for
 * the calculate thread; each thread empties its own in its deliver function and passes the content
 * on after the lock is released. On the way, values that a newer one has replaced are mostly
 * dropped, so a slow receiver gets the latest state and not a backlog. Commands wait in a list of
 * their own, which keeps their order and lets urgent ones go first.
 */
#include "corvina/Source/Engine/Deliveries.h"

#include <QMetaMethod>
#include <algorithm>
#include <numeric>

#include "corvina/Source/Engine/Activity.h"
#include "corvina/Source/Engine/Mapping/MappingEngine.h"
#include "corvina/Source/Mappings/Actions/WsActionParameterMapping.h"
#include "corvina/Source/Mappings/WsHardwareSetup.h"
#include "corvina/Source/Mappings/WsParameterMapping.h"
#include "platform/base/Log.h"

namespace {

// Keeps only the last message of each controller, and with `keepsNotes` all notes.
void dropOlderValues(std::vector<MIDIActivity>& messages, bool keepsNotes)
{
    // Works on the reversed list, so the first message met for a key is the newest and the later
    // ones go. Values 10, 20 and 30 of one knob leave 30. The second reversal restores the order.
    QSet<WsControllerKey> later;
    std::ranges::reverse(messages);
    std::erase_if(messages, [&](const MIDIActivity& message) {
        const auto& controller = message.controller;
        if (keepsNotes && controller && controller->type() == WsController::Note)
            return false;
        // Messages without a controller are told apart by port and mb0.
        const auto key = controller ? controller->key() : WsControllerKey {message.port, -1, message.mb0};
        const auto count = later.size();
        // If the key was there already, the set does not grow, and the message is an older one.
        later.insert(key);
        return later.size() == count;
    });
    std::ranges::reverse(messages);
}

void appendActivity(std::vector<MIDIActivity>& messages, const MIDIActivity& message)
{
    constexpr size_t manyMessages = 4096;
    // Thins the list only when it is full and would have to grow: 5000 messages from ten knobs
    // shrink to ten. Notes are not spared here, as the size matters more. If little can be
    // dropped, the list grows after all.
    if (messages.size() >= manyMessages && messages.size() == messages.capacity())
        dropOlderValues(messages, false);
    messages.push_back(message);
}

bool isUrgentAction(const MappingCommand& command)
{
    // A command without a mapping is not urgent.
    return command.mapping && command.mapping->kind() == WsMapping::Kind::Action
        && isUrgent(WsAction(command.mapping->index()));
}

// Scripts and presets can take longer than the knob that chooses them.
bool followsKnob(const QByteArray& selector, const MappingCommand& command)
{
    const auto* action = dynamic_cast<const WsActionParameterMapping*>(command.mapping.get());
    return selector == "loadPresetThruMapping"
        || (action && action->action() == WsAction::Script && action->continuousKnobs());
}

// The release of a momentary button sends no command. Without a controller, the mouse has pressed it.
bool isMomentaryPress(const MappingCommand& command)
{
    return command.mapping->momentaryType() && (!command.controller || command.controller->isMomentaryType());
}

bool isInUpperHalf(const MappingCommand& command)
{
    // In a range from 0 to 127, 64 is in the upper half and 63 is not.
    return command.outgoingLongValue > std::midpoint(command.mapping->rangeLow(), command.mapping->rangeHigh());
}

void performCommand(QObject& receiver, const QByteArray& selector, const MappingCommand& command)
{
    // A receiver may declare the method with or without the command as argument; the first form is
    // preferred. The direct connection runs it before this function returns.
    const bool takesCommand = receiver.metaObject()->indexOfMethod(selector + "(MappingCommand)") >= 0;
    const bool isTaken = takesCommand
        ? QMetaObject::invokeMethod(&receiver, selector, Qt::DirectConnection, Q_ARG(MappingCommand, command))
        : QMetaObject::invokeMethod(&receiver, selector, Qt::DirectConnection);
    satisfied(isTaken, "the main window controller takes the command");
}

}  // namespace

// ---- The process thread ----

void Deliveries::addInputActivity(MIDIActivity activity)
{
    // Losing this is harmless: it is only displayed. The controls that it has moved do not depend on this queue.
    (void)m_inputActivity.addObjectWhilePlaying(std::move(activity));
    // Only the first message of a burst wakes the thread. The flag is set after the message is
    // queued, so the thread finds it when it wakes.
    if (!m_hasInputActivity.exchange(true))
        m_engine.wakeProcessThread();
}

void Deliveries::deliverOnProcessThread()
{
    // Cleared before the queue is emptied. A message that arrives meanwhile sets it again and
    // wakes the thread once more; cleared afterwards, that message could be left lying.
    if (m_hasInputActivity.exchange(false))
        activity::endRest();
    while (const auto activity = m_inputActivity.dequeueObject()) {
        {
            // Held for the lists only. The mapping engine is called without it, so a mapping that
            // reports a changed value through valueDidChange() does not lock twice.
            const std::lock_guard lock(m_lock);
            appendActivity(m_forMainThread.activity, *activity);
            // Only messages with a controller go to the calculate thread, which uses the
            // controller without testing it.
            if (const auto& controller = activity->controller) {
                m_controllers[size_t(Known::Seen)].insert(controller->key(), *controller);
                appendActivity(m_forCalculateThread.activity, *activity);
            }
        }
        m_engine.mappingEngine().activateMappingEvents(MappingEvent::MIDIActivity, {.activity = activity});
    }
    // Comes after the MIDI messages, so the mappings have seen these first.
    while (const auto event = m_mappingEvents.dequeueObject())
        m_engine.mappingEngine().activateMappingEvents(event->first, event->second);
}

// ---- The main thread ----

void Deliveries::valueDidChange(const std::shared_ptr<WsParameterMapping>& mapping)
{
    const std::lock_guard lock(m_lock);
    // A set, so a mapping that changes many times before the next delivery is announced once.
    m_forMainThread.changedValues.insert(mapping);
}

// Of a knob only the last position counts. But a button that toggles crosses the middle of the range with each press.
void Deliveries::addWaitingCommand(Command command)
{
    const auto& [selector, latest] = command;
    if (followsKnob(selector, latest) && !isMomentaryPress(latest)) {
        // Searches from the newest command backwards, so the latest is compared with its direct
        // predecessor from the same mapping.
        const auto older =
            std::ranges::find_if(m_waitingCommands.rbegin(), m_waitingCommands.rend(), [&](const Command& waiting) {
                return waiting.first == selector && waiting.second.mapping == latest.mapping;
            });
        // With a range from 0 to 127, a waiting 20 is dropped for 40 but kept for 100, as the
        // middle lies between them. The base() of a reverse iterator points one element further
        // on, hence the std::next().
        if (older != m_waitingCommands.rend() && isInUpperHalf(older->second) == isInUpperHalf(latest))
            m_waitingCommands.erase(std::next(older).base());
    }
    m_waitingCommands.push_back(std::move(command));
}

std::optional<Deliveries::Command> Deliveries::takeCommand(Which which)
{
    // First empties the queue into the waiting list, so that the choice below sees every command
    // that has arrived.
    while (auto command = m_commands.dequeueObject())
        addWaitingCommand(std::move(*command));
    // Unless all are wanted, this skips commands that are not urgent. They stay in their order for
    // a later call.
    const auto next = std::ranges::find_if(
        m_waitingCommands, [=](const Command& command) { return which == Which::All || isUrgentAction(command.second); });
    if (next == m_waitingCommands.end())
        return {};
    auto command = std::move(*next);
    m_waitingCommands.erase(next);
    return command;
}

void Deliveries::deliverCommands(Which which, const std::function<QObject*()>& receiver)
{
    // Call `receiver` for each command: a command may close the window, change its mode, or run an event loop that
    // calls this.
    std::vector<Command> forLater;
    while (const auto command = takeCommand(which)) {
        // Without a receiver a command is dropped, except for the one below, which is kept for the
        // next call.
        if (auto* current = receiver())
            performCommand(*current, command->first, command->second);
        else if (command->first == "computeKorvanScriptMinMax")
            forLater.push_back(*command);
    }
    // Put back only after the loop, which would otherwise take the same command again without end.
    // They go to the front, being older than what still waits.
    m_waitingCommands.insert(m_waitingCommands.begin(), forLater.begin(), forLater.end());
}

void Deliveries::deliverOnMainThread()
{
    const auto pending = take(m_forMainThread);
    for (const auto& activity : pending.activity)
        m_engine.postNotificationOnMainThread(WsCorvinaEngine::MIDIActivityNotification, activity);
    for (const auto& mapping : pending.changedValues)
        m_engine.postNotificationOnMainThread(WsCorvinaEngine::parameterValueChangedNotification, {mapping});

    // Keyed by the output, so of several movements of one control only the last is posted, in no
    // particular order among the controls.
    QHash<WsControllerKey, WsCorvinaEngine::TransformedController> lastValues;
    while (const auto change = transformed.dequeueObject())
        lastValues.insert(change->output.key(), *change);
    for (const auto& change : std::as_const(lastValues))
        m_engine.postNotificationOnMainThread(WsCorvinaEngine::MIDIFeedbackNotification, change);
}

// ---- The calculate thread ----

void Deliveries::showController(const WsController& controller)
{
    const std::lock_guard lock(m_lock);
    appendActivity(m_forCalculateThread.activity, {.port = controller.port(), .controller = controller});
}

void Deliveries::showValue(const Key& identity, const std::shared_ptr<WsMapping>& mapping)
{
    const std::lock_guard lock(m_lock);
    // Do not replace an update about other mappings that the screen control has not received yet.
    if (!m_forCalculateThread.updates.contains(identity))
        m_forCalculateThread.updates.insert(identity, {mapping, identity, false});
}

void Deliveries::mappingsDidChange(const Key& identity, const std::shared_ptr<WsMapping>& first)
{
    WsCorvinaEngine::ParameterUpdate update {first, identity, true};  // the previous one is destroyed outside the lock
    const std::lock_guard lock(m_lock);
    // Replaces whatever waits for this identity, also an update from showValue(), since a reload
    // includes showing the value.
    std::swap(m_forCalculateThread.updates[identity], update);
}

void Deliveries::addOutputActivity(WsController controller, WsMIDIPortReference port)
{
    // Set before the key is taken, as the port is part of it. The same controller sent to two
    // ports is thus kept twice.
    controller.setPort(port);
    const std::lock_guard lock(m_lock);
    m_forCalculateThread.outputActivity.insert(controller.key(), controller);
}

void Deliveries::addListEvent(const QString& event)
{
    const std::lock_guard lock(m_lock);
    // An event that already waits moves to the end: A, B, A is delivered as B, A.
    m_forCalculateThread.listEvents.removeOne(event);
    m_forCalculateThread.listEvents.append(event);
}

void Deliveries::addOutputObserver(WsMidiActivityOutputObserver* observer)
{
    const std::lock_guard lock(m_lock);
    // An observer is listed once at most, so a single removal is enough.
    if (observer && !m_outputObservers.contains(observer))
        m_outputObservers.append(observer);
}

void Deliveries::removeOutputObserver(WsMidiActivityOutputObserver* observer)
{
    const std::lock_guard lock(m_lock);
    m_outputObservers.removeOne(observer);
}

void Deliveries::tellOutputObservers(const WsController& controller)
{
    // Takes a copy under the lock, so that observers are called without it and may add or remove
    // others.
    const auto observers = [this] {
        const std::lock_guard lock(m_lock);
        return m_outputObservers;
    };
    for (const auto before = observers(); auto* observer : before) {
        // Asks again before each call, as an earlier observer may have removed this one.
        if (observers().contains(observer))
            observer->outputActivityControllerEvent(controller);
    }
}

void Deliveries::deliverOnCalculateThread(const WsHardwareSetup* setup)
{
    auto pending = take(m_forCalculateThread);
    // Older values of a knob are dropped, but all notes stay, so that a press and its release are
    // both shown.
    dropOlderValues(pending.activity, true);
    for (const auto& activity : pending.activity) {
        const auto& controller = activity.controller;
        // Without a setup the controller is still announced, but with no driven elements.
        const auto driven = setup ? setup->effectivePluginElementIdentitiesForController(*controller) : KeySet();
        m_engine.postNotificationOnWorkspaceThreadWithUserInfoDict(
            WsCorvinaEngine::workspaceControllerChangedNotification, {driven, controller});
    }
    for (const auto& update : std::as_const(pending.updates)) {
        // The notification goes out before the update of the same identity.
        if (update.reload)
            m_engine.postNotificationOnWorkspaceThreadWithUserInfoDict(
                WsCorvinaEngine::workspaceEffectiveParameterChangedNotification, {update.identity});
        m_engine.calculateThreadUpdateParameterWithIdentityReloading(update.mapping, update.identity, update.reload);
    }
    for (const auto& controller : std::as_const(pending.outputActivity))
        tellOutputObservers(controller);

    const auto table = m_engine.mappingEngine().table();
    // Each list gets all waiting events, in their order, before it calculates. It calculates even
    // when there are none.
    for (const auto& list : table->lists()) {
        for (const auto& event : std::as_const(pending.listEvents))
            list->activateListEvent(event);
        list->listNodeCalculate();
    }
}

// ---- Controllers ----

std::optional<WsController> Deliveries::find(Known how, const WsController& controller) const
{
    const std::lock_guard lock(m_lock);
    const auto& controllers = m_controllers[size_t(how)];
    const auto found = controllers.find(controller.key());
    // Returns a copy, which stays valid after the lock is released and the entry is replaced.
    return found == controllers.end() ? std::nullopt : std::optional(*found);
}

void Deliveries::add(Known how, const WsController& controller)
{
    const std::lock_guard lock(m_lock);
    // A controller with the same key is replaced, so this also updates its value.
    m_controllers[size_t(how)].insert(controller.key(), controller);
}

void Deliveries::remove(Known how, const WsController& controller)
{
    const std::lock_guard lock(m_lock);
    m_controllers[size_t(how)].remove(controller.key());
}

void Deliveries::forgetLearnedControllers()
{
    const std::lock_guard lock(m_lock);
    // The controllers seen so far stay known.
    m_controllers[size_t(Known::Learned)].clear();
}
