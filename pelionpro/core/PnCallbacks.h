// What the engine framework asks and tells the program: one callable for each kind and document, an empty one takes it
// away. All are called on the main thread, most of them from within PnApplicationIdle. PnDocumentDelete forgets those
// of its document.
#pragma once

#include <functional>
#include <span>
#include <string>

#include "pelionpro/core/PnTypes.h"

// ---- For the whole program

// Gets the key of a text that is about to be shown, and answers the text.
void PnApplicationRegisterAlertCallback(std::function<std::string(const std::string& key)> alert);
// A recursive lock that is held while strips, plug-ins and routings change.
void PnApplicationRegisterMIDILocks(std::function<void()> lock, std::function<void()> unlock);

// ---- For a document

// A strip's name: in the title of its plug-in windows, and where strips are listed (empty: not listed).
using PnNameCallback = std::function<std::string(int32_t instance)>;
void PnApplicationRegisterPluginWindowTitleCallback(PNDOCUMENT document, PnNameCallback title);
void PnApplicationRegisterChannelStripNameCallback(PNDOCUMENT document, PnNameCallback name);

// How opening a project goes on, at most 20 times a second.
struct PnProgress;
double PnApplication_GetProgressValue(const PnProgress& progress);  // 0 to 100
std::string PnApplication_GetProgressText(const PnProgress& progress);
void PnApplicationRegisterDocumentStartupTextCallback(
    PNDOCUMENT document, std::function<void(const PnProgress& progress)> show);

// How copying the files of a project goes on, when it takes longer than a moment.
void PnApplicationRegisterProgressCallback(
    PNDOCUMENT document, std::function<void(const PnProgress& progress)> show);

// Devices have come, or the engine now plays on other ones.
void PnApplicationRegisterAudioDeviceAddedCallback(PNDOCUMENT document, std::function<void()> added);
// No device is left to play on. As there is always one on a clock, this does not happen.
void PnApplicationRegisterAudioDeviceRemovedCallback(PNDOCUMENT document, std::function<void()> removed);

// The engine has started again, and has made all plug-ins anew.
void PnApplicationRegisterPlugInsReloadedCallback(PNDOCUMENT document, std::function<void()> reloaded);

void PnApplicationRegisterTempoCallback(PNDOCUMENT document, std::function<void(double bpm)> changed);

// The transport has started or stopped.
void PnApplicationRegisterPlayStopCallback(PNDOCUMENT document, std::function<void(bool isPlaying)> changed);

// A plug-in or its editor has changed a parameter. What the program or an event sets is not reported here. An index
// below 0 is no parameter, but something that the plug-in asks of the program.
struct PnParameterChange {
    enum Hint : int32_t {
        Touched,       // by the user
        Moved,         // by the plug-in itself
        Reconfigured,  // it has other parameters now
    };
    int32_t instance = 0;
    int32_t slot = 0;
    int32_t index = 0;
    int32_t value = 0;
    Hint hint = Touched;
};
void PnApplicationRegisterPluginUIParameterchangeCallback(
    PNDOCUMENT document, std::function<void(const PnParameterChange& change)> changed);
// How editors report that. Any thread.
void PnPlugInDidChangeParameter(PNDOCUMENT document, const PnParameterChange& change);

// The values of strips that events have changed (see PnSendCorvinaEvent), each named once.
struct PnStripChange {
    int32_t instance = 0;
    int32_t slot = 0;   // -1: the strip's own values, see PnStripGetParam
    int32_t index = 0;
    friend auto operator<=>(const PnStripChange&, const PnStripChange&) = default;
};
// The index of a change that says: the plug-ins of the strip have another delay now.
constexpr int32_t kPnDelayChanged = -1;
void PnApplicationRegisterStripChangeCallback(
    PNDOCUMENT document, std::function<void(std::span<const PnStripChange> changes)> changed);
