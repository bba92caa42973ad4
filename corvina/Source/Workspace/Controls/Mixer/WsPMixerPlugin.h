// The screen control behind every knob, fader, button, meter, pedal and pad. Its item (WsPMixerItem, which also makes
// these controls) gives it its look and its feel; the control ties the item to its mappings and its settings.
//
// The mouse asks the engine for a value. What the engine reports back waits as a Display until the next tick hands it
// to the item. In layout mode the control shows the controller that it is assigned to in place of a mapping.
//
// Setters are for the main thread, and can be undone; getters and geometry are for any thread but those that play.
// m_mlock comes before the engine's locks, and nothing is called under it that could take it again.
#pragma once

#include "corvina/Source/Engine/WsCorvinaEngine.h"
#include "corvina/Source/Workspace/Controls/Base/WsPAttributesModel.h"
#include "corvina/Source/Workspace/Controls/Base/WsPluginOpenGL.h"
#include "corvina/Source/Workspace/Controls/Mixer/WsPMixerModel.h"

namespace mapping {
struct Control;
}
class MappingEngine;
class WsLevelParameterMapping;
class WsPluginTheme;
class WsPMixerItem;
struct ClassInfo;

class WsPMixerPlugin : public WsPluginOpenGL, public WsColoredControl, private WsMidiActivityOutputObserver {
    Q_DECLARE_TR_FUNCTIONS(WsPMixerPlugin)
public:
    // ---- Its life and its type: WsPMixerPlugin.cpp -----------------------------------------------------------------

    // The item has no control yet. Without one, it comes from the archive.
    explicit WsPMixerPlugin(std::shared_ptr<WsPMixerItem> item = nullptr);
    ~WsPMixerPlugin() override;
    // For a control that the user places: one on a shelf has no label, and it gets the controller that its item
    // proposes.
    std::shared_ptr<WsPluginModel> pluginModelInRectSitsOnShelfShelfShelfManager(
        QRectF rect, bool sitsOnShelf, std::shared_ptr<WsShelf> shelf, WsShelfManager& shelfManager) const override;
    void initWithModelInStandardWorkspace(
        const std::shared_ptr<WsPluginModel>& model, WsStandardWorkspace& workspace) override;
    void didEnterWorkspace() override;
    void teardown() override;
    void encodeWithCoder(Coder& coder) const override;
    std::shared_ptr<Object> initWithCoder(Coder& coder) override;

    // Never null; another one after a conversion.
    std::shared_ptr<WsPMixerItem> mixerItem() const { return m_mixerItem; }
    WsPMixerModel& mixerModel() const { return static_cast<WsPMixerModel&>(*pluginModel()); }
    const ClassInfo* stripClass() const;
    QString typeName() const;
    QString themeName() const override { return m_themeName; }
    // Null and empty for a theme that is not installed.
    const WsPluginTheme* theme() const;
    QString meshPath() const;
    QVariantMap objectType() const override;
    bool sitsOnShelf() const override;
    QSizeF prototypeUnitSize() const override;
    QSizeF minSize() const override;
    WsSelectionBoxClass selectionBoxClass() const override;
    bool hasObjectColor() const;
    bool isButtonType() const;
    // A button whose controller tells when it is released.
    bool isButtonTypeSupportingMomentary() const;

    // The next tick replaces the item, and the main thread then the inspector. Ignored while a conversion is pending,
    // and for a type that the theme lacks.
    void convertPluginToType(const QString& type);
    void convertPluginToTheme(const QString& name);

    // The item may refuse it.
    void learnedController(const WsController& controller) override;

    // ---- Geometry: WsPMixerPlugin.cpp ------------------------------------------------------------------------------

    void setUnitRect(const QRectF& rect) override;
    // That of its shelf.
    float rotationAngle() const;
    bool isLabelShowing() const override;
    float labelBottomLocation() const override;
    std::optional<float> labelLocation() const override;
    std::optional<float> textUnitHeight() const override;
    void setLabelLocation(float location) override;
    void beginScaling() override;
    void resizePluginAndTextWithHeightDiff(float difference) override;
    // Hides the label when it would leave too little room for the item.
    void autohideLabel();
    // Where the item scales its mesh, the factor that fills the room above the label takes the argument's place.
    void setScalingFactor(float factor) override;
    QPointF widgetLowerRightCorner() const override;
    QPointF displayPointLocation() const override;
    QRectF viewBoundsRect() const override;
    bool isPointInEvent(const WsMouseEvent& event) const override;

    // ---- Settings of the layout: WsPMixerPluginSettings.cpp --------------------------------------------------------

    QString objectName() const { return mixerModel().objectName(); }
    void setObjectName(const QString& name);
    bool showObjectName() const { return mixerModel().showObjectName(); }
    void setShowObjectName(bool shows);
    bool showPluginName() const { return mixerModel().showPluginName(); }
    void setShowPluginName(bool shows);
    bool showParameterName() const { return mixerModel().showParameterName(); }
    void setShowParameterName(bool shows);
    bool showParameterValue() const { return mixerModel().showParameterValue(); }
    void setShowParameterValue(bool shows);
    bool showChannelStripName() const { return mixerModel().showChannelStripName(); }
    void setShowChannelStripName(bool shows);
    bool combineParameterAndValue() const { return mixerModel().combineParameterAndValue(); }
    void setCombineParameterAndValue(bool combines);
    bool showTextFrame() const { return mixerModel().showTextFrame(); }
    void setShowTextFrame(bool shows);
    bool invertDisplay() const { return mixerModel().invertDisplay(); }
    void setInvertDisplay(bool inverts);
    WsLabelAlignment textAlignment() const { return mixerModel().textAlignment(); }
    void setTextAlignment(WsLabelAlignment alignment);

    // ---- Settings of the current node: WsPMixerPluginSettings.cpp --------------------------------------------------
    //
    // The node's own label and colours show only while they are switched on. Setting a label switches it on; setting a
    // colour does not. Setting what is already stored changes nothing.

    // Null for none.
    QString customLabel() const;
    void setCustomLabel(const QString& label);
    bool useCustomLabel() const;
    void setUseCustomLabel(bool uses);
    // The node's own colour, else the one that it inherits, else the default.
    QColor objectColor() const override;
    void setObjectColor(const QColor& color) override;
    bool overrideObjectColor() const override;
    void setOverrideObjectColor(bool overrides) override;
    QColor labelColor() const;
    void setLabelColor(const QColor& color);
    bool overrideLabelColor() const;
    void setOverrideLabelColor(bool overrides);
    // The label shows the incoming controller in place of the parameter.
    bool showInputValue() const;
    void setShowInputValue(bool shows);
    // 0 as in the preferences, 1 jump, 2 pick up, 3 relative.
    int controllerBehavior() const;
    void setControllerBehavior(int behavior);
    // 0 as in the preferences, 1 keep, 2 reset to the saved value, 3 match the hardware.
    int patchChangeBehavior() const;
    void setPatchChangeBehavior(int behavior);

    // ---- Values: WsPMixerPluginValues.cpp --------------------------------------------------------------------------

    // The first of the mappings in force, which is the one that shows; null in layout mode.
    std::shared_ptr<WsParameterMapping> parameterMapping() const;
    bool isMappedToParameter() const override { return m_isMappedToParameter; }
    // Gives all its mappings the value, from 0 to 1, unless another patch has come since the control was pressed.
    void setParameterMappingValueTo(float value);
    // For a button while the mouse holds it: it goes down or comes up, with the results that its controller's has.
    void pressButton();
    void releaseButton();
    // Whether any of its mappings lasts only as long as a press.
    bool holdsMappings() const;

    // Reads the mapping's value and texts anew. Returns false when `changed` is given and is not the one that shows.
    bool parameterMapsChangedValueChanging(const std::shared_ptr<WsMapping>& changed, bool isValueChanging);
    bool parameterMapsChangedForPluginIdentity();
    // In layout mode: shows the controller, or that there is none.
    void controllerEventValueChanging(const std::optional<WsController>& controller, bool isValueChanging);
    void outputActivityControllerEvent(const WsController& controller) override;

    void calculateDynamicsWithIntervalTransformMatrixRegenerate(
        double interval, const WsMatrix& transform, bool regenerate) override;

protected:
    std::shared_ptr<WsPluginModel> newModel() const override { return make<WsPMixerModel>(); }
    std::shared_ptr<WsPluginController> newController() override;
    void initWithModel(const std::shared_ptr<WsPluginModel>& model) override;
    void loadPerformanceDataDict(WsMaskedDictionary& settings) override;
    void calculateWithIntervalTransformMatrixRegenerate(
        double interval, const WsMatrix& drawMatrix, bool regenerate) override;

    // A click with Ctrl returns the parameter to its default.
    void mouseDown(const WsMouseEvent& event) override;
    void mouseDragged(const WsMouseEvent& event) override;
    void mouseUp(const WsMouseEvent& event) override;
    void scrollWheel(const WsMouseEvent& event) override;

private:
    // What the item is to show.
    struct Display {
        std::shared_ptr<WsParameterMapping> mapping;
        std::shared_ptr<WsLevelParameterMapping> levels;  // the same, when it is one of those
        float value = 0;
        QString displayString;
        QString paramString;
        QString channelStripName;
        QString pluginName;
        unsigned numLevels = 1;
        bool fromCenter = false;
        bool isValueChanging = false;
        bool isFastUpdateType = false;
        bool resetToCenter = false;  // a pitch wheel, which springs back
    };
    // The engine is to be told that a mapping's momentary feedback has been shown.
    struct FeedbackReset {
        std::shared_ptr<WsParameterMapping> mapping;
        float delay = 0;  // in seconds
    };

    void adoptItem(const std::shared_ptr<WsPMixerItem>& item);
    void decodeOlderSettings(Coder& coder);
    void doConvertPluginToType(const QString& type);
    void recreatePluginController();
    float labelRoom() const;

    void reloadSettings();
    void layoutSettingDidChange();
    void reloadNodeSettings();
    QVariant ownSetting(const char* key) const;
    bool isSwitchedOn(const char* key) const;
    QColor colorSetting(const char* key, const QColor& fallback) const;
    void switchSetting(const char* key, bool isOn);
    void storeSetting(const char* key, const QVariant& value);
    void storeBehavior(const char* key, int behavior);

    void observeEngine();
    void handleControllerChangedNotification(const WsCorvinaEngine::ControllerChange& change);
    void handleElementChangedNotification(const WsCorvinaEngine::ParameterUpdate& update);
    void reloadMIDIController();
    void setOutputMappingMidiMessage(const WsController& controller);
    Display displayOf(const std::shared_ptr<WsParameterMapping>& mapping, bool isValueChanging) const;
    // With m_mlock.
    void noteMomentaryFeedback();
    void displayDidChange();
    void setObservesOutputActivity(bool observes);

    void handPendingDisplayTo(WsPMixerItem& item);
    void pollMappingFor(WsPMixerItem& item);
    void advanceMomentaryLight(WsPMixerItem& item, float interval);
    void resetDueFeedback(float interval);
    void setParameterToDefault();
    MappingEngine& mappingEngine() const;
    bool springsBack() const;
    bool tellsRelease() const;
    QPointF adjustedAndScaledMousePointForPoint(const QPointF& point) const;

    Guarded<std::shared_ptr<WsPMixerItem>> m_mixerItem;
    Guarded<QString> m_themeName;
    Guarded<QString> m_convertToType;
    std::atomic<bool> m_showInputValue = false;
    std::atomic<bool> m_isMappedToParameter = false;

    mutable std::mutex m_mlock;
    Display m_display;
    bool m_newValue = false;
    float m_shouldShowValue = 0;  // the highest since the last tick, which shows it even when it has gone again
    bool m_showMomentary = false;
    std::vector<FeedbackReset> m_feedbackResets;
    bool m_outputActivityObserving = false;

    // Of the calculate thread.
    float m_momentaryDisplayTime = 0;  // what is left of the momentary light
    bool m_wasInLayoutState = false;
    std::shared_ptr<WsPMixerItem> m_pressedItem;
    std::shared_ptr<const mapping::Control> m_pressedMappings;  // a press ends with those that it began with
    bool m_pressSpringsBack = false;
};
