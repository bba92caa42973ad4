/*
 * Builds the layout menus, decides which of their commands are available and carries them out on
 * the stage. Commands are known by strings that equal the method names, and isEnabled sorts them
 * partly by prefix, so names and strings must change together. Most commands go through
 * workspace(), which is null outside layout mode and thereby switches them off. Changing the
 * aspect ratio takes a longer path: the controls are tested against the new size first, and only
 * then is the stage resized, with an undo step that runs the same code backwards.
 */
#include "corvina/Source/Workspace/Standard/Window/LayoutCommands.h"

#include <QMenu>
#include <algorithm>

#include "corvina/Source/Workspace/Controls/Base/WsPluginController.h"
#include "corvina/Source/Workspace/Controls/Base/WsPluginFactory.h"
#include "corvina/Source/Workspace/Controls/Mixer/WsPMixerController.h"
#include "corvina/Source/Workspace/Palette/WsLiftStampBoard.h"
#include "corvina/Source/Workspace/Standard/Window/WsInsertView.h"
#include "corvina/Source/Workspace/Standard/Window/WsPerformanceView.h"
#include "corvina/Source/Workspace/Standard/Window/WsStandardWorkspaceController.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsStandardWorkspace.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsViewState.h"
#include "platform/model/undo/UndoManager.h"
#include "platform/ui/Alert.h"

namespace {

struct AspectRatio {
    const char* title;
    QSizeF proportions;  // the longer side is 1
};

constexpr AspectRatio aspectRatios[] = {
    {QT_TRANSLATE_NOOP("LayoutCommands", "16:10 (Widescreen)"), {1, 0.625}},
    {QT_TRANSLATE_NOOP("LayoutCommands", "4:3"), {1, 0.75}},
    {QT_TRANSLATE_NOOP("LayoutCommands", "10:16 (Portrait)"), {0.625, 1}},
};

// The tag of the item that a click on a screen control offers.
constexpr int groupsWhatWasClicked = 1;

// Narrowing to float drops the tiny differences that double arithmetic leaves, so validate can
// compare two ratios with ==.
float ratioOf(const QSizeF& size) { return float(size.width() / size.height()); }

// Shared by the main menu and the context menu. In isEnabled the prefix "align" selects the rule
// for these commands, and "Vertical" in a name adds the check for several shelves.
MenuItem alignMenu()
{
    return {.title = LayoutCommands::tr("Align"),
        .items = {
            {LayoutCommands::tr("Align Left"), "alignHorizontalLeft"},
            {LayoutCommands::tr("Align Right"), "alignHorizontalRight"},
            {LayoutCommands::tr("Align Horizontal Center"), "alignHorizontalCenter"},
            {},
            {LayoutCommands::tr("Align Top"), "alignVerticalTop"},
            {LayoutCommands::tr("Align Bottom"), "alignVerticalBottom"},
            {LayoutCommands::tr("Align Vertical Center"), "alignVerticalCenter"},
        }};
}

MenuItem distributeMenu()
{
    return {.title = LayoutCommands::tr("Distribute"),
        .items = {
            {LayoutCommands::tr("Distribute Centers Horizontally"), "distributeCenterHorizontally"},
            {LayoutCommands::tr("Distribute Spacing Horizontally"), "distributeSpacingHorizontally"},
            {},
            {LayoutCommands::tr("Distribute Centers Vertically"), "distributeCenterVertically"},
            {LayoutCommands::tr("Distribute Spacing Vertically"), "distributeSpacingVertically"},
        }};
}

}  // namespace

// The controller is also the QObject parent and so owns this object, which is why a plain
// reference to it is kept.
LayoutCommands::LayoutCommands(WsStandardWorkspaceController& controller)
    : QObject(&controller), m_controller(controller)
{
}

// Null outside layout mode, even if a stage exists. Code that must also work in other modes asks
// the controller for the stage directly.
WsStandardWorkspace* LayoutCommands::workspace() const
{
    return m_controller.windowMode() == WsWindowMode::Layout ? m_controller.standardWorkspace() : nullptr;
}

// ---- Menus ----

std::vector<MenuItem> LayoutCommands::menuItems()
{
    MenuItem aspectRatioMenu {tr("Aspect Ratio")};
    // Each item carries the number of items before it, so the tags 0, 1 and 2 are the indexes into
    // aspectRatios that setAspectRatio and validate read back.
    for (const auto& ratio : aspectRatios)
        aspectRatioMenu.items.push_back({tr(ratio.title), "setAspectRatio", {}, int(aspectRatioMenu.items.size())});
    return {
        {tr("Group"), "setGrouped", QKeySequence("Ctrl+G")},
        {tr("Ungroup"), "setUngrouped", QKeySequence("Ctrl+Shift+G")},
        {tr("Add to Palette"), "createMetaObjectFromGroup"},
        {},
        {tr("Lift Attributes"), "lift"},
        {tr("Stamp Attributes"), "stamp"},
        {tr("Add Hardware Label to Next Control"), "addHardwareLabelToNextObject"},
        {},
        alignMenu(),
        distributeMenu(),
        {},
        aspectRatioMenu,
    };
}

QMenu* LayoutCommands::menuForWsEvent(QWidget* parent) const
{
    auto* menu = Commands::menu({},
        {
            {tr("Group"), "setGrouped", {}, groupsWhatWasClicked},
            {tr("Ungroup"), "setUngrouped"},
            {tr("Add to Palette"), "createMetaObjectFromGroup"},
            {tr("Lift Attributes"), "lift"},
            {tr("Stamp Attributes"), "stamp"},
        },
        parent);
    // The submenus are enabled once, from the selection at the time the menu is built, while their
    // items follow isEnabled.
    for (const auto& [submenu, isEnabled] : {std::pair(alignMenu(), canAlign()), {distributeMenu(), canDistribute()}})
        menu->addMenu(Commands::menu(submenu.title, submenu.items, menu))->setEnabled(isEnabled);
    return menu;
}

// Stricter than canGroupClicked: the selection must count as ungrouped.
bool LayoutCommands::canGroup() const
{
    return workspace() && !workspace()->itemsFromMultipleShelvesSelected() && workspace()->isUngrouped();
}

// A selection that is partly grouped, or spread over several groups, may be grouped anew. Only one
// that lies wholly in a single group is refused, since grouping would change nothing.
bool LayoutCommands::canGroupClicked() const
{
    return workspace() && workspace()->areKeyPluginElementsSelected()
        && !workspace()->itemsFromMultipleShelvesSelected() && !canAddToPalette();
}

bool LayoutCommands::canUngroup() const { return workspace() && workspace()->isGrouped(); }

bool LayoutCommands::canAddToPalette() const
{
    const auto selected = workspace() ? workspace()->keyPluginElementsSet() : WsStandardWorkspace::Controls();
    // Every selected control must share the background object of the first. With two controls on
    // one plate and a third on another, the command is off. The first element is read only inside
    // the test, which does not run for an empty selection.
    return canUngroup() && std::ranges::all_of(selected, [&](const auto& control) {
        return workspace()->backgroundObjectForPlugin(*control) == workspace()->backgroundObjectForPlugin(*selected[0]);
    });
}

bool LayoutCommands::canAlign() const { return workspace() && workspace()->selectedKeyPluginElementsCount() > 1; }

// Distributing needs a control between two outer ones, so two are not enough.
bool LayoutCommands::canDistribute() const { return workspace() && workspace()->selectedKeyPluginElementsCount() > 2; }

bool LayoutCommands::isEnabled(const QString& command) const
{
    // The panel and each shelf count heights of their own: a control would end beside the stage.
    if (command.contains("Vertical") && workspace() && workspace()->itemsFromMultipleShelvesSelected())
        return false;
    if (command.startsWith("align"))
        return canAlign();
    if (command.startsWith("distribute"))
        return canDistribute();
    if (command == "setGrouped")
        return canGroup();
    if (command == "createMetaObjectFromGroup")
        return canAddToPalette();
    // Attributes are lifted from exactly one control, while stamping accepts several.
    if (command == "lift")
        return workspace() && workspace()->selectedKeyPluginElementsCount() == 1;
    if (command == "stamp")
        return workspace() && workspace()->areKeyPluginElementsSelected()
            && WsLiftStampBoard::sharedInstance().isStampAvailable();
    if (command == "addHardwareLabelToNextObject")
        return workspace() && workspace()->areKeyPluginElementsSelected();
    // What is left, such as setAspectRatio, needs only layout mode.
    return command == "setUngrouped" ? canUngroup() : workspace() != nullptr;
}

bool LayoutCommands::validate(const QString& command, QAction& item)
{
    // The stage comes from the controller, so the check mark also shows the present ratio outside
    // layout mode.
    if (const auto* stage = m_controller.standardWorkspace(); stage && command == "setAspectRatio") {
        item.setCheckable(true);
        item.setChecked(ratioOf(stage->trueViewSize()) == ratioOf(targetScreenSizeForIndex(item.data().toInt())));
    }
    // The command has to be compared as well as the tag, because the aspect ratio with index 1
    // carries the same number as groupsWhatWasClicked.
    return item.data() == groupsWhatWasClicked && command == "setGrouped" ? canGroupClicked() : isEnabled(command);
}

// ---- Arranging ----

template <typename... Arguments>
void LayoutCommands::perform(void (WsStandardWorkspace::*operation)(Arguments...), Arguments... arguments)
{
    // The mode is checked again when the command runs, so a call that arrives outside layout mode
    // has no effect.
    if (auto* stage = workspace())
        (stage->*operation)(arguments...);
}

void LayoutCommands::setGrouped(QObject*) { perform(&WsStandardWorkspace::setGrouped, true); }

void LayoutCommands::setUngrouped(QObject*) { perform(&WsStandardWorkspace::setGrouped, false); }

void LayoutCommands::createMetaObjectFromGroup(QObject*)
{
    if (workspace())
        m_controller.createMetaObjectFromGroup();
}

void LayoutCommands::lift(QObject*)
{
    auto& board = WsLiftStampBoard::sharedInstance();
    board.setPluginObjects(m_controller.selectedObjects());
    board.lift();
}

void LayoutCommands::stamp(QObject*)
{
    // The board is one shared instance, so what lift has taken is still there for stamp. The
    // selection is handed over anew each time, as it has usually changed in between.
    auto& board = WsLiftStampBoard::sharedInstance();
    board.setPluginObjects(m_controller.selectedObjects());
    board.stamp();
}

void LayoutCommands::addHardwareLabelToNextObject(QObject*)
{
    if (!workspace())
        return;
    // The selection moves on first, so everything below concerns the next control and not the one
    // that was selected when the command was chosen.
    m_controller.selectNextObject();
    const auto next = workspace()->activePluginElement();
    const auto inspector = next ? next->controller() : nullptr;
    // Without a control or an inspector, or if the value cannot be set, the command ends here with
    // the next control selected.
    if (!inspector || !inspector->setValueForKey(true, "showObjectName"))
        return;
    // The field is looked up when the queued call runs, not now. If the view or the field does not
    // exist by then, the focus stays where it is.
    const auto type = [this] {
        const auto* stage = m_controller.insertView();
        if (auto* field =
                stage ? stage->window()->findChild<QWidget*>(WsPMixerController::hardwareLabelField) : nullptr)
            field->setFocus(Qt::TabFocusReason);  // selects the text
    };
    QMetaObject::invokeMethod(this, type, Qt::QueuedConnection);  // the menu first gives the focus back to the stage
}

void LayoutCommands::alignHorizontalLeft(QObject*) { perform(&WsStandardWorkspace::alignHorizontalLeft); }

void LayoutCommands::alignHorizontalRight(QObject*) { perform(&WsStandardWorkspace::alignHorizontalRight); }

void LayoutCommands::alignHorizontalCenter(QObject*) { perform(&WsStandardWorkspace::alignHorizontalCenter); }

void LayoutCommands::alignVerticalTop(QObject*) { perform(&WsStandardWorkspace::alignVerticalTop); }

void LayoutCommands::alignVerticalBottom(QObject*) { perform(&WsStandardWorkspace::alignVerticalBottom); }

void LayoutCommands::alignVerticalCenter(QObject*) { perform(&WsStandardWorkspace::alignVerticalCenter); }

// Horizontal distribution also works across several shelves; isEnabled bars only the vertical
// commands there.
void LayoutCommands::distributeCenterHorizontally(QObject*)
{
    perform(&WsStandardWorkspace::distributeCenterHorizontally);
}

void LayoutCommands::distributeCenterVertically(QObject*) { perform(&WsStandardWorkspace::distributeCenterVertically); }

void LayoutCommands::distributeSpacingHorizontally(QObject*)
{
    perform(&WsStandardWorkspace::distributeSpacingHorizontally);
}

void LayoutCommands::distributeSpacingVertically(QObject*)
{
    perform(&WsStandardWorkspace::distributeSpacingVertically);
}

// ---- The aspect ratio ----

QSizeF LayoutCommands::targetScreenSizeForIndex(int index)
{
    const auto usual = WsViewState::defaultViewSize();
    const bool isValid = index >= 0 && index < int(std::size(aspectRatios));
    // The proportions are scaled by the longer side of the usual size, so turning the stage
    // upright keeps that side. If it is 1000, 16:10 gives 1000 by 625 and 10:16 gives 625 by 1000.
    // An invalid index gives the usual size unchanged.
    return isValid ? aspectRatios[index].proportions * std::max(usual.width(), usual.height()) : usual;
}

// Returns true if every control fits. If not, the call also changes the selection, so it is no
// mere check and does not belong in the validation of menu items.
bool LayoutCommands::validateScreenResolutionIndex(int index) const
{
    auto* stage = workspace();
    return stage
        && !stage->itemExistsSelectOutsideOfTargetSize(
            stage->viewState()->scaledSizeForSize(targetScreenSizeForIndex(index)));
}

void LayoutCommands::setAspectRatio(QObject* sender)
{
    const auto* item = qobject_cast<QAction*>(sender);
    if (!item || !workspace())
        return;
    const int index = item->data().toInt();
    if (validateScreenResolutionIndex(index))
        return screenResolutionChangeToSize(targetScreenSizeForIndex(index));
    // By now the test has selected controls that do not fit, so the user can see behind the
    // message which ones stand in the way.
    Alert(Alert::Warning, tr("Aspect ratio is not compatible with the current layout"),
        tr("Some screen controls would not be visible with the aspect ratio you have chosen."))
        .runModal();
}

void LayoutCommands::screenResolutionChangeToSize(const QSizeF& size)
{
    // The stage is not taken from workspace(), as an undo may run this outside layout mode.
    auto* stage = m_controller.standardWorkspace();
    // An equal size returns before the undo step is registered, so choosing the present ratio
    // leaves no empty step.
    if (!stage || size == stage->trueViewSize())
        return;
    auto& undoManager = *stage->undoManager();
    // The old size is captured before it is overwritten below. Undo calls this method again, which
    // registers the opposite change for redo. The guarded pointer turns the step into nothing if
    // this object has been deleted meanwhile.
    undoManager.registerUndoForTarget(&*stage, [commands = QPointer(this), old = stage->trueViewSize()] {
        if (commands)
            commands->screenResolutionChangeToSize(old);
    });
    undoManager.setActionName(tr("Change Aspect Ratio"));

    // The new size has to be set first, because the steps after it bring the stage and the view
    // into line with it.
    stage->viewState()->setViewSize(size);
    m_controller.resetViewState();
    stage->reshapeWithSize({0, 0});
    stage->reloadBlurImages();
    if (auto* view = m_controller.insertView()) {
        view->setMaxedOut(true);
        view->performanceView()->reshape();
    }
}
