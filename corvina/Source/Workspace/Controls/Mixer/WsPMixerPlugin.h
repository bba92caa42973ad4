// The screen control behind every knob, fader, button, meter, pedal and pad. Its item (WsPMixerItem, which also creates
// these controls) defines how it looks and reacts to the mouse; the control connects the item to its mappings and
// settings.
//
// The mouse asks the engine for a value. What the engine reports back waits as a Display until the next tick hands it
// to the item. In layout mode the control shows the controller that it is assigned to in place of a mapping.
//
// Setters are for the main thread, and can be undone; getters and geometry are thread-safe, but not real-time safe.
// Lock order: m_mlock before the engine's locks. m_mlock is not recursive, so nothing is called under it that could
// lock it again.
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
    // ---- Life cycle and type: WsPMixerPlugin.cpp -------------------------------------------------------------------

    // `item` has no control yet. Without an item, it is read from the archive.
    explicit WsPMixerPlugin(std::shared_ptr<WsPMixerItem> item = nullptr);
    ~WsPMixerPlugin() override;
    // For a control that the user places. On a shelf it has no label. It gets the controller that its item proposes.
    std::shared_ptr<WsPluginModel> pluginModelInRectSitsOnShelfShelfShelfManager(
        QRectF rect, bool sitsOnShelf, std::shared_ptr<WsShelf> shelf, WsShelfManager& shelfManager) const override;
    void initWithModelInStandardWorkspace(
        const std::shared_ptr<WsPluginModel>& model, WsStandardWorkspace& workspace) override;
    void didEnterWorkspace() override;
    void teardown() override;
    void encodeWithCoder(Coder& coder) const override;
    std::shared_ptr<Object> initWithCoder(Coder& coder) override;

    // Never null. A conversion replaces the item.
    std::shared_ptr<WsPMixerItem> mixerItem() const { return m_mixerItem; }
    WsPMixerModel& mixerModel() const { return static_cast<WsPMixerModel&>(*pluginModel()); }
    QString typeName() const;
    QString themeName() const override { return m_themeName; }
    // Null or empty if the theme is not installed.
    const WsPluginTheme* theme() const;
    QString meshPath() const;
    QVariantMap objectType() const override;
    bool sitsOnShelf() const override;
    bool takesAllFingers() const override;
    QSizeF prototypeUnitSize() const override;
    QSizeF minSize() const override;
    WsSelectionBoxClass selectionBoxClass() const override;
    bool hasObjectColor() const;
    bool isButtonType() const;
    // True for a button whose controller also reports the release.
    bool isButtonTypeSupportingMomentary() const;

    // The item is replaced in the next tick, then the inspector on the main thread. Ignored for a type that the theme
    // lacks.
    void convertPluginToType(const QString& type);
    // The type after the pending conversion; the current type if none is pending.
    QString wantedTypeName() const;
    void convertPluginToTheme(const QString& name);

    // The item may reject the controller.
    void learnedController(const WsController& controller) override;

    // ---- Geometry: WsPMixerPlugin.cpp ------------------------------------------------------------------------------

    void setUnitRect(const QRectF& rect) override;
    // The rotation angle of its shelf.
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
    // If the item scales its mesh, the argument is replaced by the factor that fills the space above the label.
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

    // Null if there is none.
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
    // True if the label shows the incoming controller in place of the parameter.
    bool showInputValue() const;
    void setShowInputValue(bool shows);
    // 0 as in the preferences, 1 jump, 2 pick up, 3 relative.
    int controllerBehavior() const;
    void setControllerBehavior(int behavior);
    // 0 as in the preferences, 1 keep, 2 reset to the saved value, 3 match the hardware.
    int patchChangeBehavior() const;
    void setPatchChangeBehavior(int behavior);

    // ---- Values: WsPMixerPluginValues.cpp --------------------------------------------------------------------------

    // The first effective mapping, which is the one that is shown; null in layout mode.
    std::shared_ptr<WsParameterMapping> parameterMapping() const;
    bool isMappedToParameter() const override { return m_isMappedToParameter; }
    // Sets the value, from 0 to 1, on all its mappings, unless the patch has changed since the control was pressed.
    void setParameterMappingValueTo(float value);
    // Press and release of a button with the mouse. The effect is the same as with its hardware button.
    void pressButton();
    void releaseButton();
    // True if any of its mappings is active only while the control is pressed.
    bool holdsMappings() const;

    // Reads the mapping's value and texts again. Returns false if `changed` is given and is not the mapping that is
    // shown.
    bool parameterMapsChangedValueChanging(const std::shared_ptr<WsMapping>& changed, bool isValueChanging);
    bool parameterMapsChangedForPluginIdentity();
    // In layout mode: shows the assigned controller, or that there is none.
    void controllerEventValueChanging(const std::optional<WsController>& controller, bool isValueChanging);
    void outputActivityControllerEvent(const WsController& controller) override;

    void calculateDynamicsWithIntervalTransformMatrixRegenerate(
        double interval, const WsMatrix& transform, bool regenerate) override;

    // ---- Offered: Corvina does not call these ----

    const ClassInfo* stripClass() const;

protected:
    std::shared_ptr<WsPluginModel> newModel() const override { return make<WsPMixerModel>(); }
    std::shared_ptr<WsPluginController> newController() override;
    void initWithModel(const std::shared_ptr<WsPluginModel>& model) override;
    void loadPerformanceDataDict(WsMaskedDictionary& settings) override;
    void calculateWithIntervalTransformMatrixRegenerate(
        double interval, const WsMatrix& drawMatrix, bool regenerate) override;

    // Ctrl-click resets the parameter to its default.
    void mouseDown(const WsMouseEvent& event) override;
    void mouseDragged(const WsMouseEvent& event) override;
    void mouseUp(const WsMouseEvent& event) override;
    void scrollWheel(const WsMouseEvent& event) override;

private:
    // What the item is to show.
    struct Display {
        std::shared_ptr<WsParameterMapping> mapping;
        std::shared_ptr<WsLevelParameterMapping> levels;  // the same mapping, if it is a level mapping
        float value = 0;
        QString displayString;
        QString paramString;
        QString channelStripName;
        QString pluginName;
        bool fromCenter = false;
        bool isValueChanging = false;
        bool isFastUpdateType = false;
        bool resetToCenter = false;  // a pitch wheel, which springs back
    };
    // Tells the engine that the momentary feedback of a mapping has been shown.
    struct FeedbackReset {
        std::shared_ptr<WsParameterMapping> mapping;
        float delay = 0;  // in seconds
    };

    void adoptItem(const std::shared_ptr<WsPMixerItem>& item);
    void decodeOlderSettings(Coder& coder);
    void doConvertPluginToType(const QString& type);
    void recreatePluginController();
    float labelRoom() const;
    void storeLabelLocation();

    void reloadSettings();
    void layoutSettingDidChange();
    void reloadNodeSettings();
    QVariant ownSetting(const char* key) const;
    bool isSwitchedOn(const char* key) const;
    void switchSetting(const char* key, bool isOn);
    void storeSetting(const char* key, const QVariant& value);
    void storeBehavior(const char* key, int behavior);
    void objectColorDidChange();

    void observeEngine();
    void handleControllerChangedNotification(const WsCorvinaEngine::ControllerChange& change);
    void handleElementChangedNotification(const WsCorvinaEngine::ParameterUpdate& update);
    void reloadMIDIController();
    void setOutputMappingMidiMessage(const WsController& controller);
    Display displayOf(const std::shared_ptr<WsParameterMapping>& mapping, bool isValueChanging) const;
    // Call with m_mlock held.
    void rememberMomentaryFeedback();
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
    float m_shouldShowValue = 0;  // peak since the last tick, so that a short peak is still shown
    bool m_showMomentary = false;
    std::vector<FeedbackReset> m_feedbackResets;
    bool m_outputActivityObserving = false;

    // Used only by the calculate thread.
    float m_momentaryDisplayTime = 0;  // remaining time of the momentary light
    bool m_wasInLayoutState = false;
    std::shared_ptr<WsPMixerItem> m_pressedItem;
    std::shared_ptr<const mapping::Control> m_pressedMappings;  // the mappings at the press, for the release
    bool m_pressSpringsBack = false;
};
