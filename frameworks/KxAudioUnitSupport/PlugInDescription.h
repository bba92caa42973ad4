// The description of an installed LV2 plug-in, available without loading its code. Plain data, sent by Remotehost and
// stored in the cache.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "platform/base/Bytes.h"

namespace lv2 {

struct Port {
    enum class Kind : uint8_t { Audio, Control, CV, Atom, Other };
    enum Flag : uint32_t {
        Input = 0x1,
        Toggled = 0x2,
        Enumeration = 0x4,
        Integer = 0x8,
        Trigger = 0x10,
        Logarithmic = 0x20,
        NotOnGUI = 0x40,
        NotAutomatic = 0x80,
        SampleRate = 0x100,  // the range is in multiples of the sample rate
        SideChain = 0x200,
        Optional = 0x400,
        // Ports that the host itself sets or reads.
        Latency = 0x800,
        Enabled = 0x1000,
        Tempo = 0x2000,
        FreeWheeling = 0x4000,
        HostDriven = Latency | Enabled | Tempo | FreeWheeling,
        // Messages that an atom port supports.
        TakesMidi = 0x10000,
        TakesPosition = 0x20000,
        TakesPatches = 0x40000,
    };
    struct Point {
        float value = 0;
        std::string label;
    };

    std::string symbol;
    std::string name;
    std::string group;
    std::string unit;
    Kind kind = Kind::Other;
    uint32_t flags = 0;
    float minimum = 0;
    float maximum = 1;
    float initial = 0;
    uint32_t minimumSize = 0;   // for atom ports: minimum buffer size in bytes
    std::vector<Point> points;  // sorted by value

    bool has(Flag flag) const { return flags & flag; }
    bool isInput() const { return has(Input); }
};

// A property for the path of a file, such as a sample.
struct FileProperty {
    std::string uri;
    std::string name;
};

enum class Kind : uint8_t { None, Instrument, Effect };

struct PlugIn {
    std::string uri;
    std::string name;
    std::string maker;
    std::string bundle;         // path of its bundle folder
    bool hasOwnWindow = false;  // has a window that can be embedded
    bool hasDefaultState = false;
    std::vector<std::string> classes;  // URIs
    std::vector<std::string> requiredFeatures;
    std::vector<std::string> replaces;  // URIs of older plug-ins that it replaces
    std::vector<FileProperty> files;
    std::vector<Port> ports;

    // None if the plug-in neither plays notes nor processes audio, and so is not offered.
    Kind kind() const;
    // What it does, in words that musicians use, such as "Reverb": from its classes, else from its name. "Other" if
    // neither tells.
    std::string category() const;
    // True for a reverb or delay that returns none of the sound that goes in, as it is meant for sends.
    bool isForSends() const;
    // Why this program cannot run the plug-in; empty if it can.
    std::string obstacle() const;
    // A code that identifies the plug-in in saved data: see PnPlugInRecord::typeCode.
    uint32_t subtype() const { return subtypeOf(uri); }
    static uint32_t subtypeOf(const std::string& uri);
};

constexpr uint32_t kInstrumentType = bytes::fourCC("inst");
constexpr uint32_t kEffectType = bytes::fourCC("efct");
constexpr uint32_t kMaker = bytes::fourCC("LV2 ");

// A preset. Its settings are in its own bundle, which can differ from the plug-in's.
struct Preset {
    std::string plugIn;
    std::string uri;
    std::string name;
    std::string bundle;
};

struct BundleContents {
    std::vector<std::string> plugIns;  // URIs
    std::vector<Preset> presets;
};

// ---- Serialisation. Reading validates all data, and returns nullopt if they are damaged

void write(ByteWriter& to, const PlugIn& plugIn);
void write(ByteWriter& to, const BundleContents& contents);
std::optional<PlugIn> readPlugIn(ByteReader& from);
std::optional<BundleContents> readBundleContents(ByteReader& from);

void writeText(ByteWriter& to, const std::string& text);
std::string readText(ByteReader& from);

}  // namespace lv2
