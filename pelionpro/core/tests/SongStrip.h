// A strip that plays a song.
#pragma once

#include <gtest/gtest.h>

#include <string>

#include "pelionpro/core/PlugIns/PnPlugInEditor.h"
#include "pelionpro/core/Strips/PnStrip.h"
#include "pelionpro/core/tests/Catalogue.h"
#include "platform/testing/Command.h"

inline namespace pelion_tests {

// Makes the song, too: `sound` is what sox is to write, such as "synth 1 sine 440".
inline int32_t addSongStrip(PNDOCUMENT project, const std::string& path, const std::string& sound)
{
    outputOf("sox -n -r 44100 -b 16 -c 2 '" + path + "' " + sound);
    const int32_t strip = PnStripCreate(project, kPnInstStrip, 99);
    EXPECT_TRUE(PnInsertSet(project, strip, 0, plugInWithID(kPnPlayback)));
    EXPECT_EQ(PnPlugInLoadFile(project, strip, 0, path), 0);
    return strip;
}

}  // namespace pelion_tests
