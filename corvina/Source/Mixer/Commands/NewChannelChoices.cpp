/*
 * Loads and saves the last choices of the sheet in the user settings, and finds a substitute where
 * the present device or layout lacks what was chosen. remembered() fills a struct from the
 * settings and remember() writes it back, partly also under older keys. The available...() methods
 * compute a usable tag or index on each call and leave the stored choice alone, so the caller must
 * use their result and not the field. A new setting needs a key here and a line in both
 * remembered() and remember().
 */
#include "corvina/Source/Mixer/Commands/NewChannelChoices.h"

#include <algorithm>

#include "corvina/Source/Mappings/WsHardwareSetup.h"
#include "corvina/Source/Mixer/Models/WsMixerModel.h"
#include "corvina/Source/Mixer/Views/WsMixerViewController.h"
#include "corvina/Source/Models/ConcertDocument.h"
#include "pelionpro/core/Engine/PnAudio.h"
#include "platform/model/application/UserSettings.h"

namespace {

constexpr const char* countKey = "WsNewChannelstripController_lastNumChannelsToAdd";
constexpr const char* selectionKey = "WsNewChannelstripController_lastSelection";
constexpr const char* audioFormatKey = "WsNewChannelstripController_lastFormatChannels";
constexpr const char* oldAudioFormatKey = "WsNewChannelstripController_lastNumChannels";
constexpr const char* extInstFormatKey = "WsNewChannelstripController_lastExtInstFormatChannels";
constexpr const char* auxFormatKey = "newChannel_lastAuxFormatChannels";
constexpr const char* audioInputKey = "WsNewChannelstripController_lastAudioInputTag";
constexpr const char* oldAudioInputKey = "WsNewChannelstripController_lastInputIndex";
constexpr const char* extInstSourceKey = "newChannel_lastExtInstSourceTag";
constexpr const char* auxSourceKey = "newChannel_lastAuxSourceTag";
constexpr const char* outputKey = "WsNewChannelstripController_lastOutputTag";
constexpr const char* oldOutputKey = "WsNewChannelstripController_lastOutputIndex";
constexpr const char* keyboardKey = "WsNewChannelstripController_lastMIDIInputIndex";
constexpr const char* extInstKeyboardKey = "newChannel_lastExtInstMIDIInputIndex";
constexpr const char* MIDIOutputPortKey = "newChannel_lastMIDIOutputPortTag";
constexpr const char* MIDIOutputChannelKey = "newChannel_lastMIDIOutputChannel";

UserSettings& settings() { return UserSettings::standard(); }

// Tells a missing setting from a stored 0, which is a valid tag.
std::optional<int> storedTag(const char* key)
{
    return settings().value(key).isValid() ? std::optional(settings().intForKey(key)) : std::nullopt;
}

// For numbers that start at 1. As 0 and negative numbers give the fallback, tags and keyboard
// indexes can't be read this way.
int storedOr(const char* key, int fallback)
{
    const int number = settings().intForKey(key);
    return number > 0 ? number : fallback;
}

// Gives 1 or 2 whatever is stored: a stored 6 becomes 2. The fallback goes through the same test.
int storedFormat(const char* key, int fallback) { return storedOr(key, fallback) == 1 ? 1 : 2; }

}  // namespace

NewChannelChoices NewChannelChoices::remembered()
{
    NewChannelChoices choices;
    choices.count = storedOr(countKey, 1);
    choices.selection = settings().intForKey(selectionKey);
    // The old key only supplies the fallback. With nothing under the new key and 2 under the old
    // one, the format is stereo; with neither, it is mono.
    choices.audioInput.numChannels = storedFormat(audioFormatKey, storedOr(oldAudioFormatKey, 1));
    // Moves the format to the new key once. After that the new key holds 1 or 2, so the first
    // condition fails. The old value has to be read above, before it is removed.
    if (settings().intForKey(audioFormatKey) == 0 && settings().intForKey(oldAudioFormatKey) != 0) {
        settings().setValue(choices.audioInput.numChannels, audioFormatKey);
        settings().remove(oldAudioFormatKey);
    }
    choices.externalInstrumentInput.numChannels = storedFormat(extInstFormatKey, 2);
    choices.auxInput.numChannels = storedFormat(auxFormatKey, 2);
    // So the audio tag is set after loading, while the next two stay empty without a stored
    // choice. inputTagOfType() relies on that difference.
    choices.audioInput.tag = storedTag(audioInputKey).value_or(settings().intForKey(oldAudioInputKey));
    choices.externalInstrumentInput.tag = storedTag(extInstSourceKey);
    choices.auxInput.tag = storedTag(auxSourceKey);
    choices.outputTag = storedTag(outputKey).value_or(settings().intForKey(oldOutputKey));
    // Read without storedOr(), which would replace the -1 for no keyboard.
    choices.keyboardIndex = settings().intForKey(keyboardKey);
    // Falls back on the index read just above, so the order of these two lines matters.
    choices.externalInstrumentKeyboardIndex = storedTag(extInstKeyboardKey).value_or(choices.keyboardIndex);
    choices.MIDIOutputPortTag = storedTag(MIDIOutputPortKey).value_or(-1);
    choices.MIDIOutputChannel = storedOr(MIDIOutputChannelKey, 1);
    return choices;
}

void NewChannelChoices::remember(int outputCount) const
{
    // Leaves the setting alone if there is no choice. Writing -1 instead would look like a choice
    // to storedTag() in the next run.
    const auto storeTag = [](const Input& input, const char* key) {
        if (input.tag)
            settings().setValue(*input.tag, key);
    };
    const auto audioRoute = WsMixerViewController::getIOIndexFromTag(inputTagOfType(WsChannelType::Audio));
    const auto outputRoute = WsMixerViewController::getIOIndexFromTag(outputTag);
    settings().setValue(count, countKey);
    settings().setValue(selection, selectionKey);
    settings().setValue(audioInput.numChannels, audioFormatKey);
    settings().setValue(externalInstrumentInput.numChannels, extInstFormatKey);
    settings().setValue(auxInput.numChannels, auxFormatKey);
    storeTag(audioInput, audioInputKey);
    settings().setValue(audioRoute.isBus ? 0 : audioRoute.index, oldAudioInputKey);
    storeTag(externalInstrumentInput, extInstSourceKey);
    storeTag(auxInput, auxSourceKey);
    settings().setValue(outputTag, outputKey);
    // With 8 outputs, bus index 2 is stored as 10, and output 2 as 2.
    settings().setValue(outputRoute.isBus ? outputRoute.index + outputCount : outputRoute.index, oldOutputKey);
    settings().setValue(keyboardIndex, keyboardKey);
    settings().setValue(externalInstrumentKeyboardIndex, extInstKeyboardKey);
    settings().setValue(MIDIOutputPortTag, MIDIOutputPortKey);
    settings().setValue(MIDIOutputChannel, MIDIOutputChannelKey);
}

int NewChannelChoices::availableInputTagOfType(WsChannelType type) const
{
    const int tag = inputTagOfType(type);
    // A bus, a negative tag and any tag of an aux are returned unchanged. So is the -1 of a type
    // without an input, which is why inputOfType() can't be null further down.
    const bool isSocket =
        type != WsChannelType::Aux && tag >= 0 && !WsMixerViewController::getIOIndexFromTag(tag).isBus;
    if (!isSocket)
        return tag;
    // Tags count in steps of the format: 8 inputs make 8 mono tags, but only the stereo tags 0 to
    // 3.
    const int count = PnAudioGetNumInputs() / std::max(inputOfType(type)->numChannels, 1);
    // With 2 inputs in stereo, count is 1 and tag 3 becomes 0. With a single input in stereo,
    // count is 0 and the result is -1, no input.
    return tag < count ? tag : std::min(count, 1) - 1;
}

int NewChannelChoices::availableOutputTag(const ConcertDocument& document) const
{
    const bool isSocket = !WsMixerViewController::getIOIndexFromTag(outputTag).isBus;
    // A negative tag is never too large and so is kept. With 2 outputs, tag 6 becomes 0.
    const bool isMissing = isSocket && outputTag >= document.mixerModel()->numOutputs();
    return isMissing ? 0 : outputTag;
}

int NewChannelChoices::availableKeyboardIndexOfType(WsChannelType type, const ConcertDocument& document) const
{
    const int index = type == WsChannelType::ExternalInstrument ? externalInstrumentKeyboardIndex : keyboardIndex;
    const auto& setup = document.hardwareSetup();
    // There are no separate keyboards to tell apart here: index 3 becomes 0, while -1 remains
    // none.
    if (!setup || setup->playsFromAllInputs())
        return std::min(index, 0);
    const auto keyboards = setup->keyboardIdentities();
    // value() gives a default Key beyond the end of the list, so a missing keyboard and an empty
    // place are treated alike. With the identities {Key(), A, B}, both index 0 and index 5 lead to
    // 1.
    if (index < 0 || keyboards.value(index) != Key())
        return index;
    const auto first = std::ranges::find_if(keyboards, [](const Key& keyboard) { return keyboard != Key(); });
    return int(first - keyboards.begin());
}

WsChannelType NewChannelChoices::channelTypeForNewChannelType(int selection)
{
    switch (selection) {
    case Instrument: return WsChannelType::Instrument;
    case ExternalInstrument: return WsChannelType::ExternalInstrument;
    case Aux: return WsChannelType::Aux;
    // An unknown number from the settings counts as Audio, just as the sheet then selects its
    // Audio button.
    default: return WsChannelType::Audio;
    }
}

NewChannelChoices::Input* NewChannelChoices::inputOfType(WsChannelType type)
{
    switch (type) {
    case WsChannelType::Audio: return &audioInput;
    case WsChannelType::ExternalInstrument: return &externalInstrumentInput;
    case WsChannelType::Aux: return &auxInput;
    default: return nullptr;
    }
}

int NewChannelChoices::inputTagOfType(WsChannelType type) const
{
    const auto* input = inputOfType(type);
    if (!input || input->tag)
        return input ? *input->tag : -1;
    const int audioTag = audioInput.tag.value_or(0);
    if (type == WsChannelType::Audio)
        return audioTag;
    // Only a bus is passed on to an aux. If the last audio channel used a device input, the aux
    // starts with -1, as an external instrument without a choice does.
    return type == WsChannelType::Aux && WsMixerViewController::getIOIndexFromTag(audioTag).isBus ? audioTag : -1;
}
