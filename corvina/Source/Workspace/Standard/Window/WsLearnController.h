// The learn mode of a main window: the user assigns the selected screen control by example. In layout mode the user
// moves a hardware control, which is then assigned to the screen control; in edit mode the user changes a parameter of
// a strip or plug-in, which the screen control then drives. The control's inspector says whether it can learn: see
// WsLearnableObject.
//
// Learning starts with WsDocument::learnEnabledNotification and ends with learnDisabledNotification. It goes on
// while another control that can learn is selected, and ends when another concert or, except in layout mode, another
// patch is selected. Main thread only.
#pragma once

#include <QList>
#include <QObject>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <utility>
#include <vector>

#include "corvina/Source/Mappings/WsController.h"
#include "platform/model/observing/Observation.h"
#include "platform/model/values/Key.h"

class EscapeKey;
class WsAbstractNode;
class WsDocument;
class WsMainWindowController;
class WsMapping;
class WsStandardWorkspaceController;

class WsLearnController : public QObject {
public:
    explicit WsLearnController(WsMainWindowController& windowController);
    ~WsLearnController() override;

    bool learnModeEnabled() const { return m_learnModeEnabled; }
    // Stays off unless exactly one control is selected, and it can learn.
    void setLearnModeEnabled(bool isEnabled);
    void toggleGlobalLearnMode() { setLearnModeEnabled(!m_learnModeEnabled); }
    // Called for the Escape key. Ends learning, and also undoes what was learned last, unless the user has changed
    // something since.
    void abortLearnMode();

    // Runs a change that was learned, and remembers its undo step. A controller is reported several times until its
    // kind is known, which makes one undo step, and a parameter whenever the user moves it; the undo steps for the same
    // one belong together. A key that is played after a pedal or knob was learned changes nothing.
    void learn(const std::function<void()>& change, const std::optional<WsController>& controller = {});
    // Gives the selected control this mapping, in the place that its inspector shows.
    void learnMapping(const std::shared_ptr<WsMapping>& mapping);
    // Runs a command that can be learned and selects another patch. Learning goes on there.
    void goOnAfter(const std::function<void()>& command);

private:
    // The controller and the mappings of the selected control.
    struct Ties {
        Key control;
        std::optional<WsController> controller;
        QList<std::shared_ptr<WsMapping>> mappings;
        bool operator==(const Ties& other) const;
    };
    struct LearnedStep {
        qint64 state = 0;  // of the undo manager
        std::optional<WsController> controller;
        Ties ties;  // afterwards
    };
    Ties ties() const;

    WsDocument& document() const;
    WsStandardWorkspaceController& workspaceController() const;
    void observeEndings();
    void rememberSharedValues();
    void keepForOthers(const std::shared_ptr<WsMapping>& mapping, int32_t value);
    void observeUndo();
    void startListening();
    void stopListening();
    void parameterTouched(const std::shared_ptr<WsMapping>& mapping);
    void warnOfDifferentLevel();

    WsMainWindowController& m_windowController;
    bool m_learnModeEnabled = false;
    bool m_learnWarningShown = false;
    std::function<void()> m_stopListening;  // stops what was started, even if the window's mode has changed since
    Observation m_touchObservation;
    std::weak_ptr<WsAbstractNode> m_node;  // the current one since learning began
    std::vector<Observation> m_endings;    // while learning
    // Values of the strips that the current node shares, by strip and BaseplateParameter, before the user moves them.
    std::map<std::pair<int32_t, int32_t>, int32_t> m_sharedValues;
    std::vector<LearnedStep> m_learnedSteps;
    std::optional<qint64> m_stateBeforeEvent;  // of the undo manager, if the current event has changed it
    std::unique_ptr<EscapeKey> m_escapeKey;  // while learning
};
