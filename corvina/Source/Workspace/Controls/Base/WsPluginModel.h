// The stored part of a screen control: its place, its size and its identity. Derived classes add what the user sets for
// controls of a kind. The model outlives its control: after the user has deleted the control, the undo steps own the
// model, and the model contains the control as an archive.
//
// A setting is one of two kinds, and its setter is one line:
//
//     // The same on all nodes, and stored here:
//     changeAttribute(m_startKey, key, &WsPKBPlugin::setStartKey, tr("Set Start Key"));
//     // One for each node, which the control stores in its performanceDict():
//     registerNodeAttributeUndo(lamp.objectColor(), &WsPActivityPlugin::setObjectColor, tr("Set Object Color"));
//
// Undo returns to the window mode and node of the change, selects the control, and calls the control's own setter.
//
// Main thread only. Reading place, size, identity, shelf, and the settings that a derived class keeps atomic or
// Guarded, is thread-safe, but not real-time safe.
#pragma once

#include <QCoreApplication>
#include <QRectF>
#include <atomic>
#include <optional>

#include "corvina/Source/Foundation/WsPluginIdentity.h"
#include "platform/model/undo/UndoableObject.h"
#include "platform/model/values/Guarded.h"

class WsAbstractNode;
class WsPluginFactory;
class WsPluginModel;
class WsShelf;
class WsStandardWorkspace;

// The row or the true angle that undo restores for a shelf: the one on which the control stands when undo runs. Without
// a control nothing happens.
struct WsShelfUndoRecord {
    std::shared_ptr<WsPluginModel> plugin;
    float value = 0;
};

// Where a control stood before it was moved or resized.
struct WsPluginPlace {
    std::shared_ptr<WsPluginModel> model;
    QRectF unitRect;
    bool isSelected = false;
    std::optional<float> originalLabelLocation;  // of a control that has a label
};
using WsPluginPlaces = std::vector<WsPluginPlace>;

class WsPluginModel : public UndoableObject {
    Q_DECLARE_TR_FUNCTIONS(WsPluginModel)
public:
    WsPluginModel() = default;
    WsPluginModel(const WsPluginModel&) = delete;

    // Initializes the model of a new control, with a new identity. The rectangle is in blocks.
    virtual void initWithRectInShelf(const QRectF& rect, const std::shared_ptr<WsShelf>& shelf);
    // Returns a model of the same class with the same identity and settings. It points to the same control, but the
    // control does not know the copy: call archivePluginCopy() before the control can be deleted.
    std::shared_ptr<WsPluginModel> copy() const;
    // Copies the settings to another model of the same class. Overrides call the base class first.
    virtual void copyAttributesTo(WsPluginModel& /*other*/) const {}

    // In blocks. The setters do not register undo: see registerSizeAndShapeUndo().
    QPointF renderLocation() const { return m_renderLocation; }
    void setRenderLocation(const QPointF& location) { m_renderLocation = location; }
    QSizeF unitSize() const { return m_unitSize; }
    void setUnitSize(const QSizeF& size) { m_unitSize = size; }
    // Multiplies all lengths, for a stage of another size.
    virtual void scaleBy(float factor);

    std::shared_ptr<WsPluginIdentity> pluginIdentity() const { return m_pluginIdentity; }
    void setPluginIdentity(const std::shared_ptr<WsPluginIdentity>& identity) { m_pluginIdentity = identity; }
    void regenerateIdentity();

    // The live control, which stands on the model's shelf. Null if there is none; the control resets this when it is
    // destroyed.
    WsPluginFactory* plugin() const { return m_plugin; }
    void setPlugin(WsPluginFactory* plugin);
    std::shared_ptr<WsShelf> shelf() const { return m_shelf; }
    void setShelf(const std::shared_ptr<WsShelf>& shelf);
    // The node that is edited or played; null without a control on a stage.
    std::shared_ptr<WsAbstractNode> currentNode() const;

    // ---- A control that is deleted or copied -----------------------------------------------------------------------

    // Archive the control in the model, with the row and tilt of its shelf. archiveAndRemovePlugin() also removes the
    // control and the shelf. archivePluginCopy() is for a copy(): the copy drops its pointer to the control, which
    // stays where it is.
    void archivePlugin();
    void archiveAndRemovePlugin();
    void archivePluginCopy();
    // Recreates the archived control, on the model's shelf or on a shelf like the one on which it stood. Returns null
    // and logs the reason if the model already has a control, or the archive is damaged.
    std::shared_ptr<WsPluginFactory> unarchivePluginInStandardWorkspace(WsStandardWorkspace& workspace);
    std::shared_ptr<WsPluginFactory> unarchivePluginIntoShelfInStandardWorkspace(WsStandardWorkspace& workspace);
    std::shared_ptr<WsShelf> unarchiveShelfIntoStandardWorkspace(WsStandardWorkspace& workspace) const;

    // ---- Undo ------------------------------------------------------------------------------------------------------

    // Without a control on a stage, such as while a model is copied or read, no undo is registered.
    UndoScope undoScope() const override;

    // Registers undo for a move or resize of controls, and of the shelves that were moved with them.
    void registerSizeAndShapeUndo(const WsPluginPlaces& places, const QString& actionName,
        const std::vector<WsShelfUndoRecord>& shelves = {});
    // Performs that undo step.
    void revertPluginsToPointsAndSizes(const WsPluginPlaces& places, const QString& actionName);
    // Called by the stage before it restores the controls: registers their current places for redo.
    void performRevertPluginsToPointsAndSizes(const WsPluginPlaces& places, const QString& actionName);

    // Show the user what is being undone: the control, selected, in layout mode or on the node.
    void performLayoutModeAction();
    void performBothModeAction(const std::shared_ptr<WsAbstractNode>& node);
    // Called before the control's values change all at once, and afterwards.
    void willReloadValues();
    void didReloadValues();

    // Sets whether the current node overrides the mappings and settings that it inherits for the control.
    void setOverrideParent(bool overrides);

    void encodeWithCoder(Coder& coder) const override;
    std::shared_ptr<Object> initWithCoder(Coder& coder) override;

protected:
    template <typename Field, typename Control, typename Parameter>
    bool changeAttribute(Field& field, const std::decay_t<Parameter>& value, void (Control::*setter)(Parameter),
        const QString& actionName, IfEqual ifEqual = IfEqual::Change)
    {
        return change(unobserved, field, value, throughControl(setter, nullptr), actionName, ifEqual);
    }
    template <typename Control, typename Parameter>
    void registerNodeAttributeUndo(
        const std::decay_t<Parameter>& old, void (Control::*setter)(Parameter), const QString& actionName)
    {
        registerUndo(throughControl(setter, currentNode()), old, actionName);
    }

    // Registers an undo step that changes the layout or, if a node is given, that node.
    using Invocation = std::function<void(WsPluginFactory& control)>;
    void performRegisterUndoWithInvocationAndName(
        Invocation invocation, const QString& actionName, const std::shared_ptr<WsAbstractNode>& node = nullptr);

private:
    template <typename Control, typename Parameter>
    auto throughControl(void (Control::*setter)(Parameter), const std::shared_ptr<WsAbstractNode>& node)
    {
        return [model = self(this), setter, node](const std::decay_t<Parameter>& old) {
            model->undoInControl(
                [&](WsPluginFactory& control) { (static_cast<Control&>(control).*setter)(old); }, node);
        };
    }
    void undoInControl(const Invocation& invocation, const std::shared_ptr<WsAbstractNode>& node);
    // Null without a control on a stage.
    WsStandardWorkspace* standardWorkspace() const;
    bool ownsPlugin() const;
    std::shared_ptr<WsShelf> decodeShelf(Coder& coder) const;

    Guarded<QPointF> m_renderLocation;
    Guarded<QSizeF> m_unitSize;
    Guarded<std::shared_ptr<WsPluginIdentity>> m_pluginIdentity;
    Guarded<std::shared_ptr<WsShelf>> m_shelf;
    WsPluginFactory* m_plugin = nullptr;

    // A control that was deleted, as an archive, and the shelf that it stood on.
    QByteArray m_pluginData;
    std::shared_ptr<WsShelf> m_formerShelf;  // may lie between two rows, and hold other controls
    bool m_sitsOnShelf = false;
    qint32 m_shelfRow = 0;
    float m_shelfRotation = 0;
};
