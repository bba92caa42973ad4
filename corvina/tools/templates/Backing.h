// The template for playing along with a recording: with its waveform and parts, the transport, pads, and a mixer with
// meters.
#pragma once

class QString;

void writeBacking(const QString& folder);
