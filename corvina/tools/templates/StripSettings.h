// The settings of channel strips that come with the program: what new channels begin with, and every instrument.
#pragma once

class QString;

// The preferences "FactoryDefaultCST_..." name some of these files.
void writeStripSettings(const QString& folder);
// What an audio file that is dropped on the mixer gets: a strip with the Playback plug-in.
void writePlaybackSetting(const QString& path);
