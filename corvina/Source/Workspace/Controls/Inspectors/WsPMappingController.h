// The inspector of a screen control that drives things. In edit mode it shows what the control drives on the current
// node: its mappings, of which one is the current one, with that one's range and transform graph. What derives from it
// chooses the rows to show.
//
// Mappings are counted in the slots of the node, where some are empty: a control that was never mapped has one empty
// slot. Ranges are whole numbers in the units of the target; they and graphs belong to mixer controls.
#pragma once

#include "corvina/Source/Mixer/Graph/WsEditableGraphDelegate.h"
#include "corvina/Source/Patchlist/Models/MappingSlots.h"
#include "corvina/Source/Workspace/Controls/Inspectors/WsLearnableObject.h"
#include "corvina/Source/Workspace/Controls/Inspectors/WsPAttributesController.h"
#include "platform/ui/Picture.h"

class WsBrowserController;
class WsParameterMapping;
class WsPMixerModel;
enum class MappingRelation : int;

class WsPMappingController : public WsPAttributesController, public WsLearnableObject, public WsEditableGraphDelegate {
    Q_GADGET
    Q_PROPERTY(bool isLearning READ isLearning WRITE setIsLearning)
    Q_PROPERTY(QString mappingText READ mappingText)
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
    // Whether it can have more than one.
    virtual bool supportsMultimappings() const { return false; }
    // One empty slot is all there is.
    bool isInDefaultMappingState() const;
    // True for the first question after the inspector was opened in edit mode.
    bool editInspectorJustOpened() { return std::exchange(m_editInspectorJustOpened, false); }

    // Counts as 0 when none is selected; see mappingIsSelected().
    int currentMappingIndex() const override;
    // -1 for none.
    void setCurrentMappingIndex(int index) override;
    bool mappingIsSelected() const override { return m_currentMappingIndex != -1; }
    // The current one, or the one in that slot; null when that drives no value of its own.
    std::shared_ptr<WsParameterMapping> currentParameterMapping() const;
    std::shared_ptr<WsParameterMapping> parameterMappingAtIndex(int index) const;

    // Both are steps of undo. The current mapping stays the same one.
    void removeMappingAtIndex(int index);
    void moveMappingAtIndexToIndex(int from, int to);

    // What the current mapping drives, and whose mappings the node would override.
    QString mappingText() const;
    QString overrideMappingText() const;
    QString overrideMappingTooltip() const;

    // ---- The range of the current mapping --------------------------------------------------------------------------

    // Between these the range can lie.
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

    // A target with few values has their names in a menu, in place of the numbers.
    bool usePopupRange() const;
    QStringList rangeArray() const;
    int rangeLowIndex() const { return rangeLow() - lowestValue(); }
    int rangeHighIndex() const { return rangeHigh() - lowestValue(); }
    void setRangeLowIndex(int index) { setRangeLow(lowestValue() + index); }
    void setRangeHighIndex(int index) { setRangeHigh(lowestValue() + index); }

    // ---- Transform graphs: WsPMappingControllerGraph.cpp -----------------------------------------------------------

    virtual bool canOpenGraph() const { return false; }
    void openGraphPanel();
    // The one that is in force: the mapping's own, or the default one for it.
    TransformGraph scalingGraphForMapping(const WsParameterMapping& mapping) const;
    // Dark when it is the mapping's own.
    Picture graphImageForMapping(const WsParameterMapping& mapping) const;
    Picture mappingGraphImage() const;

    // Has a mapping that was just added follow the first one from where both stand. The first relation is the one of
    // the preferences; the other sets the one of the current mapping.
    void makeGraphForMapping(const WsMapping& mapping);
    int relationType() const;
    void setRelationType(int type);

    // For the graph panel.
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
    // A mapping of the control has changed: another one, or only its values.
    virtual void parameterMappingChanged(bool isNewMapping);
    // Shows the current mapping in the graph panel, or closes that when it has no graph to edit.
    void updateGraph();

    static void addOverrideMappingRow(Form& form);
    // The form beside the browser in which the user chooses what the mapping drives, or above it. `frame` is a
    // WsBrowser::BackgroundType.
    enum class Beside : bool { No, Yes };
    std::unique_ptr<QWidget> withTargets(std::unique_ptr<QWidget> form, int frame, Beside beside) const;
    // Null without a window.
    WsBrowserController* browserController() const;

private:
    std::shared_ptr<WsAbstractNode> node() const;
    std::shared_ptr<WsAbstractNode> overriddenNode() const;
    // Null for other controls than those of the mixer.
    WsPMixerModel* mixerModel() const;
    void observeLearnMode();

    bool hasGraphPanel() const;
    void setEditableGraph(const TransformGraph& graph, const QString& presetPath);
    void relateToFirstMapping(int index, MappingRelation relation);
    void showInputInGraph(const std::shared_ptr<WsMapping>& moved) const;

    int m_currentMappingIndex = -1;
    bool m_editInspectorJustOpened = false;
    struct Thumbnail {
        TransformGraph graph;
        bool isDark = false;
        Picture picture;
    };
    mutable std::vector<Thumbnail> m_thumbnails;
};
