// A plug-in as the host sees it: names, controls, settings and editor. Made by CDriver::NewPlug. All operations run on
// the host's thread. Control 0 is the bypass. What a plug-in does not replace answers what CPlugIn.cpp says.
//
// Texts are written into buffers of `size` bytes, the terminator included; such operations answer 0, or -1 for no text.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "kxaudioengine/Engine/Host/HostTypes.h"

class CFileRef;

// What CPlugIn::GetControlFlags says of a control.
enum ControlFlags : Long {
    kFlagStepped = 0x1,          // a switch or a choice, not a quantity
    kFlagHidden = 0x4,
    kFlagUnavailable = 0x20,     // this variant of the plug-in does not have it
    kFlagNotAutomatable = 0x40,  // does more than take a value
    kFlagMomentary = 0x100,      // a button that springs back
};

class CPlugIn {
public:
    using AutomationCallback = void (*)(void* refCon, Long control, TAutoCallbackHint hint);

    virtual ~CPlugIn() = default;

    virtual Long PlugName(short size, char* name);
    virtual Long PlugMenuName(short size, char* name);

    // Facts about the plug-in by number, see PlugInfoSelector. Facts that are texts come from PlugInfoText.
    virtual Long PlugInfo(short selector);
    virtual std::string PlugInfoText(short selector);

    // Controls. Values run from 0 to the control's limit.
    virtual Long GetControlName(short control, short size, char* name);
    std::optional<std::string> CopyControlName(short control);
    virtual Long GetControlPath(short control, short size, char* path);
    virtual Long GetControlValueString(short control, Long value, short size, char* text);
    virtual Long GetControlValueFromString(short control, const std::string& text, Long& value);
    virtual Long GetControlFlags(short control);
    virtual Long GetControlUnit(short control, short size, char* unit);
    std::optional<std::string> CopyControlUnitString(short control);
    virtual Long GetControlValueLimit(short control);
    virtual Long GetControlValueDefault(short control);
    virtual Long GetControlValue(short control);
    virtual Long SetControlValue(short control, Long value);
    // The same at a position of the time line; -1 when that is not possible.
    virtual Long SetControlValueAuto(short control, Long value, Long time);
    virtual Long SetProcessQuality(EProcessQuality quality);

    // Settings. GetSettings answers their size and, with a buffer, writes them.
    virtual Long GetFactorySettingName(int index, short size, char* name);
    std::optional<std::string> CopyFactorySettingName(int index);
    virtual Long GetProgram();
    virtual Long SetProgram(Long program);
    virtual Long GetSettings(void* settings);
    virtual Long SetSettings(const void* settings, Long size, Long mode);
    virtual Long SettingsCompatible(const void* settings);

    // Editor. A view is a KxDSPEditor, which stays the plug-in's; a data source is a KxDSPDataSource.
    virtual const char* GetEditorName(Long index);
    virtual void* MakeEditorNSView(Long kind, TGroupID group);
    virtual void CloseEditor();
    virtual void UsingExternalEditor(bool external);
    virtual Long ExtParsVisibilityChange(bool visible);
    virtual void* MakeViewDataSource(int kind);
    virtual Long BlitMiniGraphic(Long left, Long top, Long width, Long height, void* target);
    virtual Long GetXYPath(Long kind, Long& count, float** x, float** y);

    // The stream that the plug-in hears beside its own signal.
    virtual Long SetSideChain(short kind, short index, short option);
    // Whom the plug-in tells of controls that it, or its editor, has changed. Set before it plays; called on any thread.
    virtual void SetAutomationCallBack(AutomationCallback callback, void* refCon);

    // Adds the files that the plug-in uses, or that stored settings name.
    virtual Long GetUsedFiles(std::vector<CFileRef>& files);
    virtual Long GetUsedFiles(const void* settings, Long size, std::vector<CFileRef>& files);
    virtual Long SetUsedFiles(const std::vector<CFileRef>& files);

    // Configurations: how many buses each has on its input or output side, and their formats.
    virtual Long GetNumBuses(Long configuration, Long ofInput);
    virtual Long GetBusFormat(Long configuration, Long ofInput, Long bus);

    virtual void SetChannelBypass(TChannelID channel, int bypassed);
    virtual Long GetChannelBypass(TChannelID channel);
    virtual void SetChannelGroup(TChannelID channel, TGroupID group);
    virtual TGroupID GetChannelGroup(TChannelID channel);

protected:
    CPlugIn() = default;
    CPlugIn(const CPlugIn&) = delete;
    CPlugIn& operator=(const CPlugIn&) = delete;
};

enum PlugInfoSelector : short {
    kInfoTypeCode = 513,
    kInfoMakerCode = 514,
    kInfoControlCount = 515,
    kInfoHasEditor = 517,
    kInfoIsInstrument = 519,
    kInfoCategory = 521,       // a text
    kInfoLatency = 522,        // frames
    kInfoAlwaysRuns = 523,     // needs to be processed without a pause
    kInfoStillSounds = 524,
    kInfoFileName = 525,       // a text
    kInfoNeedsLiveLevel = 528,
    kInfoSoftExpression = 541,  // a controller reset sets expression to 90, not 127
    kInfoNumConfigurations = 542,
    kInfoFlags = 555           // PlugFlags
};
