// Why an audio file cannot be played, in the words that the user reads.
#pragma once

#include <QString>

// A sampler is stricter: it needs to know to the frame how long its sounds are.
enum class AudioFilePlayer { Playback, Sampler };

// For a file that has been refused.
QString audioFileProblem(const QString& path, AudioFilePlayer player = AudioFilePlayer::Playback);
