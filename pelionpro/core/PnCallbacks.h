// Callbacks from the engine framework to the program. There is one callback of each kind per document; an empty
// function removes it. All are called on the main thread, most of them from PnApplicationIdle. PnDocumentDelete removes
// the callbacks of its document.
#pragma once

#include <functional>
#include <span>
#include <string>

#include "pelionpro/core/PnTypes.h"

// ---- For the whole program

// Translates the key of an alert text to the text to show.
void PnApplicationRegisterAlertCallback(std::function<std::string(const std::string& key)> alert);
// A recursive lock that the framework holds while it changes strips, plug-ins and routing.
void PnApplicationRegisterMIDILocks(std::function<void()> lock, std::function<void()> unlock);

// ---- For a document

// Return a strip's name: for the title of its plug-in windows, and for lists of strips (empty: not listed).
using PnNameCallback = std::function<std::string(int32_t instance)>;
void PnApplicationRegisterPluginWindowTitleCallback(PNDOCUMENT document, PnNameCallback title);
void PnApplicationRegisterChannelStripNameCallback(PNDOCUMENT document, PnNameCallback name);

// Progress of opening a project; called at most 20 times a second.
struct PnProgress;
double PnApplication_GetProgressValue(const PnProgress& progress);  // 0 to 100
std::string PnApplication_GetProgressText(const PnProgress& progress);
void PnApplicationRegisterDocumentStartupTextCallback(
    PNDOCUMENT document, std::function<void(const PnProgress& progress)> show);

// Progress of copying a project's files; only called if that takes a while.
void PnApplicationRegisterProgressCallback(
    PNDOCUMENT document, std::function<void(const PnProgress& progress)> show);

// Devices have been added, or the engine has switched devices.
void PnApplicationRegisterAudioDeviceAddedCallback(PNDOCUMENT document, std::function<void()> added);
// No device is left. Never called, as there is always the null device.
void PnApplicationRegisterAudioDeviceRemovedCallback(PNDOCUMENT document, std::function<void()> removed);

// The engine has restarted and recreated all plug-ins.
void PnApplicationRegisterPlugInsReloadedCallback(PNDOCUMENT document, std::function<void()> reloaded);

void PnApplicationRegisterTempoCallback(PNDOCUMENT document, std::function<void(double bpm)> changed);

// The transport or a song has started or stopped; `isPlaying` is the transport's state.
void PnApplicationRegisterPlayStopCallback(PNDOCUMENT document, std::function<void(bool isPlaying)> changed);

// A plug-in or its editor has changed a parameter. Changes by the program or by events are not reported here. A
// negative index is not a parameter, but a request of the plug-in to the program.
struct PnParameterChange {
    enum Hint : int32_t {
        Touched,       // by the user
        Moved,         // by the plug-in itself
        Reconfigured,  // the list of parameters has changed
    };
    int32_t instance = 0;
    int32_t slot = 0;
    int32_t index = 0;
    int32_t value = 0;
    Hint hint = Touched;
};
void PnApplicationRegisterPluginUIParameterchangeCallback(
    PNDOCUMENT document, std::function<void(const PnParameterChange& change)> changed);
// Called by editors to report changes. Thread-safe.
void PnPlugInDidChangeParameter(PNDOCUMENT document, const PnParameterChange& change);

// Values of strips that were changed by events (see PnSendCorvinaEvent); each is reported once.
struct PnStripChange {
    int32_t instance = 0;
    int32_t slot = 0;   // -1: the strip's own values, see PnStripGetParam
    int32_t index = 0;
    friend auto operator<=>(const PnStripChange&, const PnStripChange&) = default;
};
// Special index: the total delay of the strip's plug-ins has changed.
constexpr int32_t kPnDelayChanged = -1;
void PnApplicationRegisterStripChangeCallback(
    PNDOCUMENT document, std::function<void(std::span<const PnStripChange> changes)> changed);
