// What the document asks of the engine framework while the concert is played.
#include <string_view>

#include "corvina/Source/Controllers/WsDocument.h"
#include "corvina/Source/Engine/WsMIDILayer.h"
#include "pelionpro/core/PnApplication.h"
#include "pelionpro/core/PnAudio.h"
#include "pelionpro/core/PnStrip.h"
#include "platform/base/Log.h"
#include "platform/model/NotificationCenter.h"

namespace {

// By the type of channel.
constexpr std::string_view objectTypes = "@BCAIEDFGH";
// This letter must occur in objectTypes; it stands at position 7, which becomes the type number
// passed to the engine.
constexpr char masterObject = 'F';

}  // namespace

void WsDocument::compile()
{
    if (pelionDocument())
        PnApplicationIdle(pelionDocument());
}

qint32 WsDocument::getGInstIDForObjectTypeAtIndex(char objectType, int index) const
{
    // The position of the letter is its type number: 'A' gives 3. 'L' is looked up as 'D' and
    // gives 6, so getChannelObjectType() reports 'D' for such a strip.
    const auto type = objectTypes.find(objectType == 'L' ? 'D' : objectType);
    const auto instID = type == std::string_view::npos ? -1 : PnInstance(qint32(type), index);
    return PnStripExists(pelionDocument(), instID) ? instID : -1;
}

char WsDocument::getChannelObjectType(qint32 instID) const
{
    return PnStripExists(pelionDocument(), instID) ? objectTypes[size_t(PnTypeOfInstance(instID))] : '\0';
}

int WsDocument::numAudioInputs() const { return PnAudioGetNumInputs(); }

void WsDocument::panicWithExternalInstrumentsAllNotesOff(bool externalInstruments, bool allNotesOff)
{
    const auto project = pelionDocument();
    if (!project) {
        logText("no pelionDocument");
        return;
    }
    const auto master = getGInstIDForObjectTypeAtIndex(masterObject, 0);
    // Read before muting, so that a master that was already muted stays muted after the panic.
    const bool wasMuted = PnStripGetParam(project, master, -1, kPnMute) != 0;
    PnStripSetParam(project, master, -1, kPnMute, 1);
    WsMIDIPanic(externalInstruments, allNotesOff);
    // The mute lasts only for the panic itself. It is undone before the notification goes out, so
    // observers find the master as it was.
    PnStripSetParam(project, master, -1, kPnMute, wasMuted);
    NotificationCenter::defaultCenter().post(panicNotification, this);
}
