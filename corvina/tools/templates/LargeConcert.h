// The concert of a musician who has played for years, to measure what size costs: each patch has a sampler of its own with
// effects and sends, and shares another one; a hundred screen controls are mapped anew in each.
#pragma once

class QString;

void writeLargeConcert(const QString& path, int numPatches);
