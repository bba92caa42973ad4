// The input of each kind of stream for one block: its own memory, another stream, or notes. For the real-time thread
// that plays the stream.
#pragma once

#include "kxaudioengine/Engine/Playing/ProcessBlock.h"

// Returns the signal in the stream's own memory and, for a stereo pair, in that of the right stream.
MDProcInfo ownSignal(const ProcessBlock& block, const PlannedStream& stream);

// Returns the signal of the stream's input.
MDProcInfo GetInputProcInfo(const ProcessBlock& block, const PlannedStream& stream);

// Keeps a feedback loop from getting louder without end, and from starting with noise that nobody hears. Streams that
// hear themselves saturate what exceeds full scale, before and after their plug-ins. When the loop has been opened, they
// continue until their own tail is softer (MDStream::playing.isHowling). Returns whether the signal was too loud.
bool saturateLoop(const ProcessBlock& block, const PlannedStream& stream, MDProcInfo& signal);
// A loop that has been too loud could saturate at a constant level, beside which nothing is heard. Removes it until the
// loop has fallen silent or was opened. Call once a block, before saturateLoop().
void removeOffsetOfLoop(const ProcessBlock& block, const PlannedStream& stream, MDProcInfo& signal);

// Whether the stream's plug-ins must continue without an input signal, to play their tails.
bool ringsOn(const ProcessBlock& block, MDStream& stream, const MDProcInfo& signal);

// These return false if the stream can be skipped in this block. If the format is kBusUnknown, `signal` is silent;
// otherwise it may be modified in place.
bool takeTrackSignal(const ProcessBlock& block, const PlannedStream& track, MDProcInfo& signal);
bool takeAuxSignal(const ProcessBlock& block, const PlannedStream& aux, MDProcInfo& signal);
// Whether an aux without a source has a plug-in that plays by itself, such as the metronome, and has something to play.
bool playsByItself(const PlannedStream& aux);
// Also sends queued notes to the instrument.
bool takeInstrumentSignal(const ProcessBlock& block, const PlannedStream& instrument, MDProcInfo& signal);

// Lets all ReWire devices render the block into the memory of their streams.
void playReWireDevices(const ProcessBlock& block);
