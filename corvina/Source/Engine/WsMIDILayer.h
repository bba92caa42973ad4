// Live MIDI: how events come in, which thread runs them, and how they leave the program.
//
// One thread runs every event, the MIDI thread. That is JACK's own: in each period it first runs the events that have
// come in, then lets the sound engine play, and at last sends. So a note that reaches a port sounds in the same period,
// at its frame, and what is passed on to another port leaves in it. Events that other threads inject wait for the next
// period. While no JACK server runs, a thread of the layer's own runs them at once.
//
// Whatever the MIDI thread calls neither locks nor allocates, logs or calls the system; only long system exclusive
// messages that are sent on allocate. What it reads is immutable and published with WsMIDIEvents(), or atomic:
//
//     Published<Table> m_table {WsMIDIEvents()};
//
// When a port goes or its connection breaks, if only for a moment, what is held there ends. When one sends so much that
// it must hear itself, its input is suspended, and MIDILoopDetectedNotification is posted on the main thread.
#pragma once

#include <cstdint>
#include <functional>

#include "pelionpro/core/PnTypes.h"
#include "platform/base/NotificationName.h"
#include "platform/midi/CEv.h"
#include "platform/midi/WsMIDIPortReference.h"

class ConcertDocument;
class GracePeriod;
class JackClient;
class QByteArray;
class WsController;
class WsCorvinaEngine;
namespace mapping {
struct Control;
}

struct MIDILoop {
    WsMIDIPortReference port;
};
inline constexpr NotificationName<MIDILoop> MIDILoopDetectedNotification {"kMIDIMsgLoopDetected"};

// Main thread. `jack` outlives the layer. A second call of either does nothing.
void WsMIDIStartup(JackClient& jack);
void WsMIDIShutdown();

// Held by whoever changes what is played, from any thread but those that play. Playing never waits for it. Calls nest.
void WsMIDILock();
void WsMIDIUnlock();

// The document whose current node is played, or null; under the lock, on the main thread. What its predecessor holds
// ends. That one's handler is not running any more when this returns, and will not be called again.
void WsMIDISetActiveDocument(ConcertDocument* document);

// Called with every event that comes in, on the MIDI thread, before it is played.
using WsMIDIInputActivityHandler = std::function<void(WsMIDIPortReference port, const CEv& event)>;
// Takes the place of the handler before. None takes it away.
void WsMIDIRegisterInputActivityHandler(ConcertDocument* document, WsMIDIInputActivityHandler handler);

// Plays a message as though it had come in at `port`; of a shorter message the last bytes do not count. From any
// thread but those that play.
void WsMIDIInjectEvent(WsMIDIPortReference port, uint8_t status, uint8_t first, uint8_t second);

// Lets the input of a port flow again when `isOnline`; else what is held there ends, and what comes in is dropped. From
// any thread but those that play.
void WsMIDISetPortInputSuspended(WsMIDIPortReference port, bool isOnline);

// Sends an event to a port: on the MIDI thread at the time of the event that is being run, from elsewhere at once.
// False when it cannot be sent. From any thread.
bool WsMIDISendEvent(WsMIDIPortReference port, const CEv& event);

// Ends all that is held, silences all strips of the active document and takes back what a pedal did to their
// expression, and lifts every port's suspension. With `externals` all channels of all output ports are silenced, and
// with `allNotesOff` each of their notes by itself, for instruments that know no better. Main thread only.
void WsMIDIPanic(bool externals, bool allNotesOff);

// Whether the messages of a controller reach the instruments as long as nothing else is mapped to it: as the script of
// its port says, or else the user's setting "AutoPassThrough". Not on a thread that plays.
bool WsMIDIControllerPassesThrough(WsMIDIPortReference port, const WsController& controller);

// The tempo that is followed, tapped or set, in 1/10000 beats per minute; 120 beats without a project. From any thread.
int32_t WsMIDIGetTempo(PNDOCUMENT project);
// A tap at that time of microsecondsNow(), or with 0 now. From the second tap on it sets the tempo. From any thread but
// those that play.
void WsMIDITapTempo(PNDOCUMENT project, uint64_t time);

// Plays a Standard MIDI File as though it came in: at the ports that its tracks name, or else at the first keyboard's.
// Another file, a panic or another document ends it. False, and nothing is played, when the file is damaged. From any
// thread but those that play.
bool WsMIDIPlayMIDIFile(const QByteArray& data);
// What has come in during the last hour as such a file, with a track for each port. Main thread.
QByteArray WsMIDICreateMIDIFileFromRecording();
// Prints the keyboards, parts and mappings that the active document is played through. From any thread but those that
// play.
void WsMIDIDumpRouting();

// Have the displays of controllers with a script show what the engine plays, if it is that of the active document, and
// the value of a screen control. The second returns false when `message` has to do that. From any thread but those that
// play.
void WsMIDIShowPatch(const WsCorvinaEngine& engine);
bool WsMIDIShowValue(const mapping::Control& control, const WsController& output, const CEv& message);

// Has the MIDI thread look at once for what others want of it. From any thread.
void WsMIDIWake();

// Every event is run inside a pass of it.
GracePeriod& WsMIDIEvents();
