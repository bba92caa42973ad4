// Collects information about the program and the machine for a problem report. Main thread only.
#pragma once

#include <QString>
#include <system_error>

// Writes the report as a compressed tar archive with one folder. Blocks until all tools have finished; missing
// information is skipped. The files:
//
// - crashes.txt: where the program crashed, if the system has noted it
// - system_profile.spx: the machine, without names and serial numbers
// - logs.txt: what the program, the sound servers and the system's core have logged since the start
// - df.txt, top.txt, ps.txt, lsof.txt: the disks, what runs, and which files it has open
// - folders.txt: the sound devices, and the folders of plug-ins
// - com.korvan.corvina.plist: the user's preferences
// - com.korvan.audio.units.cache: what is known of plug-ins
// - info.txt: versions
[[nodiscard]] std::error_code writeSupportProfile(const QString& path);
