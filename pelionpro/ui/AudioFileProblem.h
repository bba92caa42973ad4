// Which audio files can be played, and messages for the user about those that cannot.
#pragma once

#include <QStringList>
#include <vector>

#include "kxfiles/Source/FileSystem.h"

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
// A warning for files on disks that can be unplugged, such as a USB stick, from which they are played. Empty if there
// are none.
QString neededDisks(const QStringList& paths, const std::vector<kxfiles::Volume>& disks = filesystem::mountedVolumes());
// A warning for files in temporary folders, where mail programs and archive managers put what they open, or in the
// trash. Empty if there are none.
QString filesInTemporaryFolders(QStringList paths);
// Shows these warnings in front of the window, if there are any. Returns at once.
void warnOfPlayback(const QStringList& paths, QWidget* window);
