// The shelves of a stage: the background, and those that keyboards, pedals and wheels stand on. Changed only on the
// main thread; reading is thread-safe, but not real-time safe.
#pragma once

#include <QPointF>
#include <QSizeF>
#include <atomic>
#include <mutex>

#include "corvina/Source/Workspace/Standard/Window/WsTrackingRects.h"
#include "platform/model/values/Object.h"

class WsPluginFactory;
class WsPluginModel;
class WsShelf;
class WsStandardWorkspace;
struct WsMatrix;
struct WsShelfUndoRecord;

class WsShelfManager : public Object {
public:
    using Shelf = std::shared_ptr<WsShelf>;
    using Shelves = std::vector<Shelf>;

    WsShelfManager() = default;  // for reading archives
    explicit WsShelfManager(WsStandardWorkspace& workspace);
    // Removes the shelves from the stage, and closes the undo group of a move that is in progress.
    void teardown() override;

    WsStandardWorkspace* standardWorkspace() const { return m_standardWorkspace; }

    // ---- Finding shelves -------------------------------------------------------------------------------------------

    const Shelf& backingShelf() const { return m_backingShelf; }
    // All shelves, the background first. The second function returns the others from top to bottom.
    Shelves shelves() const;
    Shelves orderedShelves() const;
    // The shelf whose front edge is exactly at that row, but never the background. Null if there is none.
    Shelf shelfAtRow(int row) const;
    Shelf shelfWithUUID(const QString& uuid) const;

    // The shelf that takes a control of that size under the pointer: one that shows, or else the background, or null.
    Shelf shelfForDragLocationAndSize(const QPointF& windowPoint, const QSizeF& size, const Shelves& ignored = {}) const;
    // True if there is such a shelf apart from `ignored` and the background. With null the background counts, too.
    bool shelfExistsForDragLocationAndSizeIgnoring(
        const QPointF& windowPoint, const QSizeF& size, const Shelf& ignored) const;
    static bool isPluginSizeAtPointInShelf(const QSizeF& size, const QPointF& point, const WsShelf& shelf);

    // ---- Changing them ---------------------------------------------------------------------------------------------

    // Returns the shelf at that row, or creates one.
    Shelf createShelfAtRow(int row);
    Shelf createShelfAtRowWithRotation(int row, float rotationAngle);
    // These do nothing if the shelf is already there, or already removed. The background cannot be removed.
    void addShelf(const Shelf& shelf);
    void removeShelf(const Shelf& shelf);

    // Creates a control of the "Class" in the list, which is not yet a view item. Null if it does not fit there. It
    // gets the settings of `copied`, if given. `shelf` is set to the shelf on which it stands.
    std::shared_ptr<WsPluginFactory> createPluginWithPlist(const QVariantMap& plist, const WsPluginModel* copied,
        QPointF location, const QSizeF& size, bool centers, Shelf& shelf);

    // ---- Undo ------------------------------------------------------------------------------------------------------

    void createUndoRowMovement(const WsShelfUndoRecord& record);
    void createUndoRotation(const WsShelfUndoRecord& record);
    // Queues a call of one of these two functions on the main thread, in order, and returns at once. Any thread.
    void postUndo(void (WsShelfManager::*create)(const WsShelfUndoRecord&), const WsShelfUndoRecord& record);
    // While this is on, all calls that are posted belong to one undo step. Any thread.
    bool isMovingShelf() const { return m_isMovingShelf; }
    void setIsMovingShelf(bool isMoving);

    // ---- For the tick ----------------------------------------------------------------------------------------------

    void calculateDropSpotsTransformMatrix(
        const WsMatrix& transform, bool regenerate, const QVariantMap& draggingPlist, const Shelf& hitShelf);
    // The areas in which visible shelves can be grabbed.
    WsTrackingRects trackingRects() const;

    QString description() const override;
    void encodeWithCoder(Coder& coder) const override;
    std::shared_ptr<Object> initWithCoder(Coder& coder) override;
    // Older archives store plates with their shelves: makes groups of these plates. Call this after the stage has been
    // read.
    void unpackShelfObjects();

    // ---- Offered: Corvina does not call these ----

    // The shelf one row further down; for the lowest rows, the shelf at the top.
    Shelf overflowShelfForCurrentShelf(const WsShelf& shelf);

private:
    void undoSetRow(const WsShelfUndoRecord& record);
    void undoSetRotation(const WsShelfUndoRecord& record);
    void registerUndo(
        void (WsShelfManager::*step)(const WsShelfUndoRecord&), const WsShelfUndoRecord& record, const QString& name);
    void post(std::function<void(WsShelfManager&)> call);
    void setUndoGroupIsOpen(bool isOpen);

    WsStandardWorkspace* m_standardWorkspace = nullptr;
    Shelf m_backingShelf;
    mutable std::mutex m_lock;  // no other lock is taken while it is held
    Shelves m_shelfSet;
    std::atomic<bool> m_isMovingShelf = false;

    // Used only by the main thread.
    QVariant m_oldShelfObjects;
    bool m_hadDraggingPlist = false;
    bool m_undoGroupIsOpen = false;
};
