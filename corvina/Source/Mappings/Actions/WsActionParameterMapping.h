// Lets a screen control trigger one of the program's actions and show its state: the name of the patch, the tempo,
// whether the tuner is on.
//
//     const auto next = WsActionParameterMapping::actionMappingWithIndexReferenceDocument(
//         int32_t(WsAction::NextPatch), {}, document);
//     patch->setMappingAtIndexForPluginIdentity(next, 0, button);
//
// The engine runs the action on its process thread. Most of the work is then done by the main window.
#pragma once

#include <QPointer>

#include "corvina/Source/Mappings/Actions/WsAction.h"
#include "corvina/Source/Mappings/WsParameterMapping.h"

class ConcertDocument;
class WsCorvinaEngine;
struct ActionRow;
struct ActionScene;

class WsActionParameterMapping : public WsParameterMapping {
public:
    // `reference` is the path of the script, for WsAction::Script only.
    static std::shared_ptr<WsActionParameterMapping> actionMappingWithIndexReferenceDocument(
        int32_t actionIndex, const QString& reference, const ConcertDocument* document);

    WsActionParameterMapping() = default;
    WsActionParameterMapping(int32_t actionIndex, const QString& reference, const ConcertDocument* document);
    void init() override;

    Kind kind() const override { return Kind::Action; }
    WsAction action() const { return WsAction(m_actionIndex); }
    int32_t actionIndex() const { return m_actionIndex; }
    int32_t index() const override { return m_actionIndex; }
    int32_t midiStatus() const override { return 32; }
    std::shared_ptr<WsCorvinaEngine> corvinaEngine() const { return m_corvinaEngine.lock(); }

    QString name() const override;
    QString targetName() const override;
    QString description() const override;
    // Actions that only display something are read-only.
    uint32_t controlFlags() const override;
    bool readOnly() const override;
    bool wantsFastUpdate() const override;
    // True if the press of a button triggers it.
    bool needsMomentaryFeedback() const override;

    // ---- The value

    // The current value. Not real-time safe.
    int32_t queryValue() const;
    int32_t longValue() const override { return queryValue(); }
    int32_t minLongValue() const override { return m_minLongValue; }
    int32_t maxLongValue() const override { return m_maxLongValue; }
    void setMinLongValueMaxLongValue(int32_t min, int32_t max);
    // True for the numbers of patches and sets. Their range follows from how many there are: the user cannot set it.
    bool isNodeNumber() const;
    int32_t rangeLow() const override;
    int32_t rangeHigh() const override;
    float floatValue() const override;
    float inputFloatValue() const override;
    bool boolValue() const override;
    QString stringForLongValue(int32_t value) const override;
    QString stringValue() const override;
    // Only a tempo can be entered as text.
    bool canConvertStringValue() const override { return action() == WsAction::TapTempo; }
    std::optional<int32_t> longValueForString(const QString& string) const override;

    // The last message for the MIDI display, the count for the beat clock, -1 for none; or the value for a script.
    int32_t lastValue() const { return m_lastValue; }
    void setLastValue(int32_t value) { m_lastValue = value; }

    // ---- Scripts: the main window runs them

    // As stored: see abbreviatePath().
    const QString& reference() const { return m_reference; }
    // The path of the script. A script inside the concert's folder moves with the concert. Main thread.
    QString stringReference() const;
    // The name that the script has returned last.
    QString korvanScriptName() const;
    void setKorvanScriptName(const QString& name);
    // The arguments for the script when it is asked for its range.
    QVariantMap korvanScriptArgs() const;
    // True if the script has a range, and so can be driven by a knob.
    bool continuousKnobs() const { return m_continuousKnobs; }
    void setContinuousKnobs(bool isContinuous) { m_continuousKnobs = isContinuous; }

    // ---- The engine

    // False for the numbers of patches and sets: their input controller follows the current node instead.
    bool shouldSetInputValue() const override { return !isNodeNumber(); }
    void executeActionFromControllerWithValue(const std::optional<WsController>& from, int32_t value) override;
    // Calls a slot of WsMainWindowController on the main thread.
    void perform(const char* command, const std::optional<WsController>& from = {}, int32_t value = 0);
    void activateMappingWithInfo(const QString& event, const MappingEventInfo& info) override;
    void setupObject() override;
    // Updates the screen controls with the current value.
    void updateActionValue();

    bool isEqual(const Object& other) const override;
    size_t hash() const override;
    void encodeWithCoder(Coder& coder) const override;
    std::shared_ptr<Object> initWithCoder(Coder& coder) override;

private:
    const ActionRow& row() const;
    // Empty without an engine, which is logged.
    std::optional<ActionScene> scene() const;

    // Set it only before other threads know the mapping.
    void setReference(const QString& path);
    QString concertPath() const;
    void updateMIDIValue(const MIDIActivity& activity);
    void updateBeatClockValue(uint8_t status);

    int32_t m_actionIndex = 0;
    std::weak_ptr<WsCorvinaEngine> m_corvinaEngine;
    QPointer<const ConcertDocument> m_document;  // main thread
    std::atomic<int32_t> m_minLongValue = 0;
    std::atomic<int32_t> m_maxLongValue = 127;
    std::atomic<int32_t> m_shownValue = 0;  // as of updateActionValue()
    std::atomic<int32_t> m_lastValue = -1;
    std::atomic<bool> m_continuousKnobs = false;
    QString m_reference;
    QString m_korvanScriptName;  // guarded by m_valueLock, like the next member
    QVariantMap m_korvanScriptArgs;
};
