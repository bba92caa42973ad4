// Interface to an optional third-party extension for instruments: it receives a sampler's MIDI events and returns the
// events to play. Each instrument that uses it has a handle; its state is stored in the instrument file.
//
// The extension is the shared library "VSL.bundle" in the machine's support folder. Its function GetOVT_VSL_Interface
// returns the table below.
#pragma once

#include <atomic>
#include <cstdint>

inline namespace kxaudioengine {

struct OVTMidiEvent {
    int32_t time = 0;
    uint8_t status = 0;
    uint8_t data1 = 0;
    uint8_t data2 = 0;
};

struct VSLInterface {
    static constexpr int32_t kVersion = 258;
    using Return = void (*)(void* client, const OVTMidiEvent* event);

    int32_t version;
    void* (*VSLCreate)(void* client, int32_t sampleRate, Return callback);
    void (*VSLDispose)(void* handle);
    void (*VSLSetClient)(void* handle, void* client, int32_t sampleRate, Return callback);
    void* (*VSLGetClient)(void* handle);
    void (*VSLEvent)(void* handle, const OVTMidiEvent* event);  // this and the next are called on the real-time thread
    void (*VSLProcess)(void* handle, int32_t firstFrame, int32_t frames);
    void (*VSLSetMode)(void* handle, int32_t mode);
    void (*VSLSetState)(void* handle, const void* state, int32_t length);
    int32_t (*VSLGetState)(void* handle, void* state);  // returns the length; `state` may be null
};

}  // namespace kxaudioengine

// Null if the extension is not loaded.
extern std::atomic<const VSLInterface*> gVSL_Interface;

// Loads the extension, unless it is already loaded. Only an administrator can install one: a library of sounds that the
// user has unpacked into his own folder could hold anybody's code. Host thread.
void InitVSL();

// The sample rate passed to a handle while no sampler plays its instrument.
constexpr int32_t kVSLRateWithoutClient = 44100;
inline void VSLReturnNothing(void*, const OVTMidiEvent*) {}
