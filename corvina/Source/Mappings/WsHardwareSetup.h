// Which controllers are assigned to the screen controls of a layout. Each screen control has at most one input
// controller, and one output controller that shows its value on the hardware. Owned by the layout and stored with it.
//
// The keys are the identities of screen controls (WsPluginIdentity); calls with an empty key have no effect. Not
// real-time safe, unless noted otherwise. Changes on other threads than the main thread are registered for undo and
// announced a little later.
#pragma once

#include <QPointer>
#include <atomic>
#include <functional>
#include <mutex>
#include <optional>

#include "corvina/Source/Mappings/WsController.h"
#include "platform/base/NotificationName.h"
#include "platform/model/undo/UndoableObject.h"
#include "platform/model/values/Key.h"
#include "platform/model/values/Object.h"

class ConcertDocument;
class WsCorvinaEngine;

class WsHardwareSetup : public UndoableObject {
public:
    // Posted for each change of an assignment. A new input controller is announced twice.
    struct Change {
        Key identity;
        std::optional<WsController> controller {};
        std::optional<WsController> oldController {};
        std::optional<WsController> outputController {};
        std::optional<WsController> oldOutputController {};
    };
    static constexpr NotificationName<Change> assignmentChangedNotification {"ControllerAssignmentChangedNotification"};

    // Without a document there is no undo, and no engine is notified.
    explicit WsHardwareSetup(ConcertDocument* document = nullptr);
    void setDocument(ConcertDocument* document);

    // Replaces the control's input controller. Assigning an equal controller again only updates its value.
    void setPluginIdentityForController(const Key& identity, const std::optional<WsController>& controller);
    // The same for the user, who can also undo a change of nothing but the type.
    void assignController(const Key& identity, const WsController& controller);
    // Stores a type that playing has corrected, if the assigned one is still uncertain. Without undo.
    void correctType(const Key& identity, const WsController& controller, LearnedType learned);
    // If this controller is assigned, removes it together with the output controller.
    void removePluginIdentityForController(const Key& identity, const WsController& controller);
    // The assigned controller with its last value; empty if port, channel or type are missing.
    std::optional<WsController> controllerForPluginIdentity(const Key& identity) const;
    // The assigned controller as it is stored.
    std::optional<WsController> uncheckedControllerForPluginIdentity(const Key& identity) const;
    // All valid assigned controllers, without duplicates.
    QList<WsController> controllers() const;
    // The valid assignments of the screen controls that exist.
    QHash<Key, WsController> effectiveAssignments() const;

    // The first returns the screen controls that are assigned to exactly this controller. The second returns existing
    // ones that its messages drive, including assignments to any port, any channel or a whole keyboard.
    KeySet pluginElementIdentitiesForController(const WsController& controller) const;
    KeySet effectivePluginElementIdentitiesForController(const WsController& controller) const;

    // An empty controller removes the assignment. The controller is used only while the control has this setting.
    static constexpr char outputEnabledSetting[] = "outputEnabled";
    void setPluginIdentityForOutputController(const Key& identity, const std::optional<WsController>& controller);
    std::optional<WsController> uncheckedOutputControllerForPluginIdentity(const Key& identity) const;

    // Settings that a screen control has on all nodes.
    QVariant globalSettingValueForKeyAndIdentity(const QString& key, const Key& identity) const;
    void setGlobalSettingKeyWithValueAndIdentity(const QString& key, const QVariant& value, const Key& identity);
    void removeGlobalSettingForKeyAndIdentity(const QString& key, const Key& identity);
    QVariantMap globalSettingsDictionaryForIdentity(const Key& identity) const;

    // The keyboards by number; layers of all patches refer to these numbers. A removed keyboard leaves an empty key.
    // When it is added again, it gets its old number, unless that is taken; a new keyboard takes the first free number.
    QList<Key> keyboardIdentities() const;
    void addKeyboardIdentity(const Key& identity, bool isLamp = false);
    void removeKeyboardIdentity(const Key& identity);
    // Numbers the keyboards as in that list, if it has the same ones.
    void numberKeyboardsLike(const QList<Key>& formerKeyboards);
    // Activity lamps have numbers among the keyboards, too, but leave the first one to a keyboard.
    void setHasOnlyLamps(bool hasOnlyLamps);
    // Whether the first number stands for all inputs, as the layout has no keyboard.
    bool playsFromAllInputs() const;

    // Keeps count of the screen controls that exist. A control that is added twice has to be removed twice.
    void addPluginIdentity(const Key& identity);
    void removePluginIdentity(const Key& identity);
    bool pluginIdentityExists(const Key& identity) const;
    KeySet pluginIdentitiesFiltering(const KeySet& identities) const;

    // Gives screen controls new identities. Afterwards the lists of existing controls and keyboards are empty: add them
    // again.
    void transformIdentitiesWithDictionary(const QHash<Key, Key>& newIdentities);

    // For the log: the assignments by controller, and by screen control.
    QString description() const override;
    QString controllerDescription() const;

    void encodeWithCoder(Coder& coder) const override;
    std::shared_ptr<Object> initWithCoder(Coder& coder) override;

    // ---- Offered: Corvina does not call these ----

    void setGlobalSettingsDictionaryForIdentity(const QVariantMap& settings, const Key& identity);
    // For the log: the screen controls that exist, and their settings.
    QString pluginIdentitiesDescription() const;
    QString globalSettingsDescription() const;

private:
    using Assignments = QHash<Key, WsController>;

    // Announce a change on the main thread.
    void inputWasAssigned(const Change& change);
    void inputWasRemoved(const Change& change);
    void outputWasAssigned(const Change& change);
    void announceInput(const Change& change);
    void postChange(const Change& change);
    UndoScope undoScope() const override;

    std::shared_ptr<WsCorvinaEngine> engine() const;
    // Makes the engine apply a change of assignments.
    void updateConfiguration() const;
    template <typename Table>
    Table copyOf(const Table& table) const
    {
        const std::lock_guard lock(m_lock);
        return table;
    }

    QPointer<ConcertDocument> m_document;

    // Held only to read or write the tables, never while calling other code.
    mutable std::mutex m_lock;
    Assignments m_controllerAssignment;
    Assignments m_outputControllerAssignment;
    QHash<Key, QVariantMap> m_globalSettings;
    QList<Key> m_keyboardIdentities;
    QHash<Key, qsizetype> m_formerKeyboardPlaces;  // of removed keyboards
    std::atomic<bool> m_hasOnlyLamps = false;
    QHash<Key, int> m_pluginIdentities;  // how many times each was added
};
