// Runs the patch list. Its rows are the concert's nodes themselves: the concert, below it sets and patches, below each
// set its patches. Selecting a row has that node played, and while the concert is edited the selection follows when
// another node is played. Main thread only.
//
// Every operation on the tree is one step of undo, which shows what it has brought back.
#pragma once

#include "corvina/Source/Patchlist/Models/WsAbstractNode.h"
#include "platform/model/DelayedCalls.h"
#include "platform/ui/Commands.h"
#include "platform/ui/ObjectModel.h"

class WsAbstractFolder;
class WsPatchListOutlineView;

class WsPatchListController : public QObject, public CommandValidator {
    Q_OBJECT
public:
    // The view must live as long as the controller does anything.
    WsPatchListController(WsDocument* document, WsPatchListOutlineView& outlineView, QObject* parent = nullptr);

    // What a node is called on the screen: a patch that nobody has named goes by its sound. It changes with the node's
    // key "name".
    static QString titleOf(const WsAbstractNode& node);

    // From top to bottom; patches of a set that is folded up are not selected.
    WsNodes selectedNodes() const;
    bool isTheConcertSelected() const;
    // Selects the rows of these nodes, besides those that are selected already or in their place, and has the first
    // selected one played. Shows the nodes, if need be.
    void selectItemsByExtendingSelection(const WsNodes& nodes, bool extend);

    bool validate(const QString& command, QAction& item) override;

public slots:
    // Adds a patch after the selected ones, or at the end of the selected set, and lets the user name it.
    void addPatch(QObject* sender);
    // Adds a set before the one that is selected or holds the selected patch, else at the end.
    void addSet(QObject* sender);
    // Deletes the selected nodes with all that is below them. The concert stays.
    void delete_(QObject* sender);
    // All but the concert.
    void selectAll(QObject* sender);

private:
    struct Place {
        std::shared_ptr<WsAbstractFolder> folder;
        qsizetype index = 0;
    };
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
    void itemDidExpand(const QModelIndex& index);
    void itemDidCollapse(const QModelIndex& index);
    void showItem(const std::shared_ptr<WsAbstractNode>& node);
    void selectRow(int row);

    // ---- Changes of the tree: WsPatchListEditing.cpp ----
    Place placeOfNewPatch() const;
    qsizetype concertInsertIndex() const;
    void addNodes(const WsNodes& nodes, const Places& places, const QString& undoName);
    void removeNodes(const WsNodes& nodes, const QString& undoName);
    void removeNodesDeleteChannels(WsNodes nodes, bool deleteChannels, const QString& undoName);
    void deleteNodes(const WsNodes& nodes, const QString& undoName);

    WsDocument* m_document;
    WsPatchListOutlineView* m_outlineView;
    ObjectModel m_model;
    std::vector<Observation> m_observations;
    std::vector<Observation> m_nodeObservations;
    DelayedCalls m_delayed;
    // While the selection is made the current node, or the current node selected.
    bool m_isUpdatingSelection = false;
};
