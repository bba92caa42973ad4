// Why an audio file cannot be played, in the words that the user reads.
#pragma once

#include <QString>

// For a file that the Playback plug-in has refused.
QString audioFileProblem(const QString& path);
