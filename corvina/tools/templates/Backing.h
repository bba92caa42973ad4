// The concert for who plays along with a recording: its sound and its parts, the transport, pads, and a mixer with
// meters.
#pragma once

class QString;

void writeBacking(const QString& folder);
