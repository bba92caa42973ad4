// The learn mode of a main window: the user shows the selected screen control what it belongs to. In layout mode he
// moves a hardware control, which is then assigned to it; in edit mode he touches a parameter of a strip or plug-in,
// which it then drives. The control's inspector says whether it can learn: see WsLearnableObject.
//
// Learning starts with WsDocument::learnEnabledNotification and ends with learnDisabledNotification. It goes on
// while another control that can learn is selected. Main thread only.
#pragma once

#include <QList>
#include <QObject>
#include <functional>
#include <optional>
#include <vector>

#include "corvina/Source/Mappings/WsController.h"
#include "platform/model/observing/Observation.h"
#include "platform/model/values/Key.h"

class WsDocument;
class WsMainWindowController;
class WsMapping;
class WsStandardWorkspaceController;

class WsLearnController : public QObject {
public:
    explicit WsLearnController(WsMainWindowController& windowController) : m_windowController(windowController) {}

    bool learnModeEnabled() const { return m_learnModeEnabled; }
    // Stays off unless exactly one control is selected, and it can learn.
    void setLearnModeEnabled(bool isEnabled);
    void toggleGlobalLearnMode() { setLearnModeEnabled(!m_learnModeEnabled); }
    // What the Escape key does: also takes back what was learned last, unless the user has changed something since.
    void abortLearnMode();

    // Makes a change that was learned, and remembers its step of undo. The steps for one controller belong together: it
    // is announced several times, until its kind is known.
    void learn(const std::function<void()>& change, const std::optional<WsController>& controller = {});

protected:
    bool eventFilter(QObject* receiver, QEvent* event) override;

private:
    struct LearnedStep {
        qint64 state = 0;  // of the undo manager
        std::optional<WsController> controller;
    };
    // What the selected control belongs to.
    struct Ties {
        std::optional<WsController> controller;
        QList<std::shared_ptr<WsMapping>> mappings;
        bool operator==(const Ties& other) const;
    };
    Ties ties() const;

    WsDocument& document() const;
    WsStandardWorkspaceController& workspaceController() const;
    void startListening();
    void stopListening();
    void parameterTouched(const std::shared_ptr<WsMapping>& mapping);
    void warnOfDifferentLevel();

    WsMainWindowController& m_windowController;
    bool m_learnModeEnabled = false;
    bool m_learnWarningShown = false;
    std::function<void()> m_stopListening;  // to what was started, whatever the window's mode is by then
    Observation m_touchObservation;
    std::vector<LearnedStep> m_learnedSteps;
    bool m_keyIsForMenu = false;
};
