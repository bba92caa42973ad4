/*
 * Holds the tables that tie screen controls to hardware controllers, settings and keyboard
 * numbers, all guarded by one lock. A change of an assignment edits its table under the lock and
 * collects the old and new values in a Change. Once the lock is released, a closure on the main
 * thread takes that Change, registers undo where needed and posts the notification. Undo calls the
 * same public methods again, so undoing registers its own reverse. The engine is reached through
 * the document, and without one those calls do nothing. Queries for effective assignments also
 * need the count of existing controls, which addPluginIdentity() has to fill first.
 */
#include "corvina/Source/Mappings/WsHardwareSetup.h"

#include <QCoreApplication>

#include "corvina/Source/Engine/WsCorvinaEngine.h"
#include "corvina/Source/Engine/WsMIDIPorts.h"
#include "corvina/Source/Mappings/WithNewKeys.h"
#include "corvina/Source/Models/ConcertDocument.h"
#include "platform/base/MainThread.h"
#include "platform/model/application/RunOnMainThread.h"
#include "platform/model/archives/Coder.h"

namespace {

QString tr(const char* text) { return QCoreApplication::translate("WsHardwareSetup", text); }

// Returns a copy, so the caller can go on using it after releasing the lock.
template <typename T>
std::optional<T> valueFor(const QHash<Key, T>& table, const Key& key)
{
    const auto found = table.find(key);
    return found == table.end() ? std::nullopt : std::optional(*found);
}

// Controllers of different types compare equal, but are different assignments.
bool isSameAssignment(const std::optional<WsController>& a, const std::optional<WsController>& b)
{
    // Two empty sides count as the same. If `a` is set and equal to `b`, then `b` is set too, so
    // reading its type is fine. Differences in value, range or certainty of the type do not count:
    // CC 7 as Absolute with value 10 and with value 90 is one assignment, but CC 7 as ButtonSingle
    // is another.
    return a == b && (!a || a->type() == b->type());
}

// Converts a table for archives.
template <typename T>
QVariant dictionaryFrom(const QHash<Key, T>& table)
{
    Dictionary dictionary;
    for (const auto& [identity, value] : table.asKeyValueRange())
        dictionary.insert(identity, QVariant::fromValue(value));
    return QVariant::fromValue(dictionary);
}

// Entries that are not controllers are skipped, and a value that is no dictionary gives an empty
// table.
QHash<Key, WsController> controllersIn(const QVariant& dictionary)
{
    QHash<Key, WsController> table;
    for (const auto& [identity, value] : dictionary.value<Dictionary>().asKeyValueRange()) {
        if (const auto controller = controllerIn(value))
            table.insert(identity, *controller);
    }
    return table;
}

// Whether the message moves what this controller is assigned to, which may be any port, any channel or a whole
// keyboard.
bool includes(const WsControllerKey& assigned, const WsController& message)
{
    // The test is one-sided: only the assigned controller may be a wildcard. CC 7 assigned on all
    // ports and channel 0 includes CC 7 from channel 3, but an assignment to channel 3 does not
    // include a message with channel 0. Notes and control changes cannot be mixed up, as note 60
    // has the ID 60 - 256 = -196. A keyboard range ignores the ID and takes notes or another
    // keyboard range.
    const auto key = message.key();
    const bool isControl = assigned.isKeyboardRange ? key.isKeyboardRange || message.type() == WsController::Note
                                                    : !key.isKeyboardRange && assigned.controllerID == key.controllerID;
    return isControl && (assigned.port == key.port || assigned.port == WsMIDIPortReference::all())
        && (assigned.channelID == key.channelID || assigned.channelID == 0);
}

}  // namespace

WsHardwareSetup::WsHardwareSetup(ConcertDocument* document) : m_document(document) {}

void WsHardwareSetup::setDocument(ConcertDocument* document) { m_document = document; }

// The old controllers are read under the same lock that covers the insertion, so the Change
// describes exactly what was replaced. An empty controller is ignored here instead of removing the
// assignment; use removePluginIdentityForController() for that.
void WsHardwareSetup::setPluginIdentityForController(const Key& identity, const std::optional<WsController>& controller)
{
    if (identity.isText() || !controller)
        return;
    Change change {.identity = identity, .controller = controller};
    {
        const std::lock_guard lock(m_lock);
        change.oldController = valueFor(m_controllerAssignment, identity);
        change.oldOutputController = valueFor(m_outputControllerAssignment, identity);
        m_controllerAssignment.insert(identity, *controller);
    }
    // The closure holds a reference to this object and a copy of the change, so it needs neither
    // the tables nor the caller when it runs.
    if (!isSameAssignment(change.oldController, controller))
        runOnMainThread([setup = self(this), change] { setup->inputWasAssigned(change); });
    // Runs even if the assignment stayed the same, because the controller may carry a new value.
    if (const auto corvinaEngine = engine())
        corvinaEngine->updateAssignmentWithController(*controller);
}

void WsHardwareSetup::assignController(const Key& identity, const WsController& controller)
{
    const auto old = uncheckedControllerForPluginIdentity(identity);
    // Covers just the case that inputWasAssigned() leaves out. If CC 7 changes from ButtonSingle
    // to Absolute, the controllers compare equal and only the types differ, so undo is registered
    // here. If CC 7 is replaced by CC 8, the comparison fails and inputWasAssigned() registers it.
    // Either way there is one undo step. Calling assignController() again in the undo makes redo
    // work the same way.
    if (old == controller && !isSameAssignment(old, controller))
        registerUndo(
            [setup = self(this), identity, old] { setup->assignController(identity, *old); }, tr("Assign Controller"));
    WsMIDIPortKeepDevice(controller.port());
    setPluginIdentityForController(identity, controller);
}

// Finds and updates the entry under one lock, so an assignment that another thread has replaced in
// the meantime is left alone. A certain type is never overwritten. Only announceInput() is called,
// not inputWasAssigned(), which keeps the correction out of the undo history.
void WsHardwareSetup::correctType(const Key& identity, const WsController& controller, LearnedType learned)
{
    Change change {.identity = identity};
    {
        const std::lock_guard lock(m_lock);
        const auto assigned = m_controllerAssignment.find(identity);
        if (assigned == m_controllerAssignment.end() || assigned->key() != controller.key()
            || assigned->learnedType().isCertain())
            return;
        change.oldController = *assigned;
        assigned->setLearnedType(learned);
        change.controller = *assigned;
    }
    // If only the certainty has changed and the type is still the same, nobody is notified.
    if (!isSameAssignment(change.oldController, change.controller))
        runOnMainThread([setup = self(this), change] { setup->announceInput(change); });
}

// Compares keys rather than controllers, since a note can equal a keyboard range with ==. If the
// control has got a different controller by now, nothing is removed.
void WsHardwareSetup::removePluginIdentityForController(const Key& identity, const WsController& controller)
{
    Change change {.identity = identity};
    {
        const std::lock_guard lock(m_lock);
        const auto assigned = valueFor(m_controllerAssignment, identity);
        if (!assigned || assigned->key() != controller.key())
            return;
        change.oldController = assigned;  // its type may have been learned since
        // Saved before both entries are removed, because undo has to restore the output controller
        // as well.
        change.oldOutputController = valueFor(m_outputControllerAssignment, identity);
        m_controllerAssignment.remove(identity);
        m_outputControllerAssignment.remove(identity);
    }
    runOnMainThread([setup = self(this), change] { setup->inputWasRemoved(change); });
    updateConfiguration();
}

// The value that the engine has seen last goes into the returned copy only; the table keeps the
// stored one. Without an engine, or if it has not seen this controller, the stored value is
// returned.
std::optional<WsController> WsHardwareSetup::controllerForPluginIdentity(const Key& identity) const
{
    auto controller = uncheckedControllerForPluginIdentity(identity);
    if (!controller || !controller->isValid())
        return {};
    const auto corvinaEngine = engine();
    if (const auto seen = corvinaEngine ? corvinaEngine->seenControllerOfController(*controller) : std::nullopt)
        controller->setValue(seen->value());
    return controller;
}

std::optional<WsController> WsHardwareSetup::uncheckedControllerForPluginIdentity(const Key& identity) const
{
    const std::lock_guard lock(m_lock);
    return valueFor(m_controllerAssignment, identity);
}

QList<WsController> WsHardwareSetup::controllers() const
{
    const std::lock_guard lock(m_lock);
    // Several screen controls can share a controller. The table by key keeps one entry for them,
    // and which control's type and value it has depends on the order of the hash.
    QHash<WsControllerKey, WsController> found;
    for (const auto& controller : m_controllerAssignment) {
        if (controller.isValid())
            found.insert(controller.key(), controller);
    }
    return found.values();
}

QHash<Key, WsController> WsHardwareSetup::effectiveAssignments() const
{
    const std::lock_guard lock(m_lock);
    auto assignments = m_controllerAssignment;
    // Works on a copy, so assignments of controls that do not exist at the moment stay stored and
    // take effect when the control is added. The lock is still needed here for the count of
    // existing controls.
    assignments.removeIf(
        [this](const auto& entry) { return !entry.value().isValid() || !m_pluginIdentities.contains(entry.key()); });
    return assignments;
}

KeySet WsHardwareSetup::pluginElementIdentitiesForController(const WsController& controller) const
{
    const std::lock_guard lock(m_lock);
    KeySet identities;
    for (const auto& [identity, assigned] : m_controllerAssignment.asKeyValueRange()) {
        // Wildcards are not expanded: an assignment to CC 7 on channel 0 is not found when asking
        // for CC 7 on channel 3.
        if (assigned.key() == controller.key())
            identities.insert(identity);
    }
    return identities;
}

KeySet WsHardwareSetup::effectivePluginElementIdentitiesForController(const WsController& controller) const
{
    KeySet identities;
    // Must not hold the lock here: effectiveAssignments() takes it itself, and the mutex is not
    // recursive.
    for (const auto& [identity, assigned] : effectiveAssignments().asKeyValueRange()) {
        if (includes(assigned.key(), controller))
            identities.insert(identity);
    }
    return identities;
}

void WsHardwareSetup::setPluginIdentityForOutputController(const Key& identity,
    const std::optional<WsController>& controller)
{
    if (identity.isText())
        return;
    Change change {.identity = identity, .outputController = controller};
    {
        const std::lock_guard lock(m_lock);
        change.oldOutputController = valueFor(m_outputControllerAssignment, identity);
        // Also returns when an empty controller is set and none was assigned. Undo of a removal
        // relies on this if the control had no output controller.
        if (isSameAssignment(change.oldOutputController, controller))
            return;
        if (controller)
            m_outputControllerAssignment.insert(identity, *controller);
        else
            m_outputControllerAssignment.remove(identity);
    }
    runOnMainThread([setup = self(this), change] { setup->outputWasAssigned(change); });
}

std::optional<WsController> WsHardwareSetup::uncheckedOutputControllerForPluginIdentity(const Key& identity) const
{
    const std::lock_guard lock(m_lock);
    return valueFor(m_outputControllerAssignment, identity);
}

// Posts twice: announceInput() sends a change with the input controllers only, and the last line
// sends the whole change. A change of nothing but the type gets no undo here; assignController()
// takes care of that.
void WsHardwareSetup::inputWasAssigned(const Change& change)
{
    announceInput(change);
    if (!change.oldController) {
        registerUndo([setup = self(this), change] {
            setup->removePluginIdentityForController(change.identity, *change.controller);
        }, tr("Assign Controller"));
    } else if (change.oldController != change.controller) {
        registerUndo([setup = self(this), change] {
            setup->setPluginIdentityForController(change.identity, change.oldController);
        }, tr("Assign Controller"));
    }
    postChange(change);
}

void WsHardwareSetup::inputWasRemoved(const Change& change)
{
    // Removing took away both controllers, so undo restores both. Each of the two calls registers
    // its own reverse for redo.
    registerUndo([setup = self(this), change] {
        setup->setPluginIdentityForOutputController(change.identity, change.oldOutputController);
        setup->setPluginIdentityForController(change.identity, change.oldController);
    }, tr("Unassign Controller"));
    callOnMainThread([setup = self(this), change] { setup->announceInput(change); });
}

void WsHardwareSetup::outputWasAssigned(const Change& change)
{
    // A change of only the type is still applied and announced, but cannot be undone.
    if (change.oldOutputController != change.outputController) {
        registerUndo([setup = self(this), change] {
            setup->setPluginIdentityForOutputController(change.identity, change.oldOutputController);
        }, tr("Assign Output Controller"));
    }
    updateConfiguration();
    postChange(change);
}

UndoScope WsHardwareSetup::undoScope() const { return { m_document.data() }; }

// Tells both audiences: observers of this object, and the engine's observers on the workspace
// thread. The fields for output controllers stay empty.
void WsHardwareSetup::announceInput(const Change& change)
{
    postChange({.identity = change.identity, .controller = change.controller, .oldController = change.oldController});
    if (const auto corvinaEngine = engine())
        corvinaEngine->postNotificationOnWorkspaceThreadWithUserInfoDict(
            WsCorvinaEngine::workspaceControllerChangedNotification,
            {{change.identity}, change.controller, change.oldController});
}

void WsHardwareSetup::postChange(const Change& change)
{
    NotificationCenter::defaultCenter().post(assignmentChangedNotification, this, change);
}

// Empty without a document or once it has been destroyed, as QPointer then becomes null. Callers
// have to check the result.
std::shared_ptr<WsCorvinaEngine> WsHardwareSetup::engine() const
{
    return m_document ? m_document->corvinaEngine() : nullptr;
}

void WsHardwareSetup::updateConfiguration() const
{
    if (const auto corvinaEngine = engine())
        corvinaEngine->updatePelionConfiguration(WsCorvinaConfiguration::Ordinary);
}

QVariant WsHardwareSetup::globalSettingValueForKeyAndIdentity(const QString& key, const Key& identity) const
{
    return globalSettingsDictionaryForIdentity(identity).value(key);
}

void WsHardwareSetup::setGlobalSettingKeyWithValueAndIdentity(const QString& key, const QVariant& value,
    const Key& identity)
{
    {
        const std::lock_guard lock(m_lock);
        m_globalSettings[identity].insert(key, value);
    }
    // Called after the lock is released, here and in the other methods: if the engine reads this
    // object in response, it would otherwise wait for a lock that its own thread holds.
    updateConfiguration();
}

void WsHardwareSetup::removeGlobalSettingForKeyAndIdentity(const QString& key, const Key& identity)
{
    const std::lock_guard lock(m_lock);
    const auto settings = m_globalSettings.find(identity);
    if (settings == m_globalSettings.end())
        return;
    settings->remove(key);
    // Drops the entry with its last setting, so no empty maps pile up in the table and the
    // archive.
    if (settings->isEmpty())
        m_globalSettings.erase(settings);
}

QVariantMap WsHardwareSetup::globalSettingsDictionaryForIdentity(const Key& identity) const
{
    const std::lock_guard lock(m_lock);
    return m_globalSettings.value(identity);
}

// Replaces all settings of the control; keys that are missing in the new map are lost.
void WsHardwareSetup::setGlobalSettingsDictionaryForIdentity(const QVariantMap& settings, const Key& identity)
{
    const std::lock_guard lock(m_lock);
    m_globalSettings.insert(identity, settings);
}

QList<Key> WsHardwareSetup::keyboardIdentities() const
{
    const std::lock_guard lock(m_lock);
    return m_keyboardIdentities;
}

void WsHardwareSetup::addKeyboardIdentity(const Key& identity, bool isLamp)
{
    if (identity.isText())
        return;
    {
        const std::lock_guard lock(m_lock);
        // A former place is free if it holds an empty key or lies beyond the end of the list,
        // where value() returns an empty key as well.
        auto place = m_formerKeyboardPlaces.value(identity, -1);
        if (place < 0 || !m_keyboardIdentities.value(place).isText())
            place = m_keyboardIdentities.indexOf(Key(), isLamp ? 1 : 0);
        // Without a gap the list grows at its end. A lamp added to an empty list gets place 1: the
        // list is resized to 2 and place 0 stays empty, so the next new keyboard finds it there.
        if (place < 0)
            place = std::max<qsizetype>(m_keyboardIdentities.size(), isLamp ? 1 : 0);
        m_keyboardIdentities.resize(std::max(m_keyboardIdentities.size(), place + 1));
        m_keyboardIdentities[place] = identity;
    }
    updateConfiguration();
}

void WsHardwareSetup::removeKeyboardIdentity(const Key& identity)
{
    {
        const std::lock_guard lock(m_lock);
        const auto place = m_keyboardIdentities.indexOf(identity);
        if (identity.isText() || place < 0)
            return;
        // With keyboards A, B and C, removing B leaves A, empty, C, so C keeps its number 2.
        // Removing C then trims the list to A alone. If C returns first, it gets place 2 again and
        // place 1 is empty once more, ready for B.
        m_formerKeyboardPlaces.insert(identity, place);
        m_keyboardIdentities[place] = Key();
        while (!m_keyboardIdentities.isEmpty() && m_keyboardIdentities.last().isText())
            m_keyboardIdentities.removeLast();
    }
    updateConfiguration();
}

void WsHardwareSetup::numberKeyboardsLike(const QList<Key>& formerKeyboards)
{
    // Gaps are left out of the comparison but are taken over with the list. If the current list is
    // B, A and the former one A, empty, B, the sets match and the former numbering is restored.
    // With one keyboard more or less, nothing changes.
    const auto keyboardsIn = [](const QList<Key>& list) { return KeySet(list.begin(), list.end()) - KeySet {Key()}; };
    const std::lock_guard lock(m_lock);
    if (keyboardsIn(m_keyboardIdentities) == keyboardsIn(formerKeyboards))
        m_keyboardIdentities = formerKeyboards;
}

void WsHardwareSetup::setHasOnlyLamps(bool hasOnlyLamps)
{
    // The exchange returns the former value in the same step, so the configuration is updated only
    // for a real change.
    if (m_hasOnlyLamps.exchange(hasOnlyLamps) != hasOnlyLamps)
        updateConfiguration();
}

bool WsHardwareSetup::playsFromAllInputs() const
{
    const std::lock_guard lock(m_lock);
    // The second case is a list such as empty, lamp: lamps start at place 1, so an empty first
    // place means that no keyboard has taken it.
    return m_keyboardIdentities.isEmpty() || (m_hasOnlyLamps && m_keyboardIdentities.first().isText());
}

void WsHardwareSetup::addPluginIdentity(const Key& identity)
{
    {
        const std::lock_guard lock(m_lock);
        // A new entry starts at 0. Only the step from 0 to 1 makes the control exist, so further
        // additions do not disturb the engine.
        if (++m_pluginIdentities[identity] > 1)
            return;
    }
    updateConfiguration();
}

void WsHardwareSetup::removePluginIdentity(const Key& identity)
{
    {
        const std::lock_guard lock(m_lock);
        const auto count = m_pluginIdentities.find(identity);
        // An identity that was never added is ignored. A control added twice goes from 2 to 1 here
        // and still exists; at 0 its entry has to go, since the other methods only ask whether
        // there is an entry.
        if (count == m_pluginIdentities.end() || --*count > 0)
            return;
        m_pluginIdentities.erase(count);
    }
    updateConfiguration();
}

bool WsHardwareSetup::pluginIdentityExists(const Key& identity) const
{
    const std::lock_guard lock(m_lock);
    return m_pluginIdentities.contains(identity);
}

KeySet WsHardwareSetup::pluginIdentitiesFiltering(const KeySet& identities) const
{
    const std::lock_guard lock(m_lock);
    KeySet existing;
    for (const auto& identity : identities) {
        if (m_pluginIdentities.contains(identity))
            existing.insert(identity);
    }
    return existing;
}

void WsHardwareSetup::transformIdentitiesWithDictionary(const QHash<Key, Key>& newIdentities)
{
    {
        const std::lock_guard lock(m_lock);
        m_controllerAssignment = withNewKeys(m_controllerAssignment, newIdentities);
        m_outputControllerAssignment = withNewKeys(m_outputControllerAssignment, newIdentities);
        m_globalSettings = withNewKeys(m_globalSettings, newIdentities);
        m_pluginIdentities.clear();
        m_formerKeyboardPlaces.clear();
        // Remembers the current numbers under the new identities, so that keyboards get them back
        // in whatever order they are added again. With A, empty, B and a new identity C for A, C
        // is remembered at 0 and B, which has no new identity, at 2. This has to happen before the
        // list is cleared. Places of keyboards that were removed earlier are forgotten.
        for (qsizetype place = 0; place < m_keyboardIdentities.size(); ++place) {
            const auto& identity = m_keyboardIdentities[place];
            m_formerKeyboardPlaces.insert(newIdentities.value(identity, identity), place);
        }
        m_keyboardIdentities.clear();
    }
    updateConfiguration();
}

QString WsHardwareSetup::description() const
{
    // Groups the screen controls by the text of their controller; QMap also sorts the lines by it.
    // The loop runs over a copy, so the lock is not held while the texts are made.
    QMap<QString, QStringList> identities;
    for (const auto& [identity, controller] : copyOf(m_controllerAssignment).asKeyValueRange())
        identities[controller.description()].append(identity.description());
    auto text = Object::description();
    for (const auto& [controller, assigned] : identities.asKeyValueRange())
        text += QStringLiteral("%1 -> %2\n").arg(controller, assigned.join(", "));
    return text;
}

QString WsHardwareSetup::controllerDescription() const
{
    QStringList lines;
    for (const auto& [identity, controller] : copyOf(m_controllerAssignment).asKeyValueRange())
        lines.append(identity.description() + ": " + controller.description());
    return lines.join('\n');
}

QString WsHardwareSetup::pluginIdentitiesDescription() const
{
    QStringList lines;
    for (const auto& [identity, count] : copyOf(m_pluginIdentities).asKeyValueRange())
        lines.append(QStringLiteral("%1: %2").arg(identity.description()).arg(count));
    return lines.join('\n');
}

QString WsHardwareSetup::globalSettingsDescription() const
{
    QStringList lines;
    for (const auto& [identity, settings] : copyOf(m_globalSettings).asKeyValueRange()) {
        for (const auto& [key, value] : settings.asKeyValueRange())
            lines.append(QStringLiteral("%1: %2 = %3").arg(identity.description(), key, value.toString()));
    }
    return lines.join('\n');
}

void WsHardwareSetup::encodeWithCoder(Coder& coder) const
{
    const std::lock_guard lock(m_lock);
    coder.encodeObjectForKey(dictionaryFrom(m_controllerAssignment), "controllerMapping");
    coder.encodeObjectForKey(dictionaryFrom(m_outputControllerAssignment), "outputControllerAssignment");
    coder.encodeObjectForKey(dictionaryFrom(m_globalSettings), "globalSettings");
    // Gaps are written as empty values. Leaving them out would shift the numbers of the keyboards
    // behind them. The count of existing controls and the former places are not stored.
    QVariantList keyboards;
    for (const auto& identity : m_keyboardIdentities)
        keyboards.append(identity.isText() ? QVariant() : identity.toVariant());
    coder.encodeObjectForKey(keyboards, "keyboardIdentities");
}

// Meant for a new, empty object: the assignments are replaced, but settings are added to those
// present and keyboards are appended to the list.
std::shared_ptr<Object> WsHardwareSetup::initWithCoder(Coder& coder)
{
    const std::lock_guard lock(m_lock);
    m_controllerAssignment = controllersIn(coder.decodeObjectForKey("controllerMapping"));
    m_outputControllerAssignment = controllersIn(coder.decodeObjectForKey("outputControllerAssignment"));
    // An output controller is kept only for a control that also has an input controller, so the
    // input table has to be read first.
    m_outputControllerAssignment.removeIf(
        [this](const auto& entry) { return !m_controllerAssignment.contains(entry.key()); });
    for (const auto& [identity, settings] :
        coder.decodeObjectForKey("globalSettings").value<Dictionary>().asKeyValueRange())
        m_globalSettings.insert(identity, settings.toMap());
    for (const auto& identity : coder.decodeObjectForKey("keyboardIdentities").toList())
        m_keyboardIdentities.append(Key::fromVariant(identity));
    return self(this);
}
