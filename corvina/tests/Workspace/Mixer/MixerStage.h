// A played concert with an instrument, for tests of mixer controls. The test runs the ticks, and works the mouse.
#pragma once

#include "corvina/Source/Mappings/Channel/WsBaseplateParameterMapping.h"
#include "corvina/Source/Workspace/Controls/Mixer/WsPMixerItem.h"
#include "corvina/Source/Workspace/Controls/Mixer/WsPMixerPlugin.h"
#include "corvina/Source/Workspace/Controls/Themes/WsPluginThemeEngine.h"
#include "corvina/Source/Workspace/Standard/Render/Text/WsTextMixerLabel.h"
#include "corvina/Source/Workspace/Standard/Workspace/Events/WsMouseEvent.h"
#include "corvina/tests/Workspace/ConcertWithLayout.h"
#include "platform/testing/Eventually.h"

// Sets up a concert with controls on its stage and lets a test drive them by hand. map stores a
// mapping in the current patch and brings the engine's configuration and the control up to date;
// report then gives that mapping a value, tick carries it into the render item, and drawn and
// labelOf read it there. Without a tick in between they still see the former state.
// addMixerControl and ScriptedMapping stand outside the fixture, so they also serve tests with a
// stage set up differently.
inline namespace corvina_tests {

using MixerControl = std::shared_ptr<WsPMixerPlugin>;

// The type is a key of the current theme, which supplies the class of the item; the result is not
// checked here. Without a shelf the control goes on the backing shelf.
inline MixerControl addMixerControl(
    WsStandardWorkspace& stage, const QString& type, const QRectF& rect, std::shared_ptr<WsShelf> shelf = nullptr)
{
    const auto* itemClass = stage.workspaceManager().themeEngine()->classInCurrentThemeForKey(type);
    const auto control = WsPMixerItem::itemOfClass(itemClass)->pluginWithRectInShelfStandardWorkspace(
        rect, shelf ? shelf : stage.shelfManager()->backingShelf(), stage);
    stage.addViewItems({control});
    return control;
}

// A parameter of which the test decides what it shows.
struct ScriptedMapping : WsParameterMapping {
    Kind kind() const override { return Kind::PlugInParameter; }
    int32_t midiStatus() const override { return 0; }
    QString name() const override { return "Cutoff"; }
    QString targetName() const override { return "Filter"; }
    QString channelStripName() const override { return "Lead"; }
    // Rounded to whole percent, so 0.4 reads "40 %" and the knob's label "Cutoff\n40 %".
    QString stringValue() const override { return QString::number(qRound(100 * inputFloatValue())) + " %"; }
    bool boolValue() const override { return inputFloatValue() >= 0.5F; }
    uint32_t controlFlags() const override { return flags; }
    bool needsMomentaryFeedback() const override { return isTrigger; }

    // Gives the control's mapping, of any class, a value, as the engine does when the parameter has changed.
    static void report(WsPMixerPlugin& control, float value, bool isValueChanging = true)
    {
        // The control must already have a mapping, as the pointer is used unchecked. The value
        // becomes a whole number out of 1000, such as 400 for 0.4, and has to be in the mapping
        // before the control is told of the change.
        const auto mapping = control.parameterMapping();
        WsController input(Port::all(), 0, 0, WsController::Synthesized);
        input.setMaxValue(1000);
        input.setValue(qRound(value * 1000));
        mapping->setInputController(input);
        control.parameterMapsChangedValueChanging(mapping, isValueChanging);
    }

    // Both are atomic, so a test may change them while another thread asks the mapping.
    std::atomic<uint32_t> flags = 0;
    std::atomic<bool> isTrigger = false;
};

class MixerStage : public WithTwoPorts, protected ConcertWithLayout {
protected:
    MixerStage()
    {
        // These tests read render items and not pixels, so no frames are needed.
        stage().stopDrawing();
        select(patch);
        setMode(WsWindowMode::Perform);
    }

    void setMode(WsWindowMode mode)
    {
        manager.viewState()->setWindowMode(mode);
        stage().setUpdateMatrix();
        // One tick puts the new mode and matrix into effect before the test goes on.
        stage().calculate();
    }
    MixerControl add(const QString& type, const QRectF& rect = {10, 40, 12, 34})
    {
        const auto control = addMixerControl(stage(), type, rect);
        stage().calculate();
        return control;
    }
    // Returns the node's copy. The engine, which would tell the control, does not process by itself.
    template <typename Mapping>
    std::shared_ptr<Mapping> map(const MixerControl& control, const std::shared_ptr<Mapping>& mapping)
    {
        // The order matters: the patch gets the mapping first, then the engine's configuration
        // takes it up, and only then does the control reload and tick. To change the mapping
        // later, use the returned copy and not the object passed in.
        manager.currentNode()->setMappingAtIndexForPluginIdentity(mapping, 0, control->identity());
        updateMappings();
        control->reloadAttributeDictionary();
        stage().calculate();
        tick(control);
        return std::static_pointer_cast<Mapping>(
            manager.currentNode()->mappingForPluginIdentityAtIndex(control->identity(), 0));
    }
    void updateMappings() { document.corvinaEngine()->corvinaConfiguration().update(WsCorvinaConfiguration::Ordinary); }
    std::shared_ptr<ScriptedMapping> mapToScript(const MixerControl& control)
    {
        return map(control, make<ScriptedMapping>());
    }
    std::shared_ptr<WsBaseplateParameterMapping> mapToStrip(const MixerControl& control, int parameter)
    {
        return map(control, WsBaseplateParameterMapping::mappingWithChannelParameterIndex(piano, parameter));
    }
    void assign(const MixerControl& control, const WsController& controller)
    {
        manager.hardwareSetup()->setPluginIdentityForController(control->identity(), controller);
    }

    static void report(const MixerControl& control, float value) { ScriptedMapping::report(*control, value); }
    void tick(const MixerControl& control, double interval = 0.03)
    {
        // Does nothing if the control has nothing to work out, so an extra tick does no harm.
        if (control->needsCalculate())
            control->calculateDynamicsWithIntervalTransformMatrixRegenerate(
                interval, stage().calcDisplayMatrix(), false);
    }
    void show(const MixerControl& control, float value)
    {
        report(control, value);
        tick(control);
    }
    static void send(const MixerControl& control, const WsInputEvent& input)
    {
        // The event has no position, since it goes straight to the control without a search for
        // what lies under the mouse.
        WsMouseEvent event(input, {});
        control->invokeMouseAction(event);
    }

    template <typename Item = WsRTMixerItem>
    static const Item& drawn(const MixerControl& control)
    {
        // Throws std::bad_cast if the item is of another class. Fetch it anew after a conversion,
        // which changes the item.
        return dynamic_cast<const Item&>(control->mixerItem()->renderItem());
    }
    static QString labelOf(const MixerControl& control) { return drawn(control).textLabel->displayString(); }

    // Made before the constructor's body selects the patch. The base has to be named, because add
    // in this class hides the one for channels.
    std::shared_ptr<WsAbstractChannel> piano = ConcertWithLayout::add(WsChannelType::Instrument, patch);
};

}  // namespace corvina_tests
