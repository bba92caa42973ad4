// Which audio files can be played, and why others cannot, in the words that the user reads.
#pragma once

#include <QStringList>

class QWidget;

// The extensions of files that the Playback plug-in can play, and the same as a filter of a file panel.
QStringList audioFileExtensions();
QString audioFileFilter();

// A sampler is stricter: it needs to know to the frame how long its sounds are.
enum class AudioFilePlayer { Playback, Sampler };

// For a file that has been refused.
QString audioFileProblem(const QString& path, AudioFilePlayer player = AudioFilePlayer::Playback);

// For files that the Playback plug-in has taken: it plays two channels. Empty when none of them has more.
QString unheardChannels(const QStringList& paths);
// Shows that in front of the window, if there is anything to tell. Returns at once.
void tellOfUnheardChannels(const QStringList& paths, QWidget* window);
