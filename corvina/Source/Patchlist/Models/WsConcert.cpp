/*
 * Keeps the settings that hold for a whole concert and hands them to the engine. The pan law is a
 * member here, while the MIDI ports, the tempo source and the program change channel live in the
 * engine node, where getters read them and setters change them through change(). The name follows
 * the document from didEnterDocument() until willLeaveDocument(). The rest numbers the patches,
 * deletes unused channels and, when a new mixer model arrives, turns buses into auxes.
 */
#include "corvina/Source/Patchlist/Models/WsConcert.h"

#include <algorithm>

#include "corvina/Source/Engine/WsCorvinaEngine.h"
#include "corvina/Source/Engine/WsFolderEngine.h"
#include "corvina/Source/Engine/WsTuningEngine.h"
#include "corvina/Source/Mixer/Models/WsMixerModel.h"
#include "corvina/Source/Models/ConcertDocument.h"
#include "corvina/Source/Patchlist/Models/WsPatch.h"
#include "platform/base/Log.h"
#include "platform/model/archives/Coder.h"

namespace {

// The cast is unchecked: the engine node of a concert has to be a WsFolderEngine, and it has to
// exist before a getter or setter below uses it.
WsFolderEngine& twinOf(const WsConcert& concert) { return static_cast<WsFolderEngine&>(*concert.engineNode()); }

// The concert has no parent from which to inherit a tuning.
void endTuning(const WsNodeEngine& twin)
{
    if (twin.tuning()->tuningMode() == WsTuningEngine::UseParent)
        twin.tuning()->setTuningMode(WsTuningEngine::EqualTempered);
}

}  // namespace

void WsConcert::init()
{
    WsAbstractFolder::init();
    endTuning(*engineNode());
}

void WsConcert::didEnterDocument()
{
    WsAbstractFolder::didEnterDocument();
    // The connection has no receiver object that would end it, and the lambda holds a bare `this`.
    // It therefore has to be cut before the concert goes.
    const auto connection =
        QObject::connect(document(), &Document::displayNameChanged, [this] { documentNameChanged(); });
    m_documentNameObservation = Observation([connection] { QObject::disconnect(connection); });
    // The signal reports later changes only, so the present name is fetched here.
    documentNameChanged();
}

void WsConcert::willLeaveDocument()
{
    // Goes first, so that no change of name arrives while the base class leaves:
    // documentNameChanged() uses document() without a check.
    m_documentNameObservation = {};
    WsAbstractFolder::willLeaveDocument();
}

void WsConcert::documentNameChanged()
{
    auto name = document()->displayName();
    // "Sunday.concert" becomes "Sunday": the ending has 8 characters. The comparison is
    // case-sensitive, so "Sunday.Concert" stays as it is.
    if (name.endsWith(".concert"))
        name.chop(8);
    willChange("name");
    // setName() does nothing for a concert, so the name goes straight to the engine node, between
    // the two calls that announce the change.
    engineNode()->setName(name);
    didChange("name");
    if (const auto engine = document()->corvinaEngine())
        engine->reconfigureNodes();
}

void WsConcert::setPanLaw(int panLaw)
{
    // Undo comes back through this setter, so that the document and the engine follow then, too.
    // When change() answers false, both are left alone.
    if (!change("panLaw", m_panLaw, panLaw, &WsConcert::setPanLaw, tr("Change Pan Law")))
        return;
    if (document())
        document()->setPanLaw(panLaw);
    if (const auto engine = engineNode()->corvinaEngine())
        engine->reconfigureNodes();
}

bool WsConcert::followMIDITempo() const { return twinOf(*this).followMIDITempo(); }

void WsConcert::setFollowMIDITempo(bool follow)
{
    // inTwin() names the getter and setter of the engine node between which change() works, so no
    // second copy of the value is kept here. The setters below do the same.
    change("followMIDITempo", inTwin(&WsFolderEngine::followMIDITempo, &WsFolderEngine::setFollowMIDITempo), follow,
        &WsConcert::setFollowMIDITempo,
        follow ? tr("Enable Get Tempo from MIDI Input") : tr("Disable Get Tempo from MIDI Input"));
}

WsMIDIPortReference WsConcert::midiClockPort() const { return twinOf(*this).midiClockPort(); }

void WsConcert::setMidiClockPort(WsMIDIPortReference port)
{
    change("midiClockPort", inTwin(&WsFolderEngine::midiClockPort, &WsFolderEngine::setMidiClockPort), port,
        &WsConcert::setMidiClockPort, tr("Change MIDI Clock Input Device"));
}

WsMIDIPortReference WsConcert::programChangePort() const { return twinOf(*this).programChangePort(); }

void WsConcert::setProgramChangePort(WsMIDIPortReference port)
{
    change("programChangePort", inTwin(&WsFolderEngine::programChangePort, &WsFolderEngine::setProgramChangePort), port,
        &WsConcert::setProgramChangePort, tr("Change Program Change Device"));
}

int WsConcert::programChangeChannel() const { return twinOf(*this).programChangeChannel(); }

void WsConcert::setProgramChangeChannel(int channel)
{
    change("programChangeChannel",
        inTwin(&WsFolderEngine::programChangeChannel, &WsFolderEngine::setProgramChangeChannel), channel,
        &WsConcert::setProgramChangeChannel, tr("Change Program Change Channel"));
}

// ---- The numbers of patches ----

int WsConcert::reorderPatchChangeNumbers() { return returnNextAndResetPatchNumberTo(0) - 1; }

void WsConcert::resetCurrentPatchNumbers()
{
    int number = 1;
    const auto all = patches();
    // With A enabled, B disabled and C enabled, A gets 1, B keeps its number and C gets 2. If A is
    // disabled as well, it still gets 1 and C gets 2. The cast relies on patches() holding nothing
    // but WsPatch objects.
    for (const auto& node : all)
        if (node == all.first() || !node->disabled())
            static_cast<WsPatch&>(*node).setPatchNumber(number++);
}

int WsConcert::programChangeCount(int number)
{
    return int(std::ranges::count_if(
        patches(), [number](const auto& patch) { return patch->engineNode()->answersProgramChange(number); }));
}

// ---- Channels ----

bool WsConcert::canAddChannelsOfTypeInteractively(WsChannelType type, bool interactively) const
{
    if (WsAbstractFolder::canAddChannelsOfTypeInteractively(type, interactively))
        return true;
    // Global types pass when code adds them, or when undo or redo puts one back; otherwise the
    // undo of a deletion would be refused here.
    return (!interactively || isUndoingOrRedoing()) && WsChannelTypeIsGlobal(type);
}

bool WsConcert::hasUnusedChannels() const
{
    return std::ranges::any_of(channels(), [](const auto& channel) { return channel->isUnused(); });
}

// Deleting a channel can leave the channels unused that it was connected to, so this repeats until there are none.
void WsConcert::deleteUnusedChannels()
{
    while (true) {
        // Fetched anew in each round. If B becomes unused once A is gone, the first round deletes
        // A, the second B, and the third finds nothing and ends the loop.
        auto unused = channels();
        unused.removeIf([](const auto& channel) { return !channel->isUnused(); });
        if (unused.isEmpty())
            return;
        deleteChannelsInteractively(unused, false);
    }
}

// Replaces the buses in concerts of older programs by auxes.
void WsConcert::setMixerModel(const std::shared_ptr<WsMixerModel>& mixerModel)
{
    // Has to be found out before the base class takes the model over, as the two would be equal
    // afterwards. Setting the same model again, or null, converts nothing.
    const bool isNew = mixerModel && mixerModel != this->mixerModel();
    WsAbstractFolder::setMixerModel(mixerModel);
    if (!isNew)
        return;
    // The loop removes and adds channels, so it runs over a list taken beforehand.
    const auto all = channels();
    for (const auto& bus : all) {
        if (!bus->isBus())
            continue;
        QString error;
        const auto aux = mixerModel->createChannelWithType(WsChannelType::Aux, &error);
        if (!aux) {
            // The bus stays in the concert in this case, and the others are still converted.
            logMessage("Could not create aux for bus: %s", qUtf8Printable(error));
            continue;
        }
        // The aux takes its input from the bus of this index and copies the channel's settings.
        // Both read the bus, so they come before reset().
        aux->setInputIndexIsBus(bus->index(), true);
        aux->configureFromChannel(*bus);
        bus->reset();
        removeChannelInteractively(bus, false);
        addChannelInteractively(aux, false);
    }
}

// ---- Archives ----

void WsConcert::encodeWithCoder(Coder& coder) const
{
    WsAbstractFolder::encodeWithCoder(coder);
    coder.encodeIntForKey(m_panLaw, "panLaw");
}

std::shared_ptr<Object> WsConcert::initWithCoder(Coder& coder)
{
    WsAbstractFolder::initWithCoder(coder);
    // Set directly and not with setPanLaw(), so that reading an archive neither registers undo nor
    // reconfigures the engine.
    m_panLaw = coder.decodeIntForKey("panLaw");
    // Comes after the base class has read its part, so that a UseParent mode does not outlast the
    // reading.
    endTuning(*engineNode());
    return self(this);
}
