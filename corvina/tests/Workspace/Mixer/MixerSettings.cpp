// The settings of mixer controls, their undo and their archives.
#include "corvina/Source/Engine/Mapping/MappingEngine.h"
#include "corvina/Source/Engine/WsCorvinaEngine.h"
#include "corvina/Source/Foundation/WsColorSource.h"
#include "corvina/Source/Mixer/Models/ChannelParameters.h"
#include "corvina/Source/Workspace/Controls/Base/NodeColor.h"
#include "corvina/Source/Workspace/Controls/Base/WsPluginController.h"
#include "corvina/Source/Workspace/Controls/MIDIChannel/WsPActivityPlugin.h"
#include "corvina/Source/Workspace/Controls/Mixer/Items/WsPMSVeskFader.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsOpenGLStateDelegate.h"
#include "corvina/tests/Workspace/Mixer/MixerStage.h"
#include "platform/base/Log.h"

namespace {

// Changes the settings of one knob and checks what is drawn, what undo and redo bring back, and
// what an archive keeps. Most changes go through act, which makes a step of its own for them and
// returns the name of the latest one. A tick then carries the state to the render item, from which
// drawn and labelOf read. goTo switches the patch, and readControl builds a control from archive
// keys that a test writes by hand.
class MixerSettings : public MixerStage {
protected:
    void goTo(const std::shared_ptr<WsAbstractNode>& node)
    {
        // The ticks are included, so drawn and labelOf can be read straight after a change of
        // patch.
        select(node);
        stage().calculate();
        stage().calculate();
    }
    // Returns the name of the step.
    QString act(const std::function<void()>& action)
    {
        // Closes whatever an earlier call outside act has left open, so that it does not join this
        // step. An action that changes nothing leaves the name of the step before, and tests rely
        // on this to show that no step was added.
        endAction();
        action();
        endAction();
        return undo.undoActionName();
    }
    // Reads a control that was written with just these keys, beside those of every model.
    MixerControl readControl(const std::function<void(Coder&)>& ofModel, const std::function<void(Coder&)>& ofControl)
    {
        // Writer and reader in one: what is encoded lands in values and is decoded from there. A
        // key that no one wrote is reported as absent and decodes to an invalid QVariant, as with
        // an archive from before the key existed.
        struct Fields : Coder {
            bool containsValueForKey(const QString& key) override { return values.contains(key); }
            QVariant decodeObjectForKey(const QString& key) override { return values.value(key); }
            QVariant decodePlainForKey(const QString& key) override { return values.value(key); }
            void encodeObjectForKey(const QVariant& value, const QString& key) override { values[key] = value; }
            void encodePlainForKey(const QVariant& value, const QString& key) override { values[key] = value; }
            CoderDelegate* delegate() const override { return stage; }
            QVariantMap values;
            CoderDelegate* stage = nullptr;
        } modelFields, controlFields;
        WsOpenGLStateDelegate delegate(manager);
        delegate.setStandardWorkspace(&stage());
        delegate.setShelfManager(stage().shelfManager().get());
        // Both coders need the delegate before anything is decoded, as their pointer starts out
        // null.
        modelFields.stage = controlFields.stage = &delegate;

        WsPluginModel place;
        place.initWithRectInShelf({10, 10, 12, 34}, stage().shelfManager()->backingShelf());
        // The usual keys go in first, so a key that ofModel writes again replaces the usual value.
        place.encodeWithCoder(modelFields);
        ofModel(modelFields);
        const auto model = construct<WsPMixerModel>();
        model->initWithCoder(modelFields);
        // The control is read after its model, which it can get only through the delegate. The
        // delegate is given a plain pointer; the local variable keeps the model alive meanwhile.
        delegate.setPluginModel(model.get());
        ofControl(controlFields);
        // Null if the control could not be read, and the cast passes that on to the test.
        return std::static_pointer_cast<WsPMixerPlugin>(construct<WsPMixerPlugin>()->initWithCoder(controlFields));
    }

    // Placed on the stage before each test begins. It has to stay declared ahead of model, which
    // is initialised from it.
    MixerControl knob = add("Round Knob");
    WsPMixerModel& model = knob->mixerModel();
};

// Colour and label belong to the patch, so two patches are compared on the same knob, and an undo
// is called from the patch in which the change was not made.
TEST_F(MixerSettings, eachPatchBringsItsOwnColourAndLabel)
{
    const auto other = addPatch("Other");
    mapToScript(knob);
    int announcements = 0;
    const auto observation = NotificationCenter::defaultCenter().addObserver(
        WsPMixerModel::linkPropertyUpdatedNotification, &model, [&] { ++announcements; });
    const auto usual = glColor::from(WsColorSource::objectColorFrom());

    EXPECT_EQ(act([&] { knob->setObjectColor(Qt::red); }), "Set Object Color");
    tick(knob);
    EXPECT_EQ(drawn(knob).objectColor, usual) << "it is not switched on yet";
    EXPECT_EQ(act([&] { knob->setOverrideObjectColor(true); }), "Enable Custom Color");
    EXPECT_EQ(act([&] { knob->setCustomLabel("Tone"); }), "Set Label");
    EXPECT_EQ(act([&] { knob->setObjectColor(Qt::red); }), "Set Label") << "no change";
    // One each for the colour, the switch and the label. Setting red a second time announces
    // nothing.
    EXPECT_EQ(announcements, 3);

    goTo(other);
    // Mappings are kept per patch too, so the knob needs another one here before it has a
    // parameter to name.
    mapToScript(knob);
    EXPECT_EQ(drawn(knob).objectColor, usual);
    EXPECT_EQ(labelOf(knob), "Cutoff\n0 %");
    goTo(patch);
    EXPECT_EQ(drawn(knob).objectColor, glColor::from(Qt::red));
    EXPECT_EQ(labelOf(knob), "Tone\n0 %");

    act([&] { knob->setUseCustomLabel(false); });
    act([&] { knob->setCustomLabel("Brightness"); });
    goTo(other);
    // Takes back only "Brightness", and returns to the patch where it was set. The label was
    // switched off in a step of its own before that, so it is "Tone" again but stays off.
    undo.undo();
    EXPECT_EQ(manager.currentNode(), patch);
    EXPECT_EQ(knob->customLabel(), "Tone");
    EXPECT_FALSE(knob->useCustomLabel());
    undo.redo();
    tick(knob);
    // Setting a custom label also switches it on, so the redo shows it although the step before
    // had switched it off.
    EXPECT_EQ(labelOf(knob), "Brightness\n0 %");
}

TEST_F(MixerSettings, undoLeavesNoColourInAPatchThatHadNone)
{
    const auto lamp = addControl<WsPActivityPlugin>({30, 40, 8, 8});
    lamp->reloadAttributeDictionary();
    act([&] { knob->setObjectColor(Qt::red); });
    act([&] { knob->setLabelColor(Qt::green); });
    act([&] { lamp->setObjectColor(Qt::blue); });
    for (int i = 0; i < 3; ++i)
        undo.undo();
    // Looks into the patch's own dictionary: a default colour written there by undo might look
    // right on the stage, but the patch would no longer be without one.
    EXPECT_FALSE(nodeColor::storedColor(knob->performanceDict()).isValid());
    EXPECT_FALSE(nodeColor::storedColor(knob->performanceDict(), nodeColor::labelKey).isValid());
    EXPECT_FALSE(nodeColor::storedColor(lamp->performanceDict()).isValid());
    for (int i = 0; i < 3; ++i)
        undo.redo();
    EXPECT_EQ(knob->objectColor(), QColor(Qt::red));
    EXPECT_EQ(knob->labelColor(), QColor(Qt::green));
    EXPECT_EQ(lamp->objectColor(), QColor(Qt::blue));
}

TEST_F(MixerSettings, aNewColourReachesTheDisplayOfItsController)
{
    mapToScript(knob);
    const auto engine = document.corvinaEngine();
    // Asks again until the engine's table has the control and the condition holds. A control that
    // is not in the table yet counts as not holding.
    const auto waitForTable = [&](auto holds) {
        return eventually([&] {
            const auto control = engine->mappingEngine().controlOnScreen(knob->identity());
            return control && holds(*control);
        });
    };
    const auto setup = manager.hardwareSetup();
    setup->setPluginIdentityForOutputController(knob->identity(), WsController(upper, 1, 7));
    setup->setGlobalSettingKeyWithValueAndIdentity(WsHardwareSetup::outputEnabledSetting, true, knob->identity());
    engine->beginProcessing();
    // The table must have the controller before the colour changes. The wait below then shows that
    // a change reaches a table already in use.
    ASSERT_TRUE(waitForTable([](const auto& control) { return control.outputController.has_value(); }));
    knob->setObjectColor(Qt::red);
    knob->setOverrideObjectColor(true);
    EXPECT_TRUE(waitForTable([](const auto& control) { return control.color == QColor(Qt::red); }));
}

TEST_F(MixerSettings, theLabelCanShowTheInputInPlaceOfTheParameter)
{
    // The label has to show this 99 as it is, not as a percentage.
    const WsController input(upper, 1, 7, WsController::Absolute, 99);
    // mapToScript returns the patch's copy of the mapping, so the controller is set on the one the
    // knob uses.
    mapToScript(knob)->setInputController(input);
    knob->setShowInputValue(true);
    tick(knob);
    EXPECT_EQ(labelOf(knob), input.controllerName() + "\n99");
}

TEST_F(MixerSettings, layoutSettingsAreUndoneAndStored)
{
    EXPECT_EQ(act([&] { knob->setObjectName("K1"); }), "Set Hardware Label");
    undo.undo();
    EXPECT_EQ(knob->objectName(), "");
    act([&] { knob->setObjectName("K2"); });
    EXPECT_EQ(act([&] { knob->setShowObjectName(true); }), "Show Hardware Label");
    EXPECT_EQ(act([&] { knob->setTextAlignment(WsLabelAlignment::Right); }), "Right Align Text");
    EXPECT_EQ(act([&] { knob->setInvertDisplay(true); }), "Invert Display");
    // Takes back the inversion alone, which is why the archive must hold false for it and still
    // hold the settings made before.
    undo.undo();
    // The location counts 16 to a unit of text height: 7 * 16 = 112 is read back as 7.
    knob->setLabelLocation(7 * 16);

    // Loading makes new controls, so the one that was read can be found only by its identity; knob
    // still points to the old one.
    const auto identity = knob->identity();
    ASSERT_TRUE(manager.loadData(manager.saveData()));
    const auto read = std::dynamic_pointer_cast<WsPMixerPlugin>(stage().pluginForIdentity(identity));
    ASSERT_TRUE(read && read != knob);
    EXPECT_EQ(read->typeName(), "Round Knob");
    EXPECT_EQ(read->themeName(), "Default");
    EXPECT_EQ(read->objectType()[WsPluginObjectMixerLabelNameKey], "K2");
    EXPECT_TRUE(read->showObjectName());
    EXPECT_FALSE(read->invertDisplay());
    EXPECT_EQ(read->textAlignment(), WsLabelAlignment::Right);
    EXPECT_EQ(read->textUnitHeight(), 7);
}

TEST_F(MixerSettings, olderAndDamagedArchivesAreRead)
{
    const auto fader = [](Coder& coder) { coder.encodeObjectForKey("WsPMSVeskFader", "pluginStripClass"); };
    // Only the older whole-number key is there: 48 / 16 gives 3 units. Everything else must fall
    // back to its default.
    const auto bare = readControl([](Coder& coder) { coder.encodeIntForKey(48, "labelLocation"); }, fader);
    EXPECT_EQ(bare->textUnitHeight(), 3);
    EXPECT_EQ(bare->textAlignment(), WsLabelAlignment::Center);
    EXPECT_FALSE(bare->showParameterName() || bare->showTextFrame());

    // A location that is not a number must end as a height of 1. The name and its switch stand
    // among the control's keys here, not the model's, and that one switch turns on the text frame
    // as well.
    const auto oldest = readControl([](Coder& coder) { coder.encodeFloatForKey(NAN, "labelLocationFloat"); },
        [&](Coder& coder) {
            fader(coder);
            coder.encodeBoolForKey(true, "showObjectName");
            coder.encodeObjectForKey("F1", "objectName");
            // A knob's item in the archive of a fader: the class name has to win.
            coder.encodeObjectForKey(variantOf(knob->mixerItem()), "mixerItem");
        });
    EXPECT_TRUE(oldest->showObjectName() && oldest->showTextFrame());
    EXPECT_EQ(oldest->objectName(), "F1");
    EXPECT_EQ(oldest->textUnitHeight(), 1);
    EXPECT_EQ(oldest->typeName(), "Vertical Fader") << "not the item of another control";

    LogCapture log;
    // The class named here is no mixer item, so nothing may be returned, and the log must say
    // something.
    EXPECT_FALSE(
        readControl([](Coder&) {}, [](Coder& coder) { coder.encodeObjectForKey("WsPatch", "pluginStripClass"); }));
    EXPECT_NE(log.take(), "");
}

TEST_F(MixerSettings, aConversionKeepsValueAndLabelAndCanBeUndone)
{
    mapToScript(knob);
    knob->setCustomLabel("Tone");
    show(knob, 0.4F);
    // Fetched before the conversion, to see afterwards that it no longer holds the plug-in.
    const auto inspector = knob->controller();
    knob->convertPluginToType("No Such Type");
    EXPECT_EQ(act([&] { knob->convertPluginToType("Vertical Fader"); }), "Screen Object Type Change");
    tick(knob);
    EXPECT_EQ(knob->typeName(), "Vertical Fader");
    // No value has been reported since the conversion, so lit lights show that 0.4 was carried
    // over.
    EXPECT_GT(drawn<WsRTFader>(knob).litLights.size(), 0);
    EXPECT_EQ(labelOf(knob), "Tone\n40 %");
    // Work queued for the main thread runs only when the test calls for it, so it comes before the
    // look at the inspectors.
    mainThread.run();
    EXPECT_EQ(inspector->plugin(), nullptr);
    EXPECT_EQ(knob->controller()->plugin(), knob.get());

    undo.undo();
    tick(knob);
    EXPECT_EQ(knob->typeName(), "Round Knob");

    // No tick comes between these conversions, nor between the undos below, so each must start
    // from the type set last and not from the one drawn last.
    for (const auto* type : {"Vertical Fader", "Button", "Organ Drawbar"})
        act([&] { knob->convertPluginToType(type); });
    tick(knob);
    EXPECT_EQ(knob->typeName(), "Organ Drawbar");
    for (int steps = 0; steps < 3; ++steps)
        undo.undo();
    tick(knob);
    EXPECT_EQ(knob->typeName(), "Round Knob") << "all of them came between two ticks";
    // Two of the three steps are repeated, which ends at the second type, the button.
    undo.redo();
    undo.redo();
    tick(knob);
    EXPECT_EQ(knob->typeName(), "Button");
}

TEST_F(MixerSettings, theLabelIsAsLargeAsBeforeWhenAParameterTextIsAKnobAgain)
{
    const auto convert = [&](const MixerControl& control, const char* type) {
        control->convertPluginToType(type);
        tick(control);
    };
    const auto label = knob->textUnitHeight();
    convert(knob, "Parameter Text");
    // Moving the control while it is a text must not lose the label height kept from the knob.
    knob->setRenderLocation(knob->renderLocation() + QPointF(0, 1));
    convert(knob, "Round Knob");
    EXPECT_EQ(knob->textUnitHeight(), label);

    // This one was never a knob and has no height to return to, so it gets that of a new knob.
    const auto text = add("Parameter Text", {30, 40, 12, 17});
    convert(text, "Round Knob");
    EXPECT_EQ(text->textUnitHeight(), label) << "the usual one";
}

TEST_F(MixerSettings, theLabelComesBackAsLargeAsBeforeWhenALowControlIsEnlarged)
{
    const auto size = knob->unitSize();
    const auto label = knob->textUnitHeight();
    // Too low for a label, so the label is hidden, but its height has to be remembered, even
    // across the reload below.
    knob->setUnitSize({size.width(), 5});
    EXPECT_FALSE(knob->isLabelShowing());
    knob->reloadAttributeDictionary();  // as for another patch
    knob->setUnitSize(size);
    EXPECT_TRUE(knob->isLabelShowing());
    EXPECT_EQ(knob->textUnitHeight(), label);
}

TEST_F(MixerSettings, rangesOfSeveralMappingsAreUndoneWhole)
{
    const auto pan = mapToStrip(knob, BaseplateParameter::Pan);
    patch->insertParameterMappingAtVirtualIndexForPluginIdentity(
        WsBaseplateParameterMapping::mappingWithChannelParameterIndex(piano, BaseplateParameter::Expression), 1,
        knob->identity());
    // Fetched from the patch after the insertion, as the patch keeps a copy of what it is given.
    const auto expression = patch->mappingForPluginIdentityAtIndex(knob->identity(), 1)->parameterMapping();
    QList<int> selected;
    const auto observation =
        NotificationCenter::defaultCenter().addObserver(WsPMixerModel::selectMappingIndexForUndoNotification, patch,
            [&](const auto& selection) { selected.append(selection.mappingIndex); });

    EXPECT_EQ(act([&] { model.setRangeHighForMappingIndex(50, 0); }), "Set Range Maximum");
    EXPECT_EQ(act([&] { model.setRangeIsFlippedForMappingIndex(true, 1); }), "Invert Range");
    // Only the indexes 0 and 1 have mappings, so 2 is ignored and adds no step.
    EXPECT_EQ(act([&] { model.setRangeLowForMappingIndex(1, 2); }), "Invert Range") << "no such mapping";
    const auto both = [&] {
        // The low of 80 lies above the high of 50 and takes it along to 80. Undo therefore has to
        // restore both ends of this range.
        model.setRangeLowForMappingIndex(80, 0);
        model.setRangeLowForMappingIndex(30, 1);
    };
    EXPECT_EQ(act(both), "Set Range Maximum");
    EXPECT_EQ(pan->rangeHigh(), 80);
    undo.undo();
    // The changes are taken back in reverse, so mapping 1 is announced before mapping 0.
    EXPECT_EQ(selected, QList({1, 0}));
    EXPECT_EQ(pan->rangeHigh(), 50);
    // The lows were not set before, and have to be unset again rather than hold a default.
    EXPECT_FALSE(pan->isRangeLowSet() || expression->isRangeLowSet());
    undo.redo();
    EXPECT_EQ(pan->rangeLow(), 80);
    EXPECT_EQ(expression->rangeLow(), 30);
}

TEST_F(MixerSettings, aRangeBeyondItsTargetOutlivesUndo)
{
    const auto mapping = mapToScript(knob);
    ASSERT_EQ(mapping->maxLongValue(), 0) << "as of a plug-in that is not loaded";
    act([&] { model.setRangeHighForMappingIndex(100, 0); });
    act([&] { model.setRangeLowForMappingIndex(20, 0); });
    undo.undo();
    undo.undo();
    EXPECT_FALSE(mapping->isRangeLowSet() || mapping->isRangeHighSet());
    undo.redo();
    undo.redo();
    // The stored values are compared, since 20 and 100 lie beyond the target's maximum of 0.
    // Cutting them to fit on redo would lose them.
    EXPECT_EQ(std::pair(mapping->storedRangeLow(), mapping->storedRangeHigh()), std::pair(20, 100));
}

TEST_F(MixerSettings, aVelocityOffsetIsStoredAsARange)
{
    EXPECT_EQ(model.velocityOffsetForMappingIndex(0), 0);
    const auto mapping = mapToStrip(knob, BaseplateParameter::Expression);
    // A positive offset raises the low end and a negative one lowers the high end: -20 gives 127 -
    // 20 = 107. Beyond 127 either way the range shrinks to a single value, so 200 is read back as
    // 127 and -200 as -127.
    for (const auto [offset, low, high, read] :
        {std::array {20, 20, 127, 20}, {-20, 0, 107, -20}, {0, 0, 127, 0}, {200, 127, 127, 127}, {-200, 0, 0, -127}}) {
        model.setVelocityOffsetForMappingIndex(offset, 0);
        EXPECT_EQ(mapping->rangeLow(), low);
        EXPECT_EQ(mapping->rangeHigh(), high);
        EXPECT_EQ(model.velocityOffsetForMappingIndex(0), read);
    }
}

TEST_F(MixerSettings, aDraggedGraphIsOneStepAlsoWhileTheRangeIsInverted)
{
    const auto mapping = mapToStrip(knob, BaseplateParameter::Pan);
    const auto own = yInvert(defaultTransformGraph());
    act([&] { model.setGraphWithPresetIsRelativeGraphForMappingIndex(own, "Mine", false, 0); });
    act([&] { model.setRangeIsFlippedForMappingIndex(true, 0); });
    // The graph is the one already set, and the inversion in between must not make it look like a
    // new one. The name therefore stays that of the inversion.
    EXPECT_EQ(
        act([&] { model.setGraphWithPresetIsRelativeGraphForMappingIndex(own, "Mine", false, 0); }), "Invert Range");
    // Two changes as from a drag, each in an act of its own, yet together they may add only one
    // step. The first undo takes them back, the second the inversion.
    for (const auto& graph : {defaultTransformGraph(), own.first(1)})
        act([&] { model.setGraphWithPresetIsRelativeGraphForMappingIndex(graph, {}, true, 0); });
    undo.undo();
    undo.undo();
    EXPECT_FALSE(mapping->rangeIsFlipped());
    EXPECT_EQ(mapping->scalingGraph(), own);
    EXPECT_EQ(mapping->graphPresetPath(), "Mine");
}

}  // namespace
