// The saved state of a project as plain data, from which strips and their sound can be created at any time.
#pragma once

#include <array>
#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <vector>

#include "pelionpro/core/Strips/LiveStrip.h"
#include "pelionpro/core/Strips/PnStrip.h"
#include "pelionpro/core/Time/PnSong.h"
#include "pelionpro/core/Tuning/PnTuning.h"

namespace pelion {

// A chunk of a file that this version does not know. It is preserved when saving.
struct UnknownChunk {
    uint32_t id = 0;
    std::vector<uint8_t> data;
    friend bool operator==(const UnknownChunk&, const UnknownChunk&) = default;
};

struct PlugInData {
    uint32_t typeCode = 0;
    uint32_t makerCode = 0;
    std::string name;
    int32_t configuration = -1;   // -1: the first one that fits the strip's channels
    std::vector<uint8_t> settings;  // the plug-in's own data
    std::vector<int32_t> values;    // for plug-ins without such data: parameter values, starting with parameter 1
    std::string settingPath;      // file from which the settings were loaded, or empty
    std::string instrumentPath;   // instrument of a sampler, or empty
    std::vector<UnknownChunk> unknown;
    bool isSamePlugIn(const PlugInData& other) const
    {
        return typeCode == other.typeCode && makerCode == other.makerCode;
    }
    friend bool operator==(const PlugInData&, const PlugInData&) = default;
};

struct StripSettings {
    std::string name;
    int32_t icon = 0;
    int32_t numChannels = 2;
    PnStripInput input;
    PnStripOutput output;
    std::array<PnSend, kPnNumSends> sends {};
    bool isInputBypassed = false;
};

struct StripData {
    int32_t instance = 0;
    StripSettings settings;
    StripValues values;
    std::array<std::optional<PlugInData>, kPnNumSlots> plugInSlots;
    std::vector<UnknownChunk> unknown;
};

struct SongData {
    double tempo = 120;
    PnMeter meter;
    int32_t panLaw = 0;
    uint32_t flags = 0;  // one bit for each PnDocumentFlag
    PnTuning tuning {};
};

struct ProjectData {
    SongData song;
    std::vector<StripData> strips;
    std::vector<UnknownChunk> unknown;
    std::vector<uint8_t> interfaceSettings;
    std::map<std::string, std::string> originals;  // of copies that the strips use, by the paths of the copies
};

}  // namespace pelion
