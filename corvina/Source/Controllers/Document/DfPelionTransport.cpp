// The transport of the concert's project.
#include "corvina/Source/Controllers/Document/WsDocument.h"
#include "corvina/Source/Engine/WsCorvinaEngine.h"
#include "pelionpro/core/Time/PnTransport.h"
#include "platform/base/Log.h"

// Asks the transport each time instead of keeping a flag, so the answer also holds after a start
// or stop from elsewhere.
bool WsDocument::sequencerIsPlaying() const { return PnTransportIsPlaying(pelionDocument()); }

void WsDocument::sequencerStartWithRewind(bool rewinds)
{
    // Without a project nothing is announced, so observers and the engine's configuration keep
    // their last state.
    if (!pelionDocument())
        return logText("no pelionDocument");
    // Announced on both sides of the start, so that an observer can read the old state before it
    // and the new one after it.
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

void WsDocument::sequencerToggleStartStop()
{
    sequencerIsPlaying() ? sequencerStop() : sequencerStartWithRewind(false);
}

// Also called when MIDI has started or stopped the transport.
void WsDocument::transportStateChangedIsPlaying(bool isPlaying)
{
    // The transport has already changed here, so nothing stands between the two calls: they only
    // make observers read the value again.
    willChange("sequencerIsPlaying");
    didChange("sequencerIsPlaying");
    NotificationCenter::defaultCenter().post(transportStateDidChangeNotification, this, {isPlaying});
    m_corvinaEngine->corvinaConfiguration().setIsPlaying(isPlaying);
}
