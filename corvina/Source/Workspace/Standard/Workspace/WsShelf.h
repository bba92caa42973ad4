// A plane of the stage that screen controls stand on. Its front edge lies on a row of the background, counted in blocks
// from the bottom, and it is tilted about that edge. Keyboards, pedals and wheels stand on such a shelf; all others on
// the background itself, which is a WsBackgroundShelf.
//
// On a shelf x runs along that edge and y away from it. Rectangles are in blocks, and window points in pixels from the
// view's lower left corner. Thread-safe, but not real-time safe, unless noted otherwise. Defined in Shelves/.
#pragma once

#include <QLineF>
#include <QRectF>
#include <QVariantMap>
#include <atomic>
#include <mutex>

#include "corvina/Source/Workspace/Standard/Render/Geometry/WsMatrix.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsViewItem.h"
#include "platform/model/values/Guarded.h"
#include "platform/model/values/Key.h"

class WsPluginFactory;
class WsPluginModel;
class WsStandardWorkspace;

class WsShelf : public Object, public WsViewItem {
public:
    using Control = std::shared_ptr<WsPluginFactory>;
    using Controls = std::vector<Control>;

    // The default tilt in radians: 0 lies flat, π/2 stands upright.
    static constexpr float defaultRotationAngle = 0.27557829F;

    WsShelf();  // for reading archives
    WsShelf(float row, float rotationAngle, WsStandardWorkspace& workspace);
    ~WsShelf() override;

    // Preserved by archives.
    const QString& uuidString() const { return m_uuidString; }
    virtual bool isBackgroundShelf() const { return false; }
    // Null after the stage is gone. Functions that measure, move or draw the shelf need it.
    WsStandardWorkspace* standardWorkspace() const { return m_standardWorkspace; }
    void setStandardWorkspace(WsStandardWorkspace* workspace) { m_standardWorkspace = workspace; }

    // Called by the manager. Removes the shelf from the stage; undo restores it.
    void removeShelf();
    void restoreShelf();
    void teardown() override { removeShelf(); }
    bool isTornDown() const override { return m_didTeardown; }

    QString description() const override;
    void encodeWithCoder(Coder& coder) const override;
    std::shared_ptr<Object> initWithCoder(Coder& coder) override;

    // ---- Row and tilt (WsShelf.cpp) --------------------------------------------------------------------------------

    virtual float row() const { return m_row; }
    // Keeps the shelf in view. Registers undo.
    void setRow(float row);
    // Like setRow(), but neither limited to the view nor undoable.
    void _setRow(float row);
    // The nearest row at which all of the shelf is in view.
    float rowInView(float row) const;
    bool objectInSize(const QSizeF& size) const { return row() <= size.height(); }

    // The true angle is measured from upright, so it is never above 0. The setters keep the shelf above the line of
    // sight, and refuse to turn it out of the bottom of the view.
    float rotationAngle() const;
    void setRotationAngle(float angle);
    float trueRotationAngle() const { return m_trueRotationAngle; }
    void setTrueRotationAngle(float angle);
    // For undo, which restores an angle that was valid before.
    void _setTrueRotationAngle(float angle);
    // The angle under which the eye sees the middle of the row.
    float yCorrection() const;

    // The transformation from the shelf's plane to the stage's, and the rotation for lighting the plates on the shelf;
    // both as of the last tick.
    WsMatrix transformationMatrix() const { return m_tMatrix; }
    WsMatrix backgroundLightingMatrix() const { return m_backgroundLightingMatrix; }
    WsMatrix rotationMatrixWithRotation(float trueAngle) const;
    void calculateRotationMatrix();

    // ---- Controls on the shelf (WsShelf.cpp) -----------------------------------------------------------------------

    // Called by the controls themselves. A shelf leaves the stage with its last control. Main thread only.
    void addPlugin(WsPluginFactory* plugin);
    void removePlugin(const WsPluginFactory* plugin);
    Controls plugins() const;
    int pluginCount() const;
    bool containsPlugins() const { return pluginCount() > 0; }

    // The keyboard on the shelf, which its pedals and wheels belong to.
    Key keyboardIdentity() const { return m_keyboardIdentity; }
    void setKeyboardIdentity(const Key& identity) { m_keyboardIdentity = identity; }

    // ---- Space on the shelf (WsShelfPlacement.cpp) -----------------------------------------------------------------

    // The point of the shelf that is seen at a window point: in stage units, and in blocks.
    QPointF convertPoint(const QPointF& windowPoint) const;
    QPointF unrestrictedBlockLocationConvertingPoint(const QPointF& windowPoint) const;
    QPointF blockLocationConvertingPoint(const QPointF& point) const
    {
        return unrestrictedBlockLocationConvertingPoint(point);
    }

    // The stage's size.
    QSizeF blockSize() const;
    // The depth at which the shelf leaves the view, and the whole blocks up to there.
    float maxHeightRespectingBounds() const;
    QRectF usableAreaRect() const;
    // The depth that its controls reach, and the area up to there.
    float currHeight() const;
    QRectF areaRect() const;
    // How many blocks of the background that area covers.
    QSizeF blockSizeRespectingBounds() const;
    QSizeF blockSizeRespectingBoundsWithMatrix(const WsMatrix& modelView) const;

    // Tests in whole blocks whether a rectangle is inside areaRect(), inside usableAreaRect(), partly in areaRect(),
    // and at least a block away from all edges.
    bool isRectInBounds(const QRectF& rect) const;
    bool isBackgroundRectInBounds(const QRectF& rect) const;
    bool isRectInDropBounds(const QRectF& rect) const;
    // Whether a rectangle in units of the stage shows within a part of the window.
    bool isProjectedRectInBounds(const QRectF& rect, const QRectF& windowBounds) const;

    // Snaps the features that `flags` names (WsAlignmentFlag) to those of other controls less than a block away, and
    // leaves in `flags` those that snapped. Returns where these features are to be, or else the rectangle's origin.
    QPointF restrictRectIgnoringPluginsOfType(const QRectF& rect, const Controls& ignored, int& flags) const;

    // The origin of a control of that size that is centred under the pointer, moved by `offset` where it can be
    // dropped.
    QPointF hitPointAtDragLocation(
        const QPointF& windowPoint, bool sitsOnShelf, const QSizeF& size, const QPointF& offset = {}) const;
    // Stores where the item that is being dragged onto the stage would be dropped.
    void setHitPointAtDragLocationAndDragPlist(const QPointF& windowPoint, const QVariantMap& plist);

    // ---- Edges and guides (WsShelfLines.cpp) -----------------------------------------------------------------------

    // The control that is being dragged over the shelf, and which of its features may snap: see WsAlignmentFlag.
    Control dragPlugin() const { return m_dragPlugin.get().lock(); }
    void setDragPlugin(const Control& control);
    int manipulationStyle() const { return m_manipulationStyle; }
    void setManipulationStyle(int flags) { m_manipulationStyle = flags; }

    // The shelf's part of a tick: it updates the matrices, and in layout mode the lines. `showHitPoint`: what
    // `draggingPlist` describes is being dragged over this shelf.
    void calculateDropSpotsTransformMatrix(
        const WsMatrix& transform, bool regenerate, const QVariantMap& draggingPlist, bool showHitPoint);
    bool shouldDisplayShelfWithDragPlist(const QVariantMap& plist) const;
    // True if the shelf's edges are visible, and can be grabbed.
    bool displayShelf() const { return m_shouldDisplayShelf; }
    // The visible guides, in stage units.
    QList<QLineF> guides() const;
    void setNeedsCalculate();
    bool needsCalculate() const override { return m_needsCalculate; }

    // ---- The mouse (WsShelfGestures.cpp) ---------------------------------------------------------------------------

    // In layout mode the edge on the row moves the shelf, and the other one tilts it. In pixels.
    QRectF moveRegion() const;
    QRectF rotateRegion() const;
    bool isPointInMoveRegion(const QPointF& windowPoint) const;
    bool isPointInRotateRegion(const QPointF& windowPoint) const;
    bool isPointInSelectionRegion(const QPointF& windowPoint) const;
    bool isPointInActionEvent(const WsMouseEvent& event) const override;
    bool mouseEventRequiresHitTest(const WsMouseEvent& event) const override;
    void invokeMouseAction(WsMouseEvent& event) override;
    // From now on the shelf follows drags, until the release.
    void startShelfMove();

    QPointF renderLocation() const override { return {0, row()}; }
    int renderOrder() const override { return int(row() * 10); }
    bool isBackgroundObject() const override { return true; }
    bool isPluginObject() const override { return false; }

    // ---- Offered: Corvina does not call these ----

    void selectAllPlugins() const;
    bool isRectInMaxBounds(const QRectF& rect) const;
    // Also true when the rectangle is not in bounds.
    bool doesRectIntersectObjectIgnoringObjects(const QRectF& rect, const Controls& ignored) const;
    QList<QRectF> mainTestObjectsWhenIgnoringObjects(const Controls& ignored) const;

private:
    struct Lines;
    struct Gesture;

    float buildingBlockSize() const;
    WsMatrix storedTransformMatrix() const;
    std::shared_ptr<WsPluginModel> anyPluginModel() const;
    void placeDidChange();
    bool shouldDisplay(const QVariantMap& draggingPlist) const;
    std::vector<float> generateGuides();
    void removeLines();
    // Whether the guides have to be generated again. `dropRect`: where a dragged item would be dropped, or empty.
    bool takeGuideChanges(const QRectF& dropRect);
    // Without `guides`, those on the stage stay.
    void updateLines(const std::optional<std::vector<float>>& guides, bool isShown, bool matricesChanged);
    void beginGesture(const WsMouseEvent& event);
    void continueMove(float pointerRow);
    void continueRotation(float pointerRow);
    void endGesture();

    WsStandardWorkspace* m_standardWorkspace = nullptr;
    QString m_uuidString;
    std::atomic<float> m_row = 0;
    std::atomic<float> m_trueRotationAngle = 0;
    std::atomic<bool> m_didTeardown = false;

    Guarded<WsMatrix> m_tMatrix {WsMatrix::identity()};
    Guarded<WsMatrix> m_backgroundLightingMatrix {WsMatrix::identity()};
    Guarded<std::optional<WsMatrix>> m_storedTransformMatrix;  // the stage's, from the first tick on
    std::atomic<bool> m_forceMatrixUpdate = true;
    std::atomic<bool> m_needsCalculate = false;
    std::atomic<bool> m_shouldDisplayShelf = false;

    mutable std::mutex m_pluginLock;  // no other lock is taken while it is held
    std::vector<WsPluginFactory*> m_pluginSet;
    Guarded<Key> m_keyboardIdentity;

    Guarded<std::weak_ptr<WsPluginFactory>> m_dragPlugin;
    std::atomic<int> m_manipulationStyle = 0;

    const std::unique_ptr<Lines> m_lines;
    const std::unique_ptr<Gesture> m_gesture;
};

// The plane of the screen. It is always there, fills the view, and cannot be grabbed.
class WsBackgroundShelf : public WsShelf {
public:
    using WsShelf::WsShelf;
    bool isBackgroundShelf() const override { return true; }
    float row() const override { return 0; }
};
