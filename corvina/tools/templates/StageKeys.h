// The concert that shows what a stage can be: two sets of patches, and a control for everything that is played.
#pragma once

class QString;

void writeStageKeys(const QString& folder);
