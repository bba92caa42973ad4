// Which controller drives which screen control of a layout: for each identity at most one input controller, and one
// that shows the screen control's value on the hardware. The layout owns it and is stored with it.
//
// Keys are the identities of screen controls (WsPluginIdentity); an empty one is none and changes nothing. From any
// thread but those that play, where nothing else is said. A change by another thread than the main thread is registered
// for undo and announced a little later.
#pragma once

#include <QPointer>
#include <functional>
#include <mutex>
#include <optional>

#include "corvina/Source/Mappings/WsAssignmentTable.h"
#include "platform/base/NotificationName.h"
#include "platform/base/Published.h"
#include "platform/model/undo/UndoableObject.h"
#include "platform/model/values/Object.h"

class ConcertDocument;
class WsCorvinaEngine;

class WsHardwareSetup : public UndoableObject {
public:
    // Each change of an assignment is posted with what it concerns; a new input controller is announced twice.
    struct Change {
        Key identity;
        std::optional<WsController> controller {};
        std::optional<WsController> oldController {};
        std::optional<WsController> outputController {};
        std::optional<WsController> oldOutputController {};
    };
    static constexpr NotificationName<Change> assignmentChangedNotification {"ControllerAssignmentChangedNotification"};

    // Without a document nothing can be undone, and no engine is told.
    explicit WsHardwareSetup(ConcertDocument* document = nullptr);
    ~WsHardwareSetup() override;
    void setDocument(ConcertDocument* document);

    // Assigns the controller in place of the one before. Assigning an equal controller again only takes over its value.
    void setPluginIdentityForController(const Key& identity, const std::optional<WsController>& controller);
    // Takes the assignment away when it is that controller, and with it the output controller.
    void removePluginIdentityForController(const Key& identity, const WsController& controller);
    // The assigned controller with the last value that came from it; none while port, channel or type are missing.
    std::optional<WsController> controllerForPluginIdentity(const Key& identity) const;
    // The assigned controller as it is stored.
    std::optional<WsController> uncheckedControllerForPluginIdentity(const Key& identity) const;
    // All assigned controllers that are valid, each once.
    QList<WsController> controllers() const;
    // The same by the screen controls that exist.
    QHash<Key, WsController> effectiveAssignments() const;

    // The screen controls that are assigned to exactly this controller, and those that exist and are driven by its
    // messages, also as any port, any channel or a whole keyboard.
    KeySet pluginElementIdentitiesForController(const WsController& controller) const;
    KeySet effectivePluginElementIdentitiesForController(const WsController& controller) const;
    // The second as a table for the MIDI thread, where it stays until the event has been run; null when there is none.
    const WsAssignmentTable* playedAssignments() const { return m_assignments.get(); }

    // None takes the assignment away.
    void setPluginIdentityForOutputController(const Key& identity, const std::optional<WsController>& controller);
    std::optional<WsController> uncheckedOutputControllerForPluginIdentity(const Key& identity) const;

    // Settings that a screen control has everywhere, such as "outputEnabled".
    QVariant globalSettingValueForKeyAndIdentity(const QString& key, const Key& identity) const;
    void setGlobalSettingKeyWithValueAndIdentity(const QString& key, const QVariant& value, const Key& identity);
    void removeGlobalSettingForKeyAndIdentity(const QString& key, const Key& identity);
    QVariantMap globalSettingsDictionaryForIdentity(const Key& identity) const;
    void setGlobalSettingsDictionaryForIdentity(const QVariantMap& settings, const Key& identity);

    // The keyboards by their numbers, by which the layers of all patches name them. One that goes leaves an empty key.
    // One that comes back gets its number again, as long as no other has that; a new one takes the first that is free.
    QList<Key> keyboardIdentities() const;
    void addKeyboardIdentity(const Key& identity);
    void removeKeyboardIdentity(const Key& identity);

    // The screen controls that exist. One that is added twice has to be removed twice.
    void addPluginIdentity(const Key& identity);
    void removePluginIdentity(const Key& identity);
    bool pluginIdentityExists(const Key& identity) const;
    KeySet pluginIdentitiesFiltering(const KeySet& identities) const;

    // Gives screen controls other identities. Afterwards none exists, and there is no keyboard: they are to be added
    // anew.
    void transformIdentitiesWithDictionary(const QHash<Key, Key>& newIdentities);

    // For the log: the assignments by controller and by screen control, the screen controls that exist, the settings.
    QString description() const override;
    QString controllerDescription() const;
    QString pluginIdentitiesDescription() const;
    QString globalSettingsDescription() const;

    void encodeWithCoder(Coder& coder) const override;
    std::shared_ptr<Object> initWithCoder(Coder& coder) override;

private:
    using Assignments = QHash<Key, WsController>;

    // Make a change known, on the main thread.
    void inputWasAssigned(const Change& change);
    void inputWasRemoved(const Change& change);
    void outputWasAssigned(const Change& change);
    void tellWhoListensToInputs(const Change& change);
    void postChange(const Change& change);
    UndoScope undoScope() const override;

    std::shared_ptr<WsCorvinaEngine> engine() const;
    // What the keyboards play is to follow a change.
    void updateConfiguration() const;
    void publishAssignments();  // with m_lock
    template <typename Table>
    Table copyOf(const Table& table) const
    {
        const std::lock_guard lock(m_lock);
        return table;
    }

    QPointer<ConcertDocument> m_document;

    // Held only to read or write the tables, never while something else is called.
    mutable std::mutex m_lock;
    Assignments m_controllerAssignment;
    Assignments m_outputControllerAssignment;
    QHash<Key, QVariantMap> m_globalSettings;
    QList<Key> m_keyboardIdentities;
    QHash<Key, qsizetype> m_formerKeyboardPlaces;  // of those that went
    QHash<Key, int> m_pluginIdentities;  // how many times each was added
    Published<WsAssignmentTable> m_assignments;
};
