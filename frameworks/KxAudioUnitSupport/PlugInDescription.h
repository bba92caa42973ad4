// What is known of an installed LV2 plug-in without loading its code: plain data, as Remotehost sends it and the cache
// keeps it.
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
        SampleRate = 0x100,  // the range is to be multiplied by the rate
        SideChain = 0x200,
        Optional = 0x400,
        // What the host drives or reads itself.
        Latency = 0x800,
        Enabled = 0x1000,
        Tempo = 0x2000,
        FreeWheeling = 0x4000,
        // What an atom port understands.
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
    uint32_t minimumSize = 0;   // of an atom port's buffer, in bytes
    std::vector<Point> points;  // in the order of their values

    bool has(Flag flag) const { return flags & flag; }
    bool isInput() const { return has(Input); }
};

// A property that holds the path of a file, such as a sample.
struct FileProperty {
    std::string uri;
    std::string name;
};

enum class Kind : uint8_t { None, Instrument, Effect };

struct PlugIn {
    std::string uri;
    std::string name;
    std::string maker;
    std::string bundle;         // the path of its folder
    bool isOfInstrumentClass = false;
    bool hasOwnWindow = false;  // one that can be embedded here
    bool hasDefaultState = false;
    std::vector<std::string> requiredFeatures;
    std::vector<std::string> replaces;  // the URIs of older plug-ins
    std::vector<FileProperty> files;
    std::vector<Port> ports;

    // None for what cannot be offered: it neither plays notes nor works on sound.
    Kind kind() const;
    // Why this program cannot run it, or nothing.
    std::string obstacle() const;
    // By which a plug-in is found again: see the two codes of PnPlugInRecord.
    uint32_t subtype() const { return subtypeOf(uri); }
    static uint32_t subtypeOf(const std::string& uri);
};

constexpr uint32_t kInstrumentType = bytes::fourCC("inst");
constexpr uint32_t kEffectType = bytes::fourCC("efct");
constexpr uint32_t kMaker = bytes::fourCC("LV2 ");

// A preset's settings stand in its bundle, which need not be the plug-in's.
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

// ---- As bytes. Reading checks everything, and returns nothing for damaged ones

void write(ByteWriter& to, const PlugIn& plugIn);
void write(ByteWriter& to, const BundleContents& contents);
std::optional<PlugIn> readPlugIn(ByteReader& from);
std::optional<BundleContents> readBundleContents(ByteReader& from);

void writeText(ByteWriter& to, const std::string& text);
std::string readText(ByteReader& from);

}  // namespace lv2
