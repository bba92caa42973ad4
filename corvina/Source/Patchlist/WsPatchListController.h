// Runs the patch list. Its rows are the concert's nodes themselves: the concert, below it sets and patches, below each
// set its patches. Selecting a row plays that node, and while the concert is edited the selection follows the node that
// is played. Main thread only.
//
// Every operation on the tree is one undo step, and undo shows what it has restored. Sets can be only in the concert
// itself: a set that is dropped into another one is placed after it.
#pragma once

#include <QDeadlineTimer>

#include "corvina/Source/Controllers/Focus/WsInspectorOwner.h"
#include "corvina/Source/Patchlist/Models/WsAbstractNode.h"
#include "platform/model/application/DelayedCalls.h"
#include "platform/ui/Commands.h"
#include "platform/ui/ObjectModel.h"

class Coder;
class ImportQuestions;
class PatchListDragData;
class PatchListInspectors;
class QKeyEvent;
class QMimeData;
class WsAbstractFolder;
class WsBrowserController;
class WsDocument;
class WsMixerViewController;
class WsPatch;
class WsPatchListOutlineView;

// The target of a drop: a position among the children of a node, or the node itself. No node: below the last row.
struct PatchListDropTarget {
    static constexpr qsizetype onto = -1;

    std::shared_ptr<WsAbstractNode> node = {};
    qsizetype index = onto;
    bool operator==(const PatchListDropTarget&) const = default;
};

class WsPatchListController : public QObject, public CommandValidator, public WsInspectorOwner {
    Q_OBJECT
public:
    // A position among the children of a folder.
    struct Place {
        std::shared_ptr<WsAbstractFolder> folder;
        qsizetype index = 0;
    };

    // The view must exist as long as the controller is used.
    WsPatchListController(WsDocument* document, WsPatchListOutlineView& outlineView, QObject* parent = nullptr);
    ~WsPatchListController() override;

    // The name of a node on the screen. A patch without a name of its own shows the name of its sound. It changes with
    // the node's key "name".
    static QString titleOf(const WsAbstractNode& node);
    // The name for the node's file, without extension. With digits, the name of a patch begins with its number.
    static QString fileNameOf(const WsAbstractNode& node, int digits = 0);

    bool validate(const QString& command, QAction& item) override;

    // ---- Selection -------------------------------------------------------------------------------------------------

    // From top to bottom, without the patches of collapsed sets.
    WsNodes selectedNodes() const;
    // The selected nodes without those in a selected folder; and with everything in a selected folder.
    WsNodes minimumSelectedNodeCover() const;
    bool isTheConcertSelected() const;
    // Selects the rows of these nodes, in addition to the present selection or in place of it, and plays the first
    // selected node. Expands sets if necessary.
    void selectItemsByExtendingSelection(const WsNodes& nodes, bool extend);
    // The current node, or the one that waits to become it.
    std::shared_ptr<WsAbstractNode> chosenNode() const;
    // Ends what the user began when `begunIn` was chosen, such as a drag, or a command that asks a question. If a
    // program change has selected another node since, that one stays selected and plays on, instead of what `work`
    // selects.
    void finish(const std::shared_ptr<WsAbstractNode>& begunIn, const std::function<void()>& work);
    void takeFocus();

    // ---- What the inspector shows for the selected nodes: Inspectors/PatchListInspectors.h --------------------------

    qsizetype numberOfSelectedObjects() const override { return selectedNodes().size(); }
    QString headerTitle() const override;
    Tabs inspectors() override;
    int selectedTabIndex() const override;
    WsTabDelegate* tabViewDelegate() override;
    QMenu* inspectorMenu() override;
    void inspectorWillReload() override;

    // ---- Searching -------------------------------------------------------------------------------------------------

    // Quick search: collects typed characters, and searches half a second after the last one. Returns false for a key
    // that is not for the search.
    bool outlineViewKeyDown(const QKeyEvent& event);
    // The same for keys that edit the list otherwise: while somebody searches, Backspace corrects, and Return ends the
    // search. Neither they nor Delete may reach a patch until two seconds after the last character. Escape cancels it.
    bool takesForQuickSearch(int key);
    // Call when the user chooses a row otherwise.
    void endQuickSearch();
    // Selects the patch with this number or else the first node whose name begins with this text. Changes nothing if
    // there is none. With `restrictsToPatches` it searches closed sets, too: a performer does not see the list.
    void processQuickSearchWithStringRestrictToPatches(const QString& text, bool restrictsToPatches);

    // ---- Patches that come from elsewhere --------------------------------------------------------------------------
    //
    // If one of these fails, the user is told and the concert stays unchanged.

    // Replaces the first selected node, which must be a patch, with the patch in a patch file or one that is made from
    // a channel strip setting. A patch that was not blank keeps its tempo, its time signature and its settings for
    // patch changes.
    bool loadPatch(const QString& path);
    // Insert and select the nodes of a patch file or of archiveNodes(), and advance the place past them.
    WsNodes addPatchSetWithURL(const QString& path, Place& place, bool warnsIfMultiplePatches);
    WsNodes insertNodeData(const QByteArray& data, Place& place, bool channelsAsAliases, const QString& undoName);
    QByteArray archiveNodes(const WsNodes& nodes) const;  // throws ArchiveError

    bool creatingNewPatch() const { return m_newPatch != nullptr; }
    bool isNewPatch(const WsAbstractNode& node) const;
    // To be called before the new patch gets its channel. Makes it the current node if another one has been chosen
    // meanwhile, even while keys are held.
    void returnToNewPatch();
    // After newChannelPanelWanted(), one of these two functions must be called for the new patch. Cancelling removes it
    // without a redo.
    void didCreateNewChannel();
    void didCancelCreateChannel();

    // ---- Drag and drop ---------------------------------------------------------------------------------------------

    enum class DropOperation { None, Move, Copy, CopyWithAliases };
    // The data for dragging these rows; null if they cannot be dragged.
    std::unique_ptr<PatchListDragData> writeItems(const WsNodes& nodes) const;
    // Returns what a drop would do, and sets the target to the place where it would go.
    DropOperation validateDrop(const QMimeData& data, Qt::KeyboardModifiers keys, PatchListDropTarget& target) const;
    // Returns true if anything was moved or added.
    bool acceptDrop(const QMimeData& data, Qt::KeyboardModifiers keys, PatchListDropTarget target);

    // ---- Offered: Corvina does not call these ----

    WsNodes selectedItemsIncludingSubItems() const;

    // Positions in the order of the whole tree, where the concert is 0 and a set comes before its patches. Null and -1
    // if there is none. Inserting registers no undo, and the second throws ArchiveError.
    std::shared_ptr<WsAbstractNode> nodeAtIndex(qsizetype index) const;
    qsizetype indexInHierarchy(const std::shared_ptr<WsAbstractNode>& node) const;
    void insertNodeAtHierarchyIndex(const std::shared_ptr<WsAbstractNode>& node, qsizetype index);
    void addNodesFromArchiverAtIndexes(const QByteArray& data, const QList<qsizetype>& indexes);
    void deselectSelection();
    PatchListInspectors& patchListInspectors() { return *m_inspectors; }

public slots:
    // Adds a patch after the selected ones, or at the end of the selected set, and lets the user name it.
    void addPatch(QObject* sender);
    void addPatchWithChannelStrip(QObject* sender);
    // Calls addPatchWithChannelStrip() while Alt or Shift is held, else addPatch().
    void addPatchFromPlusButton(QObject* sender);
    // Adds a patch before the selected ones, with copies of all their channels and their screen controls' settings.
    void newPatchFromSelection(QObject* sender);
    // Adds a set before the one that is selected or holds the selected patch, else at the end.
    void addSet(QObject* sender);
    // Moves the selected patches into a new set.
    void addSetFromSelection(QObject* sender);
    // Moves the selection to just behind what was last dropped or pasted, or to where something was last deleted.
    void moveAgain(QObject* sender);
    // Asks the user for confirmation.
    void renumberProgramChanges(QObject* sender);

    // "Skip" and "Don't Skip".
    void disableSelection(QObject* sender);
    void enableSelection(QObject* sender);
    void expand(QObject* sender);
    void collapse(QObject* sender);

    // These act on the selected nodes with all that is below them, and never on the concert.
    void cut(QObject* sender);
    void copy(QObject* sender);
    void duplicate(QObject* sender);
    void delete_(QObject* sender);
    void selectAll(QObject* sender);
    // After the last selected node. With aliases the new patches play through the channels of the copied ones.
    void paste(QObject* sender);
    void pasteAsAlias(QObject* sender);

signals:
    // Emitted when the current node is a new patch, whose first channel the user wants to choose.
    void newChannelPanelWanted();

private:
    using Places = QList<Place>;

    // ---- Rows and selection ----
    void observe();
    void documentDidClose();
    bool isPerforming() const;
    void reload();
    void reloadSoon();
    void restoreExpandedChildren();
    void selectionDidChange();
    void nodeChanged();
    void postSelectionChanged();
    WsBrowserController* browserController() const;
    WsMixerViewController* mixerViewController() const;  // null without a main window
    void itemDidExpand(const QModelIndex& index);
    void itemDidCollapse(const QModelIndex& index);
    void showItem(const std::shared_ptr<WsAbstractNode>& node);
    QModelIndex indexOf(const std::shared_ptr<WsAbstractNode>& node) const;
    void selectRow(int row);
    void searchSoon();
    void processQuickSearchString(const std::shared_ptr<WsAbstractNode>& begunIn);

    // ---- Changes of the tree: WsPatchListEditing.cpp ----
    static Place placeOf(const WsAbstractNode& node);
    // The place itself, or the place after its set: if the set is skipped, so that the nodes would be invisible there,
    // or if one of the nodes is itself a set.
    static Place placeThatTakes(const WsNodes& nodes, const Place& place);
    Place placeOfNewPatch() const;
    qsizetype concertInsertIndex() const;
    // Creates a patch outside the concert. It has a program change number that no other patch has, or none if all are
    // taken.
    std::shared_ptr<WsPatch> newPatch(const QString& name = {}) const;
    // Gives such a number to those patches whose number is taken, by the concert or by one before them. Call it before
    // the nodes are added.
    void keepProgramChangesApart(const WsNodes& newNodes) const;
    std::shared_ptr<WsPatch> insertNewPatch();
    std::shared_ptr<WsAbstractFolder> insertNewSet(qsizetype index);
    void setSelectionDisabled(bool disabled);
    // Runs `work`, and rolls back all its changes if it returns false.
    bool allOrNothing(const std::function<bool()>& work);
    void selectWhenUndone(const WsNodes& nodes);
    // The nodes must be in order from top to bottom.
    void addNodes(const WsNodes& nodes, const Places& places, const QString& undoName);
    // Undoes addNodes().
    void removeNodes(const WsNodes& nodes, const WsNodes& selectedBefore, const QString& undoName);
    void removeNodesDeleteChannels(const WsNodes& nodes, bool deleteChannels, const QString& undoName);
    // Returns false if there is nothing to delete, or the user cancels.
    bool deleteSelectedItems(const QString& undoName);
    // Moves the nodes one after the other. Each place refers to the tree at the moment when its node is moved, without
    // that node.
    void moveNodes(const WsNodes& nodes, const std::function<Place(const WsAbstractNode&)>& nextPlace);
    // Advances the place past the nodes.
    void performMoveOperationForNodes(const WsNodes& nodes, Place& place);

    // ---- Archives and files: WsPatchListImporting.cpp ----
    // Throws ArchiveError. If it returns an empty list, the caller must remove the channels that were created.
    WsNodes decodePatchSetWithDecoder(
        Coder& coder, Place& place, const QString& undoName, bool warnsIfMultiple, ImportQuestions& questions);
    WsNodes readPatchFile(const QString& path, Place& place, bool warnsIfMultiple, ImportQuestions& questions);
    // Runs an import. If it meets questions, asks them and runs it again with the answers.
    bool importWithAnswers(ImportQuestions& questions, const std::function<bool()>& import);
    WsNodes importNodes(
        const QString& failure, const std::function<WsNodes()>& decode, QStringList* failures = nullptr);
    WsNodes addPatchFile(const QString& path, Place& place, bool warnsIfMultiple, ImportQuestions& questions);
    // The archived selection. Null if nothing is selected, or it cannot be archived, which the user is told.
    QByteArray archiveSelection() const;
    WsNodes pasteNodeData(const QByteArray& data, bool channelsAsAliases, const QString& undoName);
    void pasteFromClipboard(bool asAliases);
    bool copyChannelsToNode(const WsChannels& channels, WsAbstractNode& node);
    std::shared_ptr<WsPatch> addPatchForCSTPath(const QString& path, Place& place);
    bool loadInPlaceOf(const std::shared_ptr<WsPatch>& old, const QString& path, ImportQuestions& questions);
    void willUnloadPatch(const std::shared_ptr<WsPatch>& patch);
    void didLoadPatch(const std::shared_ptr<WsPatch>& patch);

    // ---- WsPatchListDragging.cpp ----
    // Null for a drag that began elsewhere.
    const PatchListDragData* ownDrag(const QMimeData& data) const;
    Place placeOf(const PatchListDropTarget& target) const;
    DropOperation validateFileDrop(const QStringList& paths, PatchListDropTarget& target) const;
    bool acceptFileDrop(const QStringList& paths, const PatchListDropTarget& target);

    WsDocument* m_document;
    WsPatchListOutlineView* m_outlineView;
    ObjectModel m_model;
    std::unique_ptr<PatchListInspectors> m_inspectors;
    std::vector<Observation> m_observations;
    std::vector<Observation> m_nodeObservations;
    DelayedCalls m_delayed;
    QString m_quickSearchString;
    QDeadlineTimer m_quickSearchEnd;
    std::unique_ptr<QKeyEvent> m_deferredQuickSearchEvent;
    Place m_moveAgainPlace;
    std::shared_ptr<WsPatch> m_newPatch;  // a new patch that waits for its first channel
    // True while the selection determines the current node, or the reverse.
    bool m_isUpdatingSelection = false;
    // While one patch replaces another, the rows and the selection stay as they are.
    bool m_ignoreUpdates = false;
};
