// What the document does with the engine framework while the concert is played: strips, panic and the transport.
#include <algorithm>
#include <array>

#include "corvina/Source/Controllers/Document/WsDocument.h"
#include "corvina/Source/Engine/LiveMIDI.h"
#include "corvina/Source/Engine/WsCorvinaEngine.h"
#include "pelionpro/core/Audition/PnAudition.h"
#include "pelionpro/core/Engine/PnAudio.h"
#include "pelionpro/core/Listening/PnFeedback.h"
#include "pelionpro/core/PnApplication.h"
#include "pelionpro/core/Strips/PnEvent.h"
#include "pelionpro/core/Strips/PnStrip.h"
#include "pelionpro/core/Time/PnTransport.h"
#include "platform/base/Log.h"
#include "platform/model/observing/NotificationCenter.h"

namespace {

using enum StripObjectType;

// In the order of PnStripType.
constexpr std::array<StripObjectType, kPnNumStripTypes> objectTypes
    = { Audio, Tuner, Instrument, Input, OtherInput, Bus, Output, Master, Aux, ExternalInstrument };

}  // namespace

void WsDocument::compile()
{
    if (pelionDocument())
        PnApplicationIdle(pelionDocument());
}

// The position in objectTypes is the framework's number for the type: Master is the eighth entry,
// so its first strip is PnInstance(7, 0). OtherOutput is not in the table and is looked up as
// Output. An unknown type and a missing strip both give -1.
qint32 WsDocument::getGInstIDForObjectTypeAtIndex(StripObjectType objectType, int index) const
{
    const auto type = std::ranges::find(objectTypes, objectType == OtherOutput ? Output : objectType);
    const auto instID = type == objectTypes.end() ? -1 : PnInstance(qint32(type - objectTypes.begin()), index);
    return PnStripExists(pelionDocument(), instID) ? instID : -1;
}

// The way back from an instance to its type. As the table has no OtherOutput, such a strip is
// reported as Output.
StripObjectType WsDocument::getChannelObjectType(qint32 instID) const
{
    return PnStripExists(pelionDocument(), instID) ? objectTypes[size_t(PnTypeOfInstance(instID))] : None;
}

int WsDocument::numAudioInputs() const { return PnAudioGetNumInputs(); }

void WsDocument::panicWithExternalInstrumentsAllNotesOff(bool externalInstruments, bool allNotesOff)
{
    const auto project = pelionDocument();
    if (!project) {
        logText("no pelionDocument");
        return;
    }
    const auto master = getGInstIDForObjectTypeAtIndex(Master, 0);
    // Must be read before the master is muted below. The value is put back at the end, so a master
    // that was already muted stays muted.
    const bool wasMuted = PnStripGetParam(project, master, -1, kPnMute) != 0;
    PnStripSetParam(project, master, -1, kPnMute, 1);
    WsMIDIPanic(externalInstruments, allNotesOff);
    PnInterruptFeedback();
    PnForgetEffectSounds(project);
    PnAuditionStop();
    // The sound comes back only after notes, feedback, effects and audition have been dealt with.
    // The notification follows last, so its observers find the panic finished.
    PnStripSetParam(project, master, -1, kPnMute, wasMuted);
    NotificationCenter::defaultCenter().post(panicNotification, this);
}

// ---- The transport ----

bool WsDocument::sequencerIsPlaying() const { return PnTransportIsPlaying(pelionDocument()); }

void WsDocument::sequencerStartWithRewind(bool rewinds)
{
    if (!pelionDocument())
        return logText("no pelionDocument");
    m_sequencerShouldStartOnSwitch = false;  // the user may stop it again before leaving the layout
    // The two calls must enclose the start, so that observers can read the value before and after
    // it.
    willChange("sequencerIsPlaying");
    PnTransportStart(pelionDocument(), rewinds);
    didChange("sequencerIsPlaying");
    m_corvinaEngine->corvinaConfiguration().setIsPlaying(true);
}

void WsDocument::sequencerStop()
{
    if (!pelionDocument())
        return logText("no pelionDocument");
    willChange("sequencerIsPlaying");
    PnTransportStop(pelionDocument());
    didChange("sequencerIsPlaying");
    m_corvinaEngine->corvinaConfiguration().setIsPlaying(false);
}

bool WsDocument::canStopPlaying() const { return sequencerIsPlaying() || PnSongsArePlaying(pelionDocument()); }

// Songs are stopped first; the transport is stopped from here only if PnSongsStop() returns false.
void WsDocument::stopPlaying(uint64_t time)
{
    if (!PnSongsStop(pelionDocument(), time))
        sequencerStop();
    // Asked again instead of being set to false, since the songs may go on until `time`.
    m_corvinaEngine->corvinaConfiguration().setAreSongsPlaying(PnSongsArePlaying(pelionDocument()));
}

// Asks canStopPlaying(), not only the transport, so that the toggle during a song stops it and
// does not start the transport.
void WsDocument::sequencerToggleStartStop() { canStopPlaying() ? stopPlaying() : sequencerStartWithRewind(false); }

// Also called when MIDI has started or stopped the transport, and when a song begins or ends.
void WsDocument::transportStateChangedIsPlaying(bool isPlaying)
{
    // The transport has already changed when this is called, so nothing stands between the two
    // calls. They only make observers read the value again.
    willChange("sequencerIsPlaying");
    didChange("sequencerIsPlaying");
    NotificationCenter::defaultCenter().post(transportStateDidChangeNotification, this, {isPlaying});
    m_corvinaEngine->corvinaConfiguration().setIsPlaying(isPlaying);
    m_corvinaEngine->corvinaConfiguration().setAreSongsPlaying(PnSongsArePlaying(pelionDocument()));
}
