// Determines which commands of the main window are enabled, and how their items look.
#include <QAction>
#include <QToolBar>

#include "corvina/Source/Controllers/Document/WsDocument.h"
#include "corvina/Source/Controllers/Focus/WsInspectorOwner.h"
#include "corvina/Source/Controllers/Focus/WsLayoutController.h"
#include "corvina/Source/Controllers/Focus/WsPaneTabView.h"
#include "corvina/Source/Controllers/WsMainWindowController.h"
#include "corvina/Source/Engine/WsCorvinaEngine.h"
#include "corvina/Source/Mixer/Models/WsMixerModelController.h"
#include "corvina/Source/Mixer/Views/WsMixerViewController.h"
#include "corvina/Source/Patchlist/Models/WsAbstractNode.h"
#include "corvina/Source/Patchlist/WsPatchListController.h"
#include "corvina/Source/Workspace/Standard/Window/WsLearnController.h"
#include "pelionpro/ui/CPnPluginManager.h"
#include "platform/model/application/UserSettings.h"

using enum WsWindowMode;

namespace {

// Looks at each object the action was added to and climbs its parents, so an action in the menu of
// a tool button counts as well as one that sits directly in the bar.
bool isInToolBar(const QAction& item)
{
    for (const auto* object : item.associatedObjects())
        for (const auto* parent = object; parent; parent = parent->parent())
            if (qobject_cast<const QToolBar*>(parent))
                return true;
    return false;
}

// The item must be checkable first, as an action that is not shows no check mark. setChecked()
// emits toggled() but not triggered(), so showing a state does not run a command that hangs on
// triggered().
void showState(QAction& item, bool isOn)
{
    item.setCheckable(true);
    item.setChecked(isOn);
}

}  // namespace

// The result tells whether the item is enabled; its text and check mark are set on the way.
// Branches that only call showState() run on to the end and give true, and so does a command that
// no branch names. A new command is therefore enabled in every mode, outside the tool bar, until
// it gets a rule here.
bool WsMainWindowController::validate(const QString& command, QAction& item)
{
    const auto& undoManager = *document()->undoManager();
    const auto& settings = UserSettings::standard();
    // Can be null, so test it before use, as resetPatch does.
    const auto node = concertDocument()->currentNode();
    const auto tag = item.data();
    const bool isForToolBar = isInToolBar(item);
    // Leaves before the branches below, so a tool bar item that is refused here keeps its former
    // text and check mark.
    if (isForToolBar && !validateForToolBar(command))
        return false;

    if (command == "undo" || command == "redo") {
        const bool isUndo = command == "undo";
        // Without an action name the text would end in a space, which trimmed() takes off.
        item.setText(isUndo ? tr("Undo %1").arg(undoManager.undoActionName()).trimmed()
                            : tr("Redo %1").arg(undoManager.redoActionName()).trimmed());
        return !isPerforming(m_windowMode) && (isUndo ? undoManager.canUndo() : undoManager.canRedo());
    }
    if (command == "addPatch" || command == "addSet")
        return !isPerforming(m_windowMode);  // the new patch is silent, and would be played at once
    // The outline is only asked in Edit, as the mode is tested first.
    if (command == "moveAgain")
        return m_windowMode == Edit && outlineController()->validate(command, item);
    if (command == "allFindPatch")
        return m_windowMode != Layout;
    // Takes every command whose name ends like this, so a branch further down would never see one.
    if (command.endsWith("Tab"))
        return validateTabCommand(command);

    // ---- The window
    if (command == "setWindowViewMode")
        showState(item, tag == int(m_windowMode));
    // The tags of these items are one less than the value of their mode: tag 0 is checked in the
    // mode with value 1.
    if (command == "layoutPatchToggle")
        showState(item, tag == int(m_windowMode) - 1);
    if (command == "toggleChannelStrips") {
        // isHidden() only tells whether the view itself was hidden. isVisible() would also be
        // false while the window around it is not shown, and the check mark would go out.
        showState(item, !m_layoutController->layoutView()->rightView()->isHidden());
        return m_windowMode == Edit;
    }
    if (command == "toggleInspector") {
        showState(item, !isInspectorHidden());
        return !isPerforming(m_windowMode);
    }
    if (command == "toggleLearnMode") {
        showState(item, m_learnController->learnModeEnabled());
        return !isPerforming(m_windowMode);
    }
    if (command == "togglePlugins") {
        // Without a manager or without plug-in windows, the item reads "Hide Plug-ins" and is
        // disabled.
        const auto* manager = concertDocument()->pluginManager();
        const bool hasWindows = manager && !manager->pluginControllers().isEmpty();
        item.setText(hasWindows && manager->pluginsAreHidden() ? tr("Show Plug-ins") : tr("Hide Plug-ins"));
        // Compares the order of the modes, so a mode that is added before or after Layout changes
        // the result.
        return hasWindows && m_windowMode > Layout;
    }
    if (command == "setDefaultMappingRelationType")
        showState(item, tag == settings.intForKey("DefaultMappingRelationType"));

    // ---- While playing
    if (command == "toggleTunerMode") {
        showState(item, m_mixerViewController->isTunerEnabled());
        // Outside Layout it also takes a channel that can be tuned; the check mark is set in
        // either case.
        return m_windowMode != Layout && m_mixerViewController->channelForTuning();
    }
    if (command == "toggleMetronome") {
        showState(item, settings.boolForKey("metronomeEnabled"));
        return m_windowMode != Layout;
    }
    if (command == "togglePlayStop") {
        showState(item, concertDocument()->canStopPlaying());
        // Reads the check mark that the line above has just set, so these two lines must keep
        // their order.
        item.setText(item.isChecked() ? tr("Stop") : tr("Play"));
        // In Layout the tool bar item is disabled, while the same command in a menu stays enabled.
        return m_windowMode != Layout || !isForToolBar;
    }
    if (command == "toggleRecording") {
        showState(item, concertDocument()->mixerModelController()->isRecording());
        return m_windowMode != Layout || !isForToolBar;  // allows the user to end, in any mode, what was started
    }
    if (command == "resetPatch") {
        showState(item, node && node->compareActive());
        return node && node->compareEnabled();
    }
    if (command == "toggleMasterMute")
        showState(item, concertDocument()->corvinaEngine()->corvinaConfiguration().isMasterMuted());
    // Only the tool bar item follows the beat; elsewhere the item gets no check mark from this
    // command.
    if (command == "tapTempo" && isForToolBar)
        showState(item, m_isTempoLit);
    if (command == "switchPatch" || command == "switchSet")
        return m_windowMode != Layout;  // there the layout's own node stays current
    return true;
}

// Adds the stricter rules of the tool bar. False is final, but after true validate() still applies
// the rule of the command itself.
bool WsMainWindowController::validateForToolBar(const QString& command) const
{
    if (!isCurrentDocument())
        return false;
    // Returns for both commands, so the full screen rule below does not apply to them.
    if (command == "toggleInspector" || command == "toggleChannelStrips")
        return !isPerforming(m_windowMode);
    // In full screen, undo is disabled here, for example, before its own rule is reached.
    return m_windowMode != FullScreen || command == "tapTempo";
}

bool WsMainWindowController::validateTabCommand(const QString& command) const
{
    // Without a tab view every tab command is disabled, createTab included.
    const auto* tabs = currentTabView();
    if (!tabs)
        return false;
    const auto* owner = m_focusController.currentController();
    // Adding depends on the owner of the focus, closing on the selected tab. The other tab
    // commands need a second tab: with one tab they are disabled, with two they are enabled.
    return command == "createTab" ? owner && owner->canAddTabs()
        : command == "removeTab"  ? tabs->selectedTab() && tabs->selectedTab()->closable()
                                  : tabs->numberOfTabs() > 1;
}
