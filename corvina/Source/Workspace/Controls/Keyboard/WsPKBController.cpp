/*
 * Edits the key range and the layer display of a keyboard control. Values are read from the plugin
 * and written back to it; this class itself stores only the size wanted during learning. Start key
 * and size limit each other, so an entered value first passes a validator, which returns the value
 * to set and may already have changed the other one in the plugin. The entry methods therefore
 * announce a reload of the values instead of a single change. A learned note takes the same path
 * as a typed start key.
 */
#include "corvina/Source/Workspace/Controls/Keyboard/WsPKBController.h"

#include <algorithm>

#include "corvina/Source/UI/Views/WsSlider.h"
#include "corvina/Source/Workspace/Controls/Inspectors/LearnRow.h"
#include "corvina/Source/Workspace/Controls/Keyboard/WsPKBBoardModel.h"
#include "corvina/Source/Workspace/Controls/Keyboard/WsPKBPlugin.h"
#include "corvina/Source/Workspace/Controls/MIDIChannel/WsPMIDIChannelModel.h"
#include "platform/midi/CEv.h"
#include "platform/model/values/NoteFormatter.h"
#include "platform/ui/Form.h"

namespace {

// With a sum of at most 127, the last key is note 126 at the highest.
constexpr int noteLimit = 127;  // of start key plus size
constexpr int fewestKeys = 13;
// This is 127 - 13 = 114, a black key, so the highest start key that validation returns is 113.
constexpr int highestStartKey = noteLimit - fewestKeys;
constexpr int mostLayerRows = 16;

constexpr auto isBlackKey = WsPKBBoardModel::isBlackKey;

void addVelocitySlider(Form& form)
{
    auto* slider = new WsSlider;
    slider->setRange(0, 127);
    slider->setDefaultValue(WsPMIDIChannelModel::defaultSensitivity);
    // The form is the context of the connection, so the captured reference is not used once the
    // form is gone. Setting an unchanged value emits no signal, which ends the round from slider
    // to form and back.
    QObject::connect(
        slider, &QSlider::valueChanged, &form, [&form](int value) { form.write("keyboardSensitivity", value); });
    form.field(WsPKBController::tr("Velocity Sensitivity:"), "keyboardSensitivity", slider,
        [slider](const QVariant& value) { slider->setValue(value.toInt()); });
}

}  // namespace

// The cast is unchecked: the controller must belong to a WsPKBPlugin.
WsPKBPlugin& WsPKBController::keyboard() const { return static_cast<WsPKBPlugin&>(*plugin()); }

int WsPKBController::startKey() const { return keyboard().startKey(); }

int WsPKBController::keyboardSize() const { return keyboard().keyboardSize(); }

int WsPKBController::validateStartKey(int key)
{
    key = std::clamp(key, 0, highestStartKey);
    // From a start key of 48, entering 49 gives 50; coming down from 60, it gives 48 in the last
    // line. There is no step up from 114, because 115 would leave 12 keys, fewer than the minimum.
    if (isBlackKey(key) && key > startKey() && key < highestStartKey)
        ++key;
    // After a step upwards, so that the last key stays a note.
    if (key + keyboardSize() > noteLimit)
        keyboard().setKeyboardSize(noteLimit - key);
    return isBlackKey(key) ? key - 1 : key;
}

int WsPKBController::validateKeyboardSize(int size)
{
    size = std::clamp(size, fewestKeys, noteLimit);
    if (size + startKey() > noteLimit) {
        // With start key 36, a size of 100 moves the start to 27, which is black, and then to 26.
        // Note 0 is white, so the step down cannot lead below it.
        keyboard().setStartKey(noteLimit - size);
        if (isBlackKey(startKey()))
            keyboard().setStartKey(startKey() - 1);
    }
    return size;
}

void WsPKBController::enterStartKey(int key)
{
    willReloadValues();
    // The validator compares with the old start key to find the direction, so it has to run before
    // the new one is set.
    keyboard().setStartKey(validateStartKey(key));
    didReloadValues();
}

void WsPKBController::enterKeyboardSize(int size)
{
    willReloadValues();
    keyboard().setKeyboardSize(validateKeyboardSize(size));
    m_wantedSize = keyboardSize();
    didReloadValues();
}

bool WsPKBController::enableLayerDisplay() const { return keyboard().enableLayerDisplay(); }

void WsPKBController::setEnableLayerDisplay(bool enable)
{
    willChange("enableLayerDisplay");
    keyboard().setEnableLayerDisplay(enable);
    didChange("enableLayerDisplay");
}

int WsPKBController::layerDisplayHeight() const { return keyboard().layerDisplayHeight(); }

void WsPKBController::setLayerDisplayHeight(int height)
{
    willChange("layerDisplayHeight");
    keyboard().setLayerDisplayHeight(height);
    didChange("layerDisplayHeight");
}

void WsPKBController::setLearnLowestKey(bool learns)
{
    m_wantedSize = keyboardSize();
    setLearnModeForLearnButton(learns, LearnButton::LowestKey);
}

void WsPKBController::notificationCallback(WsMIDIPortReference port, const CEv& event)
{
    const bool isOwnPort = port == midiPort() || midiPort() == WsMIDIPortReference::all();
    // Channel 0 of the controller accepts notes from every channel.
    const bool isOwnChannel = event.channel() == midiChannel() || midiChannel() == 0;
    if (learnLowestKey() && event.isNoteOn() && isOwnPort && isOwnChannel) {
        enterStartKey(event.data1);
        // enterStartKey() may have cut the size. With a wanted size of 61, note 96 leaves 31 keys;
        // if note 36 follows, min(61, 91) brings back all 61.
        change(&WsPKBPlugin::setKeyboardSize, std::min(m_wantedSize, noteLimit - startKey()));
    }
    WsPMIDIChannelController::notificationCallback(port, event);
}

std::function<void()> WsPKBController::undoOfLearning()
{
    // Start and size are copied when this function is made, so it has to be made before a note is
    // learned. It also holds a plain pointer to the controller and must not outlive it. The two
    // values were in force together, so they go back without the validators, and m_wantedSize
    // stays as it is.
    return [this, start = startKey(), size = keyboardSize()] {
        if (startKey() == start && keyboardSize() == size)
            return;
        willReloadValues();
        keyboard().setStartKey(start);
        keyboard().setKeyboardSize(size);
        didReloadValues();
    };
}

std::unique_ptr<QWidget> WsPKBController::newLayoutView()
{
    auto form = newAssignmentForm();
    addVelocitySlider(*form);
    form->title(tr("Keys"));
    form->number(tr("Number of Keys:"), "keyboardSize", {.minimum = fewestKeys, .maximum = noteLimit});
    form->number(tr("Lowest Key:"), "startKey",
        {.maximum = highestStartKey, .formatter = &SegmentedNoteFormatter::sharedSegmentedNoteFormatter()});
    addLearnRow(
        *form, "learnLowestKey", tr("Learn lowest key"), tr("Click, and press the lowest key of your keyboard."));
    form->title(tr("Layer Display"));
    form->checkBox(tr("Display keyboard layers"), "enableLayerDisplay");
    form->number(tr("Height:"), "layerDisplayHeight", {.minimum = 1, .maximum = mostLayerRows})
        .enabled("enableLayerDisplay");
    return form;
}
