// What each kind of stream hears in one block: its own memory, another stream, notes. For the real-time thread the
// stream.
#pragma once

#include "kxaudioengine/Engine/Playing/ProcessBlock.h"

// What lies in the stream's own memory, and in that of the right half of its pair.
MDProcInfo ownSignal(const ProcessBlock& block, const PlannedStream& stream);

// What the stream's input sounds like.
MDProcInfo GetInputProcInfo(const ProcessBlock& block, const PlannedStream& stream);

// Whether the stream's plug-ins have to sound on without a signal, for the echoes of what has been.
bool ringsOn(const ProcessBlock& block, MDStream& stream, const MDProcInfo& signal);

// Each returns false when the stream is to be left out of this block. Without a format, `signal` is silence; otherwise
// it may be changed where it lies.
bool hearTrack(const ProcessBlock& block, const PlannedStream& track, MDProcInfo& signal);
bool hearAux(const ProcessBlock& block, const PlannedStream& aux, MDProcInfo& signal);
// Also hands the instrument its notes.
bool hearInstrument(const ProcessBlock& block, const PlannedStream& instrument, MDProcInfo& signal);

// Has all ReWire devices render the block into the memory of their channels' streams.
void playReWireDevices(const ProcessBlock& block);
