// Writes a large concert for benchmarks. Each patch has its own sampler with effects and sends, an alias of another
// patch's sampler, and mappings for eight of the 92 screen controls.
#pragma once

class QString;

void writeLargeConcert(const QString& path, int numPatches);
