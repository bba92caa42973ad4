// Live MIDI: how events come in, which thread runs them, and how they leave the program.
//
// A single thread processes all events: the MIDI thread, which is JACK's process thread. In each period it first
// processes incoming events, then runs the audio engine, and finally sends. So a note sounds in the period in which it
// arrives, at its frame, and events that are passed on to another port leave in the same period. Events that other
// threads inject wait for the next period. While no JACK server runs, a thread of this layer processes them at once.
//
// Code on the MIDI thread neither locks nor allocates, logs or makes system calls; the only exception is that
// forwarding a long system exclusive message allocates. Data that it reads is either atomic, or immutable and published
// with midiGracePeriod():
//
//     Published<Table> m_table {midiGracePeriod()};
//
// When a port disappears or is disconnected, even for a moment, what is held there is released. If a port sends so much
// that it must be receiving its own output, its input is suspended, and MIDILoopDetectedNotification is posted on the
// main thread.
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

// Main thread. `jack` must outlive the layer. Repeated calls have no effect.
void WsMIDIStartup(JackClient& jack);
void WsMIDIShutdown();

// Lock this while changing what is played. Not real-time safe. The MIDI thread never waits for it. Recursive.
void WsMIDILock();
void WsMIDIUnlock();

// Call before another concert than the active one adds ports: the active one gets the devices of its own ports back
// when it is active again. Main thread.
void WsMIDIKeepAssignment();
// Gives them back at once. Call when another concert closes, as it may have been read without becoming active. Main
// thread.
void WsMIDIReturnAssignment();
// Sets the document whose current node is played, or null. Main thread, with WsMIDILock() held. Releases what the
// previous document holds; when this returns, its handler has finished and will not be called again.
void WsMIDISetActiveDocument(ConcertDocument* document);
// True while another document than that of `engine` is active. Not real-time safe.
bool WsMIDIIsInBackground(const WsCorvinaEngine& engine);

// Called with every event that comes in, on the MIDI thread, before it is played.
using WsMIDIInputActivityHandler = std::function<void(WsMIDIPortReference port, const CEv& event)>;
// Replaces the previous handler; an empty one removes it.
void WsMIDIRegisterInputActivityHandler(ConcertDocument* document, WsMIDIInputActivityHandler handler);

// Plays a message as if it had come in at `port`; shorter messages ignore the last bytes. What comes from all ports
// plays the concert's first keyboard, whatever input that has. Not real-time safe.
void WsMIDIInjectEvent(WsMIDIPortReference port, uint8_t status, uint8_t first, uint8_t second);
// The same for a control on the stage, which is assigned to an input of its own, perhaps to all ports.
void WsMIDIInjectEventOfControl(WsMIDIPortReference port, uint8_t status, uint8_t first, uint8_t second);

// Resumes the input of a port if `isOnline`. Otherwise releases what is held there, and ignores its input. Not
// real-time safe.
void WsMIDISetPortInputSuspended(WsMIDIPortReference port, bool isOnline);

// What has been used of an input since the program was started: nothing, only pedals, knobs and pads, or its keys.
// Held: keys or pedals were still held when it went offline, and nothing has been used since. Not real-time safe.
enum class MIDIInputUse { None, Controls, Keys, Held };
MIDIInputUse WsMIDIUseOfInput(WsMIDIPortReference port);

// Sends an event to a port: on the MIDI thread at the time of the event that is being processed, on other threads at
// once. False if it cannot be sent. Any thread.
bool WsMIDISendEvent(WsMIDIPortReference port, const CEv& event);

// Releases everything that is held, silences all strips of the active document, and resumes all suspended ports.
// `externals` also silences all channels of all output ports, and undoes what pedals did to the expression of strips,
// as the plug of one may be out. `allNotesOff` sends a note-off for each note of the ports, for instruments that ignore
// the general message. Main thread only.
void WsMIDIPanic(bool externals, bool allNotesOff);

// Whether a screen control that is now assigned to the controller begins with MIDI Thru, so that the messages reach the
// instruments while nothing else is mapped to it. The script of the port decides, or else the user's setting
// "AutoPassThrough". Not real-time safe.
bool WsMIDIControllerPassesThrough(WsMIDIPortReference port, const WsController& controller);

// The current tempo in 1/10000 beats per minute, whether followed, tapped or set; 120 BPM without a project. Any
// thread.
int32_t WsMIDIGetTempo(PNDOCUMENT project);
// Registers a tap at `time`, as of microsecondsNow(); 0 means now. Sets the tempo from the second tap on: taps are
// beats of the time signature, as clicks are. Not real-time safe.
void WsMIDITapTempo(PNDOCUMENT project, uint64_t time);

// Plays a Standard MIDI File as if it came in live: at the ports that its tracks name, or else at that of the first
// keyboard. Another file, a panic or a change of the active document ends it. Returns false and plays nothing if the
// file is damaged. Not real-time safe.
bool WsMIDIPlayMIDIFile(const QByteArray& data);
// The input of the last hour as a Standard MIDI File, with a track for each port. Main thread.
QByteArray WsMIDICreateMIDIFileFromRecording();
// Prints the keyboards, parts and mappings of the active document. Not real-time safe.
void WsMIDIDumpRouting();

// Show the played patch, or the value of a screen control, on the displays of controllers with a script. Engines other
// than that of the active document are ignored. WsMIDIShowValue() returns false if the caller has to send `message`
// instead. Not real-time safe.
void WsMIDIShowPatch(const WsCorvinaEngine& engine);
bool WsMIDIShowValue(const mapping::Control& control, const WsController& output, const CEv& message);

// Has scripts that the user has been told of begin to write to their controllers. Any thread.
void WsMIDILookForScripts();

// Makes the MIDI thread look for requests of other threads at once. Any thread.
void WsMIDIWake();

// Protects the data that the MIDI thread reads: it processes each event inside a pass of this grace period.
GracePeriod& midiGracePeriod();
