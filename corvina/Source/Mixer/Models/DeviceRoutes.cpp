/*
 * Compares the routing stored in a channel with the audio device in use, and keeps a second
 * preference for outputs that a smaller device lacks. An input or output index is checked against
 * the device only if it is no bus and an interface is there; otherwise the route counts as
 * present. chooseOutput() and chosenOutput() share two keys per preference, and the one for the
 * larger device wins as soon as its pair exists.
 */
#include "corvina/Source/Mixer/Models/DeviceRoutes.h"

#include "corvina/Source/Mixer/Models/ChannelParameters.h"
#include "corvina/Source/Mixer/Models/DfPlugIn.h"
#include "corvina/Source/Mixer/Models/WsAbstractChannel.h"
#include "corvina/Source/Mixer/Models/WsMixerModel.h"
#include "corvina/Source/Models/ConcertDocument.h"
#include "pelionpro/core/Engine/PnAudio.h"
#include "pelionpro/core/Strips/PnStrip.h"
#include "platform/audio/AudioDevices.h"
#include "platform/audio/NullDevice.h"
#include "platform/model/application/UserSettings.h"

namespace {

// The choice for a larger device. 0 if there is none: each device has the first pair.
QString keyForLargerDevice(const QString& preference) { return preference + "OnLargerDevice"; }

}  // namespace

bool deviceRoutes::isInterfaceThere()
{
    const auto* devices = AudioDevices::current();
    return devices && devices->defaultDevice(AudioSide::Output).get() != &devices->nullDevice();
}

bool deviceRoutes::hasInput(const WsAbstractChannel& channel)
{
    // A source with a name is judged by the channel itself, so the index does not matter then.
    if (!channel.sourceName().isEmpty())
        return channel.isSourceValid();
    const auto input = channel.getInputIndex();
    // The index counts in steps of the channel's width. With 8 inputs, stereo index 3 starts at
    // input 6, counted from 0, and exists; index 4 would start at 8 and does not.
    return !input || input->isBus || !isInterfaceThere()
        || input->index * channel.numChannels() < PnAudioGetNumInputs();
}

bool deviceRoutes::hasOutput(const WsAbstractChannel& channel)
{
    const auto output = channel.getOutputIndex();
    return !output || output->isBus || !isInterfaceThere() || output->index < PnAudioGetNumOutputPairs();
}

bool deviceRoutes::haveSameSource(const WsAbstractChannel& one, const WsAbstractChannel& other)
{
    // Both strips are looked up in the document of the first, so they must belong to the same one.
    PNDOCUMENT project = one.document()->pelionDocument();
    const auto source = PnStripGetInput(project, one.instID());
    // Input i of the device is a different one for mono and for stereo.
    return source == PnStripGetInput(project, other.instID())
        && (source.kind != PnStripInput::DeviceInputs || one.numChannels() == other.numChannels());
}

QString deviceRoutes::inputName(const WsAbstractChannel& channel)
{
    const auto input = channel.getInputIndex();
    const auto& mixer = *channel.document()->mixerModel();
    if (!channel.sourceName().isEmpty() || !input)
        return channel.sourceName();
    return input->isBus
        ? mixer.nameForBusWithIndex(input->index)
        : mixer.nameForAudioInputWithIndexNumChannelsAbbreviate(input->index, channel.numChannels(), false);
}

QString deviceRoutes::outputName(const WsAbstractChannel& channel)
{
    const auto output = channel.getOutputIndex();
    const auto& mixer = *channel.document()->mixerModel();
    if (!output)
        return {};
    return output->isBus ? mixer.nameForBusWithIndex(output->index)
                         : mixer.nameForOutputWithIndexAbbreviate(output->index, false);
}

QStringList deviceRoutes::missingOutsideEffects(const WsAbstractChannel& channel)
{
    QStringList result;
    for (int slot = 0; slot < plugInSlotCount && isInterfaceThere(); ++slot) {
        const auto plugIn = channel.currentPlugInForSlot(slot);
        const bool isUsed = plugIn && plugIn->isOutsideEffect() && !plugIn->isBypass();
        for (int i = 0; isUsed && i < plugIn->numberOfParams(); ++i) {
            // A stored value above the limit stands for a connection that this device lacks: with
            // limit 4, a value of 6 is listed and 4 is not.
            if (const auto value = plugIn->longValueOfParam(i); value > plugIn->valueLimitOfParam(i))
                result << plugIn->paramName(i) + ' ' + plugIn->stringValueOfParamWithValue(i, value);
        }
    }
    return result;
}

int deviceRoutes::chosenOutput(const QString& preference)
{
    const auto& settings = UserSettings::standard();
    const int onLarger = settings.intForKey(keyForLargerDevice(preference));
    // A larger choice of 5 counts with 8 pairs, but with 1 pair the plain preference is used.
    return onLarger > 0 && onLarger < PnAudioGetNumOutputPairs() ? onLarger : settings.intForKey(preference);
}

void deviceRoutes::chooseOutput(int pair, const QString& preference)
{
    auto& settings = UserSettings::standard();
    const auto larger = keyForLargerDevice(preference);
    // Must be read before the preference is overwritten below, or the choice to keep would be
    // lost.
    const int former = chosenOutput(preference), available = PnAudioGetNumOutputPairs();
    // With 5 stored and 1 pair available, choosing 0 moves 5 to the second key. Choosing again
    // there finds former 0 and leaves the 5 alone, as it is not below 1. A choice made with 8
    // pairs removes it, because chosenOutput() would otherwise prefer it to the new pair.
    if (former >= available)
        settings.setValue(former, larger);
    else if (settings.intForKey(larger) < available)
        settings.remove(larger);
    settings.setValue(pair, preference);
}
