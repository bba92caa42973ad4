// The inspector of a screen control that drives things. In edit mode it shows what the control drives on the current
// node: its mappings, and the range and transform graph of the current mapping. Derived classes choose the rows to
// show.
//
// Indexes of mappings are slots of the node, and slots can be empty: a control that was never mapped has one empty
// slot. Ranges are whole numbers in the units of the target. Only mixer controls have ranges and graphs.
#pragma once

#include "corvina/Source/Mixer/Graph/WsEditableGraphDelegate.h"
#include "corvina/Source/Patchlist/Models/MappingSlots.h"
#include "corvina/Source/Workspace/Controls/Inspectors/WsLearnableObject.h"
#include "corvina/Source/Workspace/Controls/Inspectors/WsPAttributesController.h"
#include "platform/model/application/Picture.h"

class WsBrowserController;
class WsParameterMapping;
class WsPMixerModel;
enum class MappingRelation : int;

class WsPMappingController : public WsPAttributesController, public WsLearnableObject, public WsEditableGraphDelegate {
    Q_GADGET
    Q_PROPERTY(bool isLearning READ isLearning WRITE setIsLearning)
    Q_PROPERTY(QString mappingText READ mappingText)
    Q_PROPERTY(QString reachNote READ reachNote)
    Q_PROPERTY(QString songNote READ songNote)
    Q_PROPERTY(QString overrideMappingText READ overrideMappingText)
    Q_PROPERTY(QString overrideMappingTooltip READ overrideMappingTooltip)
    Q_PROPERTY(int minRange READ lowestValue)
    Q_PROPERTY(int maxRange READ highestValue)
    Q_PROPERTY(int rangeLow READ rangeLow WRITE setRangeLow)
    Q_PROPERTY(int rangeHigh READ rangeHigh WRITE setRangeHigh)
    Q_PROPERTY(bool rangeIsFlipped READ rangeIsFlipped WRITE setRangeIsFlipped)
    Q_PROPERTY(bool validEditableRange READ validEditableRange)
    Q_PROPERTY(bool usePopupRange READ usePopupRange)
    Q_PROPERTY(QStringList rangeArray READ rangeArray)
    Q_PROPERTY(int rangeLowIndex READ rangeLowIndex WRITE setRangeLowIndex)
    Q_PROPERTY(int rangeHighIndex READ rangeHighIndex WRITE setRangeHighIndex)
    Q_PROPERTY(bool canOpenGraph READ canOpenGraph)
    Q_PROPERTY(Picture mappingGraphImage READ mappingGraphImage)
    Q_PROPERTY(int relationType READ relationType WRITE setRelationType)
    Q_DECLARE_TR_FUNCTIONS(WsPMappingController)
public:
    using WsPAttributesController::WsPAttributesController;
    const QMetaObject& keys() const override { return staticMetaObject; }

    // ---- Mappings --------------------------------------------------------------------------------------------------

    WsMappings parameterMappings() const;
    // True if the control can have more than one mapping.
    virtual bool supportsMultimappings() const { return false; }
    // True if there is only one slot, and it is empty.
    bool isInDefaultMappingState() const;
    // Returns true only for the first call after the inspector was opened in edit mode.
    bool editInspectorJustOpened() { return std::exchange(m_editInspectorJustOpened, false); }

    // 0 also if no mapping is selected: see mappingIsSelected().
    int currentMappingIndex() const override;
    // -1 selects none.
    void setCurrentMappingIndex(int index) override;
    bool mappingIsSelected() const override { return m_currentMappingIndex != -1; }
    // The current mapping, or the mapping in that slot; null if it drives no value of its own.
    std::shared_ptr<WsParameterMapping> currentParameterMapping() const;
    std::shared_ptr<WsParameterMapping> parameterMappingAtIndex(int index) const;

    // Both register undo. The current mapping stays the same.
    void removeMappingAtIndex(int index);
    void moveMappingAtIndexToIndex(int from, int to);

    // Texts that say what the current mapping drives, and whose mappings the node would override.
    QString mappingText() const;
    // Tells in which patches the mapping works, and how to change it for all, or what the concert's replaces. Empty if
    // there is no choice.
    QString reachNote() const;
    // For actions that start the transport, tells what starts a song. Otherwise empty.
    QString songNote() const;
    QString overrideMappingText() const;
    QString overrideMappingTooltip() const;

    // ---- The range of the current mapping --------------------------------------------------------------------------

    // The limits of the range.
    int lowestValue() const;
    int highestValue() const;
    virtual int rangeLow() const;
    virtual int rangeHigh() const;
    void setRangeLow(int low) { setRangeLowForMappingIndex(low, currentMappingIndex()); }
    void setRangeHigh(int high) { setRangeHighForMappingIndex(high, currentMappingIndex()); }
    void setRangeLowForMappingIndex(int low, int index);
    void setRangeHighForMappingIndex(int high, int index);
    bool rangeIsFlipped() const;
    void setRangeIsFlipped(bool isFlipped) { setRangeIsFlippedForMappingIndex(isFlipped, currentMappingIndex()); }
    void setRangeIsFlippedForMappingIndex(bool isFlipped, int index);
    bool validEditableRange() const { return highestValue() - lowestValue() > 1; }

    // True for a target with few values: a menu shows their names, in place of number fields.
    bool usePopupRange() const;
    QStringList rangeArray() const;
    int rangeLowIndex() const { return rangeLow() - lowestValue(); }
    int rangeHighIndex() const { return rangeHigh() - lowestValue(); }
    void setRangeLowIndex(int index) { setRangeLow(lowestValue() + index); }
    void setRangeHighIndex(int index) { setRangeHigh(lowestValue() + index); }

    // ---- Transform graphs: WsPMappingControllerGraph.cpp -----------------------------------------------------------

    virtual bool canOpenGraph() const { return false; }
    void openGraphPanel();
    // The effective graph: the mapping's own graph, or its default.
    TransformGraph scalingGraphForMapping(const WsParameterMapping& mapping) const;
    // A dark picture means that the mapping has a graph of its own.
    Picture graphImageForMapping(const WsParameterMapping& mapping) const;
    Picture mappingGraphImage() const;

    // Makes a mapping that was just added follow the first one, starting from their current values.
    // makeGraphForMapping() uses the relation in the preferences; setRelationType() changes that of the current
    // mapping.
    void makeGraphForMapping(const WsMapping& mapping);
    int relationType() const;
    void setRelationType(int type);

    // Called by the graph panel.
    void editableGraphDidChange(const TransformGraph& graph) override;
    TransformGraph defaultGraph() const override;
    bool editableGraphWasReset() override;
    void presetSelectedWithGraph(const QString& path, const TransformGraph& graph) override;
    std::optional<int> minRange() const override { return lowestValue(); }
    std::optional<int> maxRange() const override { return highestValue(); }
    void setYMin(int value) override { setRangeLow(value); }
    void setYMax(int value) override { setRangeHigh(value); }

    // ---- Learning --------------------------------------------------------------------------------------------------

    WsLearnSupport canEnableLearnMode() const override;
    // The main window's learn mode.
    bool isLearning() const override;
    void setIsLearning(bool isLearning);
    void handleLearnedEventNotification(const WsController& learned) override;

protected:
    void awakeLayoutInspector() override;
    void awakeEditInspector() override;
    void destroyEditInspector() override;
    // Called when a mapping of the control has changed. `isNewMapping` is false if only its values have changed.
    virtual void parameterMappingChanged(bool isNewMapping);
    // Shows the graph of the current mapping in the graph panel, or closes the panel if there is no graph to edit.
    void updateGraph();

    static void addOverrideMappingRow(Form& form);
    // The form beside or above the browser in which the user chooses what the mapping drives. `frame` is a
    // WsBrowser::BackgroundType.
    enum class Beside : bool { No, Yes };
    std::unique_ptr<QWidget> withTargets(std::unique_ptr<QWidget> form, int frame, Beside beside) const;
    // Null without a window.
    WsBrowserController* browserController() const;

private:
    std::shared_ptr<WsAbstractNode> node() const;
    std::shared_ptr<WsAbstractNode> overriddenNode() const;
    // Null if the control is not a mixer control.
    WsPMixerModel* mixerModel() const;
    void observeLearnMode();

    bool hasGraphPanel() const;
    void setEditableGraph(const TransformGraph& graph, const QString& presetPath);
    void relateToFirstMapping(int index, MappingRelation relation);
    void showInputInGraph(const std::shared_ptr<WsMapping>& moved) const;

    // What an edited graph has done to its target.
    struct ValueChange {
        std::shared_ptr<WsParameterMapping> mapping;
        int32_t before = 0;
        int32_t after = 0;
        qint64 action = 0;  // see UndoManager::state()
    };
    void rememberValueChange(const std::shared_ptr<WsParameterMapping>& mapping, int32_t before, int32_t after);
    static void registerUndoOf(const std::shared_ptr<ValueChange>& change, WsDocument& document);

    int m_currentMappingIndex = -1;
    std::shared_ptr<ValueChange> m_valueChange;
    bool m_editInspectorJustOpened = false;
    struct Thumbnail {
        TransformGraph graph;
        bool isDark = false;
        Picture picture;
    };
    mutable std::vector<Thumbnail> m_thumbnails;
};
