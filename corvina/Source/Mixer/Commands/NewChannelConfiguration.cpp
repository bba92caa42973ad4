/*
 * Applies the stored choices to one channel at a time. They are read from the settings when the
 * object is made, so they must have been stored before, as NewChannelSheet::done() does. The steps
 * build on each other: the feedback check needs the input, the output is compared with that input,
 * and the auxes are derived from the finished routing. The answer about feedback stays in the
 * object for the channels that follow.
 */
#include "corvina/Source/Mixer/Commands/NewChannelConfiguration.h"

#include <QSet>
#include <algorithm>

#include "corvina/Source/Engine/WsMIDIPorts.h"
#include "corvina/Source/Mixer/Models/WsMixerModel.h"
#include "corvina/Source/Mixer/Views/WsMixerViewController.h"
#include "corvina/Source/Models/ConcertDocument.h"
#include "corvina/Source/Patchlist/Models/WsAbstractNode.h"
#include "platform/model/application/UserSettings.h"

void NewChannelConfiguration::configureChannelForNode(WsAbstractChannel& channel, WsAbstractNode& node)
{
    const auto type = channel.type();
    if (const auto* input = m_choices.inputOfType(type)) {
        channel.setNumChannels(input->numChannels);
        setInput(channel, node);
        checkFeedbackForChannel(channel, node);
    }
    if (const auto layer = channel.keyboardLayer(); layer && !channel.ignoresMIDIInput())
        layer->setKeyboardIndex(m_choices.availableKeyboardIndexOfType(type, *node.document()));
    if (type == WsChannelType::ExternalInstrument) {
        const int port = m_choices.MIDIOutputPortTag;
        // The remembered port may be gone by now, in which case the channel gets none. The test
        // for a negative number comes first, so that only a possible index is looked up.
        channel.setMIDIOutputPort(
            port >= 0 && WsMIDIGetPortAtIndex(port) ? WsMIDIPortFromIndex(port) : WsMIDIPortReference::none());
        channel.setMIDIOutputChannel(m_choices.MIDIOutputChannel);
    }
    auto output = WsMixerViewController::getIOIndexFromTag(m_choices.availableOutputTag(*node.document()));
    // Read back from the channel and not from the choices, as setInput() may have replaced the
    // chosen bus by no input or by an instrument.
    const auto input = channel.getInputIndex().value_or(WsChannelRoute());
    if (output.isBus && input.isBus && input.index == output.index)
        output = {0, false};  // an aux that feeds its own input bus would feed back
    channel.setOutputIndexIsBus(output.index, output.isBus);
    // Reads the output from the channel, so it must come after setOutputIndexIsBus().
    ensureAuxesExist(channel, node);
    channel.setShouldCreateSignalFlowAuxes(true);
    if (channel.hasMIDIInput())
        channel.setColor(node.leastUsedLayerColor());
}

void NewChannelConfiguration::ensureAuxesExist(const WsAbstractChannel& channel, WsAbstractNode& node)
{
    const auto output = channel.getOutputIndex().value_or(WsChannelRoute());
    // The set keeps one entry for each bus, even if the output and several sends use it. -1 stands
    // for no bus and is removed below: output bus 4 with sends to 4, 7 and -1 leaves 4 and 7.
    QSet<qint32> buses {output.isBus ? output.index : -1};
    for (int slot = 0; slot < channel.numUsedSendSlots(); ++slot)
        buses.insert(channel.sendOutputIndexForSlot(slot));
    buses.remove(-1);
    for (const auto index : buses)
        if (const auto bus = node.mixerModel()->getChannelWithTypeIndexCreateIfMissing(WsChannelType::Bus, index, true))
            node.ensureAuxExistsForBus(bus);
}

void NewChannelConfiguration::setInput(WsAbstractChannel& channel, const WsAbstractNode& node)
{
    const int tag = m_choices.availableInputTagOfType(channel.type());
    if (channel.isAux()) {
        // The menu of an aux also offers the outputs of the node's multi-output instruments. Such
        // a tag names no route, so it must be tried before getIOIndexFromTag().
        if (const auto bus = WsMixerViewController::getMultiOutputInstrumentFromTagInNode(tag, node)) {
            channel.setSourceInstrument(bus->instrument, bus->busIndex);
            return;
        }
    }
    const auto route = WsMixerViewController::getIOIndexFromTag(tag);
    // Only buses are checked here. With 64 buses, bus index 70 gives -1 and false, no input,
    // rather than a route to a bus that isn't there.
    const bool exists = route.isBus ? route.index < node.mixerModel()->numBusses() : true;
    channel.setInputIndexIsBus(exists ? route.index : -1, exists && route.isBus);
}

void NewChannelConfiguration::checkFeedbackForChannel(WsAbstractChannel& channel, const WsAbstractNode& node)
{
    const auto master = node.mixerModel()->masterChannel();
    const auto input = channel.getInputIndex();
    // One silent link is enough to skip the question. The output is taken from the choices,
    // because the channel gets its own only after this check.
    const bool isHeard = master && !master->isMuted() && master->longVolume() > 0 && !channel.isMuted()
        && channel.longVolume() > 0 && m_choices.outputTag != -1;
    if (!isHeard || !channel.hasAudioInput() || !input || input->index < 0)
        return;
    // Asked at the first channel that could feed back, not at the start, so a command without such
    // a channel shows no alert.
    if (!m_feedbackAnswer)
        m_feedbackAnswer = askAboutFeedback();
    if (m_feedbackAnswer == Alert::Other)
        channel.setMuted(true);
    else if (m_feedbackAnswer == Alert::Alternate)
        channel.setFeedbackProtectionEnabled(true);
}

Alert::Answer NewChannelConfiguration::askAboutFeedback()
{
    constexpr const char* silenceKey = "dontWarnAgain_addFeedback";
    constexpr const char* behaviorKey = "dontWarnAgain_addFeedbackBehavior";
    auto& settings = UserSettings::standard();
    // The answer that was stored together with the wish not to be asked again. Clamping keeps a
    // stray number in range: 7 becomes 1.
    const auto usual = Alert::Answer(std::clamp(settings.intForKey(behaviorKey), -1, 1));
    Alert alert(Alert::Warning, tr("Feedback Warning"),
        tr("The channel strips you are adding contain unmuted audio channels which could produce feedback.  Are you sure "
           "you want to continue?"));
    alert.setButtons(tr("Continue"), tr("Feedback Protection"), tr("Mute Channels"));
    alert.setDontWarnDefaultsKey(silenceKey, usual);
    const auto answer = alert.runModal();
    // Read after the alert has closed, since the user may have silenced it just now. Otherwise the
    // answer holds for this object only, and the next command asks again.
    if (answer != usual && settings.boolForKey(silenceKey))
        settings.setValue(int(answer), behaviorKey);
    return answer;
}
