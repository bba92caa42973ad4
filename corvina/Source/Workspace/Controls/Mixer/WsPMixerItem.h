// What a mixer control (WsPMixerPlugin) looks like and how the mouse plays it: a knob, a fader, a button, a meter, a
// pedal. The item's class is the control's type. This base keeps the value, the label and the highlight; a type
// describes itself in type(), and completes its render item in calculateItem...(). WsPMSDrawbar is a small one to
// follow.
//
//     const auto fader = WsPMixerItem::pluginWithRectInShelfStandardWorkspace<WsPMSVeskFader>(rect, shelf, stage);
//     stage.addViewItems({fader});
//
// The mouse never moves an item: it asks for a value, and the item shows what the engine reports back.
//
// Values, the mouse and ticks belong to the calculate thread. The type, the settings and the label's geometry are
// thread-safe, but not real-time safe; no lock is held while other objects are called.
#pragma once

#include <QColor>
#include <QHash>
#include <QRectF>
#include <QVariantMap>
#include <atomic>
#include <chrono>

#include "corvina/Source/Mappings/WsController.h"
#include "corvina/Source/Workspace/Controls/Themes/ThemeTarget.h"
#include "corvina/Source/Workspace/Standard/Render/Items/WsRTMixerItem.h"
#include "corvina/Source/Workspace/Standard/Render/Tree/WsRenderClass.h"
#include "corvina/Source/Workspace/Standard/Selection/WsSelectionHandle.h"
#include "platform/model/archives/ClassRegistry.h"
#include "platform/model/values/Guarded.h"

class WsGLMesh;
class WsMouseEvent;
class WsPluginController;
class WsPMixerPlugin;
class WsShelf;
class WsStandardWorkspace;
enum class WsLabelAlignment : int;

// Properties that all items of one class share.
struct WsPMixerItemType {
    QString pluginName;  // key in the theme and the palette
    QVariantMap objectType {};
    WsRenderClass typeClass {};  // the class whose render node draws it
    QSizeF unitSize {6, 6};      // size in the palette, in blocks
    QSizeF minSize {2, 2};
    QSizeF controlSize {0.02, 0.02};  // size of its mesh
    QSizeF textUnitSize {4, 5};       // default size of its label, in blocks
    bool sitsOnShelf = false;
    bool canHaveColor = true;
    bool isDisplayOnly = false;
    bool isLevelMeterType = false;
    bool takesAllFingers = false;  // see LiveClickEventHandlerProtocol
    WsSelectionBoxClass selectionBoxClass =
        sitsOnShelf ? WsSelectionBoxClass::Mixer3DShelf : WsSelectionBoxClass::Mixer2DGrid;
};

class WsPMixerItem : public Object, public ThemeTarget {
public:
    // ---- Types, and making controls of them ------------------------------------------------------------------------

    // The types that a control on the panel can be converted to, and their display names.
    static QStringList pluginTypes();
    static QStringList localizedPluginTypes() { return localized(pluginTypes()); }
    static const QHash<QString, QString>& localizedPluginNameLookup();
    static QColor defaultLabelColor();

    // Creates an item without a control, which can only return its type and create controls. Null if the class is not
    // an item class.
    static std::shared_ptr<WsPMixerItem> itemOfClass(const ClassInfo* itemClass);
    virtual const WsPMixerItemType& type() const = 0;

    // Creates a control of this item's type, with a visible label and without an assignment. Main thread only.
    std::shared_ptr<WsPMixerPlugin> pluginWithRectInShelfStandardWorkspace(
        const QRectF& rect, const std::shared_ptr<WsShelf>& shelf, WsStandardWorkspace& workspace) const;
    template <std::derived_from<WsPMixerItem> Item>
    static std::shared_ptr<WsPMixerPlugin> pluginWithRectInShelfStandardWorkspace(
        const QRectF& rect, const std::shared_ptr<WsShelf>& shelf, WsStandardWorkspace& workspace)
    {
        return Item().pluginWithRectInShelfStandardWorkspace(rect, shelf, workspace);
    }

    // Creates the parent of the render nodes of all types, which draws labels and badges.
    static std::unique_ptr<WsRenderNode> newRenderNodeInWorkspace(WsRenderHost& workspace);
    // Creates the inspector for a control of this type. Main thread only.
    virtual std::shared_ptr<WsPluginController> newController(WsPMixerPlugin& control) const;

    // ---- Life cycle ------------------------------------------------------------------------------------------------

    WsPMixerItem() = default;
    WsPMixerItem(const WsPMixerItem&) = delete;
    // Called by the control, which already has its model and its stage, and outlives the item's teardown(). Overrides
    // call the base class.
    virtual void initWithMixerPlugin(WsPMixerPlugin& control);
    WsPMixerPlugin* mixerPlugin() const { return m_mixerPlugin; }
    virtual void setDefaultsForMixerItem();
    void teardown() override;

    void encodeWithCoder(Coder& coder) const override;
    std::shared_ptr<Object> initWithCoder(Coder& coder) override;

    // ---- Value -----------------------------------------------------------------------------------------------------

    // From 0 to 1. Both functions are thread-safe, but not real-time safe.
    float value() const { return m_value; }
    QString displayString() const { return m_displayString; }
    // Clamps the value. Returns true if it has changed.
    virtual bool setValue(float value);
    // `isValueChanging` highlights the control for a while. Outside layout mode an unmapped control shows 0.
    void setStringAndValueIsValueChanging(const QString& string, float value, bool isValueChanging);
    // The texts of the mapping: parameter, plug-in and channel strip.
    void setParameterName(const QString& name);
    void setPelionPluginName(const QString& name);
    void setChannelStripName(const QString& name);

    bool isMappedToParameter() const { return m_isMappedToParameter; }
    void setIsMappedToParameter(bool isMapped);
    // True if the lights start in the middle.
    bool fromCenter() const { return m_fromCenter; }
    void setFromCenter(bool fromCenter);
    // True for a control that gets a value at every tick. It is never highlighted for that.
    void setFastUpdate(bool isFast) { m_fastUpdate = isFast; }
    // True if the control shows its maximum in layout mode while it has no controller. Any thread.
    virtual bool displayLayoutWithMaxValueByDefault() const { return !type().sitsOnShelf; }

    // For level meters.
    virtual void setNumValues(unsigned /*count*/) {}
    virtual void setValueAtIndex(float /*level*/, int /*channel*/) {}
    virtual void setPeakValueAtIndex(float /*peak*/, int /*channel*/) {}
    // For buttons. While `holds` is true, the button shows `displayValue` in place of its value.
    virtual bool isButtonType() const { return false; }
    virtual void setHoldValueDisplayValue(bool /*holds*/, float /*displayValue*/) {}

    // ---- Controllers -----------------------------------------------------------------------------------------------

    // The controller that a new control gets; whether the item accepts a learned controller; and whether a message is
    // meant for it. Thread-safe, but not real-time safe.
    virtual std::optional<WsController> defaultController() const { return {}; }
    virtual bool learnedController(const WsController& /*controller*/) { return true; }
    virtual bool isOwnEvent(const WsController& /*controller*/) { return true; }
    // Called when the control's controller has moved.
    virtual void controllerEvent(const WsController& /*controller*/) {}

    // ---- Settings --------------------------------------------------------------------------------------------------

    void setShowObjectName(bool shows) { setSetting(m_showObjectName, shows); }
    void setShowPluginName(bool shows) { setSetting(m_showPluginName, shows); }
    void setShowParameterName(bool shows) { setSetting(m_showParameterName, shows); }
    void setShowParameterValue(bool shows) { setSetting(m_showParameterValue, shows); }
    void setShowChannelStripName(bool shows) { setSetting(m_showChannelStripName, shows); }
    // Shows a single line: the name, or the value while that changes.
    void setCombineParameterAndValue(bool combines) { setSetting(m_combineParameterAndValue, combines); }
    virtual void setShowTextFrame(bool /*shows*/) {}
    bool invertDisplay() const { return m_invertDisplay; }
    void setInvertDisplay(bool inverts) { setSetting(m_invertDisplay, inverts); }
    void setTextAlignment(WsLabelAlignment alignment);
    void setObjectName(const QString& name) { setSetting(m_nameString, name); }
    // Replaces the parameter's name. nullopt and an empty label are different.
    void setCustomLabel(const std::optional<QString>& label) { setSetting(m_customLabel, label); }
    // An invalid colour stands for the default one.
    bool hasObjectColor() const { return true; }
    void setObjectColor(const QColor& color);
    void setLabelColor(const QColor& color);

    // ---- The label's geometry --------------------------------------------------------------------------------------

    virtual bool isLabelShowing() const;
    void setHeightHidesLabel(bool hides) { setSetting(m_heightHidesLabel, hides); }
    // The label's height in blocks, and in stage units. It is at least one block, and leaves at least two to the
    // control.
    virtual float textUnitHeight() const { return m_labelHeight; }
    virtual float labelLocation() const;
    void setLabelLocation(float location);
    // Also takes a label for which the control is too low, so that it has its former size when the control is enlarged.
    void restoreLabelLocation(float location);
    // For an item on a shelf: the length of the flap that carries the label, as a negative number.
    float labelBottomLocation() const;
    // Drags the label's edge: the start, and the distance in blocks since then.
    void beginScaling() { m_startLabelHeight = m_labelHeight.load(); }
    void resizePluginAndTextWithHeightDiff(float difference);
    void setTextWidthScaling(float scaling) { m_textWidthScaling = scaling; }
    // True if the item's mesh is scaled to the control's size.
    virtual bool useMixerItemScaling() const { return true; }

    // For items whose mesh reaches beyond the control's rectangle. Thread-safe, but not real-time safe.
    virtual bool isPointInEvent(const WsMouseEvent& /*event*/) const { return false; }
    virtual std::optional<QRectF> viewBoundsRect() const { return {}; }

    // ---- The mouse -------------------------------------------------------------------------------------------------

    // `point` is relative to the control, in the units of meshes.
    virtual void pressDownAtPointWithEvent(const QPointF& point, const WsMouseEvent& event);
    // Called for drags and for the wheel. Shift makes the movement finer, Shift and Ctrl finer still.
    virtual void draggedWithEvent(const WsMouseEvent& event);
    virtual void pressUpWithEvent(const WsMouseEvent& event);

    // ---- Ticks: WsPMixerItemRenderData.cpp -------------------------------------------------------------------------

    // Thread-safe, but not real-time safe.
    void setNeedsCalculate();
    void calculateWithIntervalTransformMatrixRegenerate(double interval, const WsMatrix& drawMatrix, bool regenerate);
    // State after the last tick. Read it on the calculate thread, or while that thread is paused.
    virtual WsRTMixerItem& renderItem() = 0;

    // ---- Offered: Corvina does not call these ----

    bool fastUpdate() const { return m_fastUpdate; }

protected:
    static QStringList localized(const QStringList& typeNames);
    // The current theme's mesh for a type.
    static std::shared_ptr<WsGLMesh> meshInWorkspace(const WsRenderHost& workspace, const QString& pluginName);
    static float clampedValue(float value) { return value > 0 ? std::min(value, 1.0F) : 0; }
    template <typename Field, typename Value>
    void setSetting(Field& field, const Value& value)
    {
        if (field.exchange(value) != value)
            setNeedsCalculate();
    }

    WsPMixerPlugin& control() const { return *m_mixerPlugin; }
    // setValue() without requesting a tick.
    virtual bool setInternalValue(float value);
    // The distance that an event moves the value, in mouse units. Upwards, unless a type overrides it.
    virtual float dragDistance(const WsMouseEvent& event) const;

    // Completes the render item and passes it to queueRenderItem(). Called only if something may have changed.
    virtual void calculateItemWithIntervalTransformMatrixRegenerate(
        double interval, const WsMatrix& displayMatrix, bool regenerate) = 0;
    // Places the label after the control's matrix has changed.
    virtual void resetTextMatrix(const WsMatrix& drawMatrix);
    void setLabelMatrix(const WsMatrix& matrix, const QRectF& targetRect = {-0.01, -0.0025, 0.02, 0.005});
    void queueRenderItem();
    // Sets how many of `count` lights are lit for the current value.
    void calcDisplayLights(int count);
    // The available length of a vertical or horizontal item, in mesh units.
    float lengthInMesh(bool isVertical) const;
    // From 0, at rest, to 1, while the control is played.
    float activeBrightness() const { return m_activeBrightness; }
    // Rotates a mesh that stands upright so that it lies on a shelf.
    static WsMatrix rotateMatrix();
    // The label's size relative to a label that is four blocks wide and one block high.
    WsMatrix labelScale() const;
    WsTextMixerLabel& statusTextRender() const { return *m_statusTextRender; }

private:
    using Clock = std::chrono::steady_clock;
    // In seconds: how long a changed value is highlighted, and the fade at the end of that.
    static constexpr float valueDisplayTime = 4;
    static constexpr float fadeTime = 3;

    float limitedLabelHeight(float height) const;
    void setLabelHeight(float height);
    void setMappingText(QString& text, const QString& newText, bool isShown);
    void continueWheelGesture();
    void draggedWithEventSensitivity(const WsMouseEvent& event, float sensitivity);

    void calculateGeometry(const WsMatrix& drawMatrix);
    void fillCommonFields();
    bool advanceHighlight(float interval);
    void calculateDisplayValue();

    WsPMixerPlugin* m_mixerPlugin = nullptr;
    std::shared_ptr<WsTextMixerLabel> m_statusTextRender;
    std::atomic<bool> m_needsCalculate = true;
    bool m_isTornDown = false;

    // Written by the calculate thread.
    std::atomic<float> m_value = 0;
    Guarded<QString> m_displayString;
    std::atomic<bool> m_fromCenter = false;
    QString m_paramString;
    QString m_pelionPluginName;
    QString m_channelStripString;
    bool m_isMappedToParameter = false;
    bool m_fastUpdate = false;
    WsMatrix m_displayMatrix;

    float m_dragValue = 0;
    bool m_mouseDown = false;
    struct WheelStep {
        Clock::time_point time;
        float shownValue;
    };
    std::optional<WheelStep> m_lastWheelStep;
    float m_activeBrightness = 0;
    float m_changingTimeStart = 0;  // remaining time of the highlight
    bool m_changingShowingValue = false;

    // Settings.
    Guarded<QString> m_nameString;
    Guarded<std::optional<QString>> m_customLabel;
    Guarded<QColor> m_objectColor;
    Guarded<QColor> m_labelColor;
    std::atomic<bool> m_showObjectName = false;
    std::atomic<bool> m_showPluginName = false;
    std::atomic<bool> m_showParameterName = false;
    std::atomic<bool> m_showParameterValue = false;
    std::atomic<bool> m_showChannelStripName = false;
    std::atomic<bool> m_combineParameterAndValue = false;
    std::atomic<bool> m_invertDisplay = false;
    std::atomic<bool> m_heightHidesLabel = false;
    std::atomic<float> m_labelHeight = 1;
    std::atomic<float> m_startLabelHeight = 1;
    std::atomic<float> m_textWidthScaling = 1;
    std::optional<int> m_archivedLabelHeight;  // from an older archive
};
