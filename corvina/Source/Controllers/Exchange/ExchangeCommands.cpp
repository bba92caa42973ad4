/*
 * Connects menu commands to the current concert: a command arrives by name, validate() decides
 * whether its item is available, and the slot of that name asks for a file or opens a window. The
 * import and export slots leave the work to methods that take a path and so need no panel. Patches
 * and layouts are written by the local save(), which builds the package first and then writes it
 * as disk work, while templates go through the document's own saving. Errors travel in a
 * DocumentError, and a failure that leaves it empty shows nothing.
 */
#include "corvina/Source/Controllers/Exchange/ExchangeCommands.h"

#include <QAction>
#include <QDir>
#include <algorithm>

#include "corvina/Source/Controllers/Document/ConcertPackage.h"
#include "corvina/Source/Controllers/Document/DiskWaiting.h"
#include "corvina/Source/Controllers/Document/WsDocument.h"
#include "corvina/Source/Controllers/Document/presentError.h"
#include "corvina/Source/Controllers/Exchange/WsConsolidateProjectWindowController.h"
#include "corvina/Source/Controllers/Exchange/WsProjectSettingsWindowController.h"
#include "corvina/Source/Controllers/Exchange/WsRenameProjectWindowController.h"
#include "corvina/Source/Controllers/Exchange/WsSaveAsOptionsController.h"
#include "corvina/Source/Controllers/WsApplication.h"
#include "corvina/Source/Controllers/WsMainWindowController.h"
#include "corvina/Source/Mixer/Views/WsMixerViewController.h"
#include "corvina/Source/Models/WsPreferences.h"
#include "corvina/Source/Patchlist/Models/WsConcert.h"
#include "corvina/Source/Patchlist/PatchFile.h"
#include "corvina/Source/Patchlist/WsPatchListController.h"
#include "corvina/Source/Workspace/Standard/Window/WsStandardWorkspaceController.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsWorkspaceManager.h"
#include "platform/model/archives/Coder.h"
#include "platform/model/files/FileWrapper.h"
#include "platform/model/values/InOneLine.h"
#include "platform/ui/Alert.h"
#include "platform/ui/FilePanels.h"

namespace {

PackageType patchType()
{
    return {"patch", ExchangeCommands::tr("Patch"), ExchangeCommands::tr("Patches and Sets"), "Patch", {"perfset"}};
}
PackageType layoutType()
{
    return {"layout", ExchangeCommands::tr("Layout"), ExchangeCommands::tr("Layouts"), "ConcertDocument"};
}

// The type is the key of the preference, so patches, layouts and templates each have a remembered
// folder of their own.
QString folderFor(const QString& type) { return WsPreferences::currentOpenPanelDirectoryForType(type); }
// Stores the folder that contains the path: for /Sets/Lead.patch, this is /Sets.
void rememberFolderOf(const QString& path, const QString& type)
{
    WsPreferences::setCurrentOpenPanelDirectoryForType(QFileInfo(path).absolutePath(), type);
}

// Returns true if the package was written. If waiting for the disk ends without success, the
// result is false and the error stays untouched, so that presentError() in the callers shows
// nothing. A problem in building or writing the package fills the error, if the caller passed one.
bool save(const QString& path, DocumentError* error, const std::function<std::shared_ptr<FileWrapper>()>& makePackage)
{
    if (!waitForDiskOf(path, nullptr))
        return false;
    // Shared with the work, as this function can return before the work has ended, and the work
    // then still needs a place for its result.
    const auto problem = std::make_shared<std::optional<QString>>();
    try {
        // The capture's initializer runs makePackage() here, before the work exists. So the
        // concert is read on the calling thread, and an ArchiveError from building the package
        // reaches the catch below. The work itself needs just the path and the finished package.
        const DiskWork work([=, package = makePackage()] { *problem = writePackage(path, [&] { return package; }); });
        // Waiting has two stages: waitForEndOf() takes over only if the work has not ended within
        // diskTimeout.
        if (!work.hasEnded(diskTimeout) && !waitForEndOf(work, path, nullptr))
            return false;
    } catch (const ArchiveError& damage) {
        *problem = damage.text();
    }
    if (*problem && error)
        *error = {ExchangeCommands::tr("\"%1\" could not be saved.").arg(fileNameInText(path)), **problem};
    return !*problem;
}

}  // namespace

// After this, a command passes from the previous target to this object and then to the document.
// Being a child of the controller is what lets current() find this object.
ExchangeCommands::ExchangeCommands(WsMainWindowController& controller, QObject& previous)
    : QObject(&controller), m_controller(controller)
{
    Commands::setOwner(&previous, this);
    Commands::setOwner(this, controller.document());
}

ExchangeCommands* ExchangeCommands::current()
{
    const auto* controller = WsApplication::mainWindowController();
    return controller ? controller->findChild<ExchangeCommands*>() : nullptr;
}

// Dereferences without a check, so the controller must have a WsDocument whenever this is called.
WsDocument& ExchangeCommands::document() const { return *WsDocument::of(m_controller.document()); }

// The second text of each item is both the name of a slot and the string that validate() compares,
// so renaming a slot means changing all of these places.
std::vector<MenuItem> ExchangeCommands::menuItems()
{
    return {
        {tr("Import Patches and Sets…"), "addPatchSet"},
        {tr("Save as Patch…"), "savePatchSet"},
        {tr("Import Layout…"), "openLayout"},
        {tr("Export Layout…"), "saveAsLayout"},
        {tr("Save as Template…"), "saveAsTemplate"},
        {tr("Import Audio Files…"), "importAudioFiles"},
    };
}

std::vector<MenuItem> ExchangeCommands::projectItems()
{
    return {
        {tr("Project Settings…"), "showProjectSettings"},
        {tr("Consolidate…"), "consolidateProject"},
        {tr("Rename…"), "renameProject"},
        {tr("Clean Up"), "cleanUpProject"},
    };
}

// Commands without a condition of their own, such as addPatchSet and saveAsTemplate, fall through
// to true at the end.
bool ExchangeCommands::validate(const QString& command, QAction& item)
{
    if (command == "importAudioFiles")
        return m_controller.windowMode() == WsWindowMode::Edit
            && m_controller.mixerViewController()->validate(command, item);
    const bool hasFile = !document().filePath().isEmpty();
    const bool isLayoutMode = m_controller.windowMode() == WsWindowMode::Layout;
    if (command == "savePatchSet") {
        // Validating also sets the title, so that it follows the selection. The text in
        // menuItems() is just the initial one.
        item.setText(exportPatchSetString());
        return document().concert()->patchCount() > 0;
    }
    if (command == "openLayout")
        return isLayoutMode;
    if (command == "saveAsLayout")
        return isLayoutMode && !m_controller.standardWorkspaceController()->objectsTypesAndPositions().isEmpty();
    if (command == "showProjectSettings")
        return document().isProject() && !isProjectWindowOpen();
    // A concert that is not yet a project may be consolidated, as this makes it one, but it needs
    // a file. Renaming and cleaning up need both a project and a file.
    if (command == "consolidateProject")
        return hasFile && !isProjectWindowOpen();
    if (command == "renameProject" || command == "cleanUpProject")
        return document().isProject() && hasFile && !isProjectWindowOpen();
    return true;
}

void ExchangeCommands::importAudioFiles(QObject* sender)
{
    m_controller.mixerViewController()->importAudioFiles(sender);
}

// ---- Patches and sets ----------------------------------------------------------------------------------------------

WsNodes ExchangeCommands::chosenNodes() const
{
    const auto& list = *m_controller.outlineController();
    // If no node is being played, the selection is used even during a performance.
    const auto played = isPerforming(m_controller.windowMode()) ? list.chosenNode() : nullptr;
    return played ? WsNodes {played} : list.selectedNodes();
}

QString ExchangeCommands::exportPatchSetString() const
{
    const auto selected = chosenNodes();
    // Several patches, a set or an empty selection all give the title for a set. The size is
    // tested first, as last() must not be called on an empty list.
    const bool isPatch = selected.size() == 1 && selected.last()->isPatch();
    return isPatch ? tr("Save as Patch...") : tr("Save as Set...");
}

// The nodes must not be empty, as the first one is used without a check. savePatchSet() returns
// early in that case.
bool ExchangeCommands::saveNodesToURL(const WsNodes& nodes, const QString& path, DocumentError* error)
{
    return save(path, error, [&] {
        auto& node = *nodes.first()->engineNode();
        // The engine's node has the other name only while the package is built. The guard restores
        // the former name when the lambda ends, also after an exception, and so before the disk
        // work starts.
        const auto restore = qScopeGuard([&, former = node.name()] { node.setName(former); });
        // Other concerts show the name that the user has chosen for the file.
        const auto name = QFileInfo(path).completeBaseName();
        // The panel suggests the name from fileNameOf(), so if the file still has it, the user has
        // chosen no other name and the node keeps its own. A file Solo.v2.patch gives the name
        // Solo.v2. Several nodes are not renamed, as one file name cannot stand for all of them.
        if (nodes.size() == 1 && name != WsPatchListController::fileNameOf(*nodes.first()))
            node.setName(name);
        return patchFile::packageOf(nodes, document());
    });
}

void ExchangeCommands::savePatchSet(QObject*)
{
    // For the concert itself, its contents, as a concert cannot be added to another one.
    const auto nodes = WsAbstractNode::minimumNodeCoverFromNodesInArray(chosenNodes());
    if (nodes.isEmpty())
        return;
    const auto name = WsPatchListController::fileNameOf(*nodes.first());
    const auto path = askWhereToSavePackage(tr("Export"), QDir(folderFor("patch")).filePath(name + ".patch"),
        patchType(), {.action = tr("Export")});
    if (path.isEmpty())
        return;
    // Remembered before saving, so the next panel starts there even if this export fails. For a
    // layout, the folder is remembered only after success.
    rememberFolderOf(path, "patch");
    DocumentError error;
    if (!saveNodesToURL(nodes, path, &error))
        presentError(error);
}

void ExchangeCommands::addPatchSet(QObject*)
{
    auto& list = *m_controller.outlineController();
    // Taken before the panel opens, so that the import goes next to the node that was chosen when
    // the command was given.
    const auto node = list.chosenNode();
    const auto path = askForPackage(tr("Import Patches and Sets"), folderFor("patch"), patchType(), tr("Import"));
    if (path.isEmpty())
        return;
    rememberFolderOf(path, "patch");
    list.finish(node, [&] { importNextTo(path, node); });
}

void ExchangeCommands::addPatchSetWithURL(const QString& path) { importNextTo(path, document().currentNode()); }

// Finds the place as a parent and an index. A folder gets the new nodes at its end: with 3
// children, at index 3. Another node that has a parent gets them right after itself: from index 2,
// also at index 3. Otherwise they go into the concert at index 1, or at 0 if the concert is empty.
void ExchangeCommands::importNextTo(const QString& path, const std::shared_ptr<WsAbstractNode>& node)
{
    const auto& concert = document().concert();
    WsPatchListController::Place place {concert, std::min<qsizetype>(1, concert->numberOfChildren())};
    if (const auto folder = std::dynamic_pointer_cast<WsAbstractFolder>(node))
        place = {folder, folder->numberOfChildren()};
    else if (const auto parent = node ? node->parent() : nullptr)
        place = {parent, parent->indexOfChild(*node) + 1};
    m_controller.outlineController()->addPatchSetWithURL(path, place, false);
}

// ---- Layouts and templates -----------------------------------------------------------------------------------------

void ExchangeCommands::openLayout(QObject*)
{
    const auto path = askForPackage(tr("Import Layout"), folderFor("layout"), layoutType(), tr("Import"));
    if (path.isEmpty())
        return;
    rememberFolderOf(path, "layout");
    openLayoutWithURL(path);
}

void ExchangeCommands::openLayoutWithURL(const QString& path)
{
    Alert warning(Alert::Warning, tr("Importing layout is not undoable"),
        tr("Importing a layout is not undoable. If you continue, you will not be able to undo past this point."));
    warning.setButtons(tr("Continue Import"), tr("Cancel Import"));
    // The alert runs an event loop, in which this object can be deleted along with its controller.
    // So the pointer is tested after runModal() and before any member is used.
    const QPointer<ExchangeCommands> self = this;
    if (warning.runModal() != Alert::Default || !self)
        return;
    DocumentError error;
    if (!document().openLayoutWithURL(path, &error))
        presentError(error);
}

void ExchangeCommands::saveAsLayout(QObject*)
{
    // The same condition is in validate(), but a slot can also be called without validation.
    if (m_controller.windowMode() != WsWindowMode::Layout)
        return;
    document().workspaceManager()->cacheWorkspaceSnapshot();
    const auto path = askWhereToSavePackage(tr("Export"), QDir(folderFor("layout")).filePath("Layout.layout"),
        layoutType(), {.action = tr("Export")});
    DocumentError error;
    if (!path.isEmpty() && !saveLayoutToURL(path, &error))
        presentError(error);
}

bool ExchangeCommands::saveLayoutToURL(const QString& path, DocumentError* error)
{
    if (!save(path, error, [this] { return document().workspaceManager()->wrapperForLayout(false); }))
        return false;
    rememberFolderOf(path, "layout");
    return true;
}

void ExchangeCommands::saveAsTemplate(QObject*)
{
    const auto name = QFileInfo(document().displayName()).completeBaseName() + ".concert";
    // A project copies its files next to the concert, but they must not be among the templates.
    WsSaveAsOptionsController options(document());
    const auto path = askWhereToSavePackage(tr("Save as Template"), QDir(folderFor("concertTemplate")).filePath(name),
        concertPackage::panelType(), {.accept = [&](const QString& chosen) { return options.settledPath(chosen); }});
    DocumentError error;
    if (path.isEmpty() || saveTemplateToURL(path, &error))
        return;
    options.takeBack();
    presentError(error);
}

bool ExchangeCommands::saveTemplateToURL(const QString& path, DocumentError* error)
{
    if (!document().saveToURLForSaveOperation(path, WsDocument::SaveOperation::SaveTo, error))
        return false;
    // rememberFolderOf() stores the parent of what it gets. A project's concert lies in the
    // project's folder, so that folder is passed instead of the file: for /T/Live/Live.concert, /T
    // is remembered, just as for a single /T/Live.concert.
    const auto place = document().isProject() ? QFileInfo(path).absolutePath() : path;
    rememberFolderOf(place, "concertTemplate");
    return true;
}

// ---- The project ---------------------------------------------------------------------------------------------------

bool ExchangeCommands::isProjectWindowOpen() const
{
    // A closed window exists until its deferred deletion, so a pointer that is not null does not
    // yet mean an open window.
    const auto isOpen = [](const QPointer<ProjectWindow>& window) { return window && window->window()->isVisible(); };
    return isOpen(m_projectSettingsController) || isOpen(m_renameProjectController)
        || isOpen(m_consolidateProjectController);
}

// Brings up the window if it is visible, and otherwise makes a new one, even if the pointer still
// refers to a closed window that waits for its deletion. Window must derive from ProjectWindow and
// be constructible from the document.
template <typename Window>
void ExchangeCommands::showProjectWindow(QPointer<ProjectWindow>& window)
{
    if (!window || !window->window()->isVisible()) {
        window = new Window(document());
        // As a child, the window is deleted with this object at the latest. Commands that the
        // window does not handle go on to the main window's controller.
        window->setParent(this);
        Commands::setOwner(window, &m_controller);
    }
    window->centreAndShow(m_controller.window());
}

void ExchangeCommands::showProjectSettings(QObject*)
{
    showProjectWindow<WsProjectSettingsWindowController>(m_projectSettingsController);
}

void ExchangeCommands::renameProject(QObject*)
{
    showProjectWindow<WsRenameProjectWindowController>(m_renameProjectController);
}

void ExchangeCommands::consolidateProject(QObject*)
{
    if (waitForDiskOf(document().filePath(), m_controller.window(), DiskUse::Reads))  // to name the project's folder
        showProjectWindow<WsConsolidateProjectWindowController>(m_consolidateProjectController);
}

void ExchangeCommands::cleanUpProject(QObject*)
{
    DocumentError error;
    if (!document().cleanUpProject(&error))
        presentError(error);
}
