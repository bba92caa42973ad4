// The largest contents that the program reads and writes. The files of strangers could otherwise fill the memory, or
// keep the program busy for minutes. All limits are far above what users make, and code that writes checks the same
// ones: what was saved can be opened again.
#pragma once

#include <cstddef>

namespace largest {

// A property list or archive, expanded: the bytes of its file, of its texts and data, and its values. A value that
// several others refer to counts for each of them.
constexpr size_t archive = size_t(256) << 20;
constexpr size_t valuesInArchive = size_t(4) << 20;
// All archives of a concert together. An object counts as many values, as it takes more memory than its fields, and a
// member of a list as a few, as a save takes a second for half a million.
constexpr size_t valuesInConcert = size_t(64) << 20;
constexpr size_t valuesOfObject = 16;
constexpr size_t valuesOfMember = 4;
constexpr int nestedValues = 512;    // in a property list
constexpr int nestedObjects = 1000;  // in an archive

// All files of a concert, patch or layout together, as they are on the disk. Opening it takes several times that memory.
constexpr size_t package = size_t(1) << 30;
constexpr int nestedFolders = 64;  // in a package
// The name of a patch, channel or layer, in bytes: to draw a million letters of some scripts takes minutes.
constexpr int name = 4000;
// A letter with its accents, in UTF-16. The time to draw them grows with their square. Emoji of whole families have 20.
constexpr int letter = 32;
// The letters of a styled text, times their size in points. Above about twice as much, Qt's text fields never
// finish their layout.
constexpr int text = 2'000'000;
// The channels of a patch, and the mappings of its screen controls.
constexpr int channelsInNode = 2000;
constexpr int mappingsInNode = 10'000;
// The empty slots between the mappings of one screen control, and the MIDI inputs of a multitimbral instrument. Each is
// a row for the user.
constexpr int emptySlots = 100;
constexpr int multitimbralSettings = 32;
// The different MIDI ports that a concert names.
constexpr int portsInConcert = 256;
// The different fonts of its texts; all further ones look like a new text.
constexpr int fontsInConcert = 256;

// All compressed files of a concert, patch or layout together, expanded. What is larger is not compressed.
constexpr size_t expanded = size_t(512) << 20;
// A file with the settings of a channel strip or plug-in.
constexpr size_t setting = size_t(256) << 20;
// What the settings of a plug-in list of each kind, such as files: an empty name needs four bytes only.
constexpr size_t listedInSettings = size_t(1) << 16;
// What each project, strip and plug-in keeps of the chunks that only newer versions know. Each copy has it, too.
constexpr size_t unknownChunks = size_t(1) << 20;
// The folders of settings that a menu or a search goes through, and those behind one link.
constexpr int settingFolders = 1000;
constexpr int linkedSettingFolders = 200;
// The concerts that the template chooser lists.
constexpr int templates = 1000;
// Zones, groups and samples of a sampler instrument together, and the state of its extension.
constexpr size_t objectsInInstrument = size_t(1) << 18;
constexpr size_t stateInInstrument = size_t(16) << 20;
// A sample as floats in memory: a few kilobytes can contain any length. Longer ones are streamed from the disk, or not
// loaded if they are compressed.
constexpr size_t sampleInMemory = size_t(1) << 30;
// What a compressed sound file tells its decoder.
constexpr size_t decoderSettings = size_t(1) << 20;
// The packets of a compressed sound file, for twelve hours or more. All further ones are left out.
constexpr int packetsInSound = 1 << 21;
// The tables and texts of an MPEG-4 file in memory, and its samples that need no byte there.
constexpr size_t tablesInMovie = size_t(64) << 20;
constexpr size_t emptySamplesInMovie = size_t(1) << 24;
// Markers of a sound file that are read; all others are left out.
constexpr unsigned markersInSound = 1 << 16;
// The hidden file with the resources of a sound from a Mac, and the resources that are read.
constexpr size_t sidecar = size_t(32) << 20;
constexpr size_t resources = 10'000;

}  // namespace largest
