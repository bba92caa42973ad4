// Which audio files can be played, and messages for the user about those that cannot.
#pragma once

#include <QStringList>

class QWidget;

// The files that the Playback plug-in supports, as a filter for file dialogs.
QString audioFileFilter();

// Samplers are stricter: they need the exact length of a file in frames.
enum class AudioFilePlayer { Playback, Sampler };

// Returns why a file was refused.
QString audioFileProblem(const QString& path, AudioFilePlayer player = AudioFilePlayer::Playback);

// A warning for files with more than two channels, of which the Playback plug-in only plays two. Empty if there are
// none.
QString unheardChannels(const QStringList& paths);
// Shows that warning in front of the window, if there is one. Returns at once.
void tellOfUnheardChannels(const QStringList& paths, QWidget* window);
