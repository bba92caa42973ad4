// The host's interface to a plug-in: names, controls, settings and editor. Created by CDriver::NewPlug. Host thread
// only. Control 0 is the bypass. CPlugIn.cpp has the default implementations.
//
// Strings are written into buffers of `size` bytes, including the terminator; such functions return 0, or -1 if there
// is no text.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "frameworks/KxDSP/ControlFlags.h"
#include "frameworks/KxDSP/PlugInfo.h"
#include "kxaudioengine/Engine/Host/HostTypes.h"

class CFileRef;

class CPlugIn {
public:
    using AutomationCallback = void (*)(void* refCon, Long control, TAutoCallbackHint hint);

    virtual ~CPlugIn() = default;

    virtual Long PlugName(short size, char* name);
    virtual Long PlugMenuName(short size, char* name);

    // Properties of the plug-in, see PlugInfoSelector. PlugInfoText returns those that are strings.
    virtual Long PlugInfo(short selector);
    virtual std::string PlugInfoText(short selector);

    // Controls. Values range from 0 to the control's limit.
    virtual Long GetControlName(short control, short size, char* name);
    virtual Long GetControlPath(short control, short size, char* path);
    virtual Long GetControlValueString(short control, Long value, short size, char* text);
    virtual Long GetControlValueFromString(short control, const std::string& text, Long& value);
    virtual Long GetControlFlags(short control);  // see ControlFlag
    virtual Long GetControlUnit(short control, short size, char* unit);
    virtual Long GetControlValueLimit(short control);
    virtual Long GetControlValueDefault(short control);
    virtual Long GetControlValue(short control);
    virtual Long SetControlValue(short control, Long value);

    // Settings. GetSettings returns their size and, if given a buffer, writes them.
    virtual Long GetFactorySettingName(int index, short size, char* name);
    std::optional<std::string> CopyFactorySettingName(int index);
    virtual Long GetProgram();
    virtual Long SetProgram(Long program);
    virtual Long GetSettings(void* settings);
    virtual Long SetSettings(const void* settings, Long size, Long mode);
    virtual Long SettingsCompatible(const void* settings);

    // Editor. A view is a KxDSPEditor, owned by the plug-in; a data source is a KxDSPDataSource.
    virtual void* MakeEditorNSView(Long kind, TGroupID group);
    virtual void CloseEditor();
    virtual void* MakeViewDataSource(int kind);
    virtual Long GetXYPath(Long kind, Long& count, float** x, float** y);

    // Sets the callback for controls that the plug-in or its editor has changed. Set it before processing starts; it is
    // called on any thread.
    virtual void SetAutomationCallBack(AutomationCallback callback, void* refCon);

    // Append the files that the plug-in uses, or that saved settings refer to.
    virtual Long GetUsedFiles(std::vector<CFileRef>& files);
    virtual Long GetUsedFiles(const void* settings, Long size, std::vector<CFileRef>& files);
    virtual Long SetUsedFiles(const std::vector<CFileRef>& files);

    // Bus configurations: the number of input or output buses of each, and their formats.
    virtual Long GetNumBuses(Long configuration, Long ofInput);
    virtual Long GetBusFormat(Long configuration, Long ofInput, Long bus);

    virtual void SetChannelBypass(TChannelID channel, int bypassed);
    virtual Long GetChannelBypass(TChannelID channel);
    virtual void SetChannelGroup(TChannelID channel, TGroupID group);
    virtual TGroupID GetChannelGroup(TChannelID channel);

    // ---- Offered: Corvina does not call these ----

    std::optional<std::string> CopyControlName(short control);
    std::optional<std::string> CopyControlUnitString(short control);
    // Schedules a new value for a position on the timeline; returns -1 if that is not possible.
    virtual Long SetControlValueAuto(short control, Long value, Long time);
    virtual Long SetProcessQuality(EProcessQuality quality);
    virtual const char* GetEditorName(Long index);
    virtual void UsingExternalEditor(bool external);
    virtual Long ExtParsVisibilityChange(bool visible);
    virtual Long BlitMiniGraphic(Long left, Long top, Long width, Long height, void* target);

    // Sets the stream that feeds the plug-in's side chain.
    virtual Long SetSideChain(short kind, short index, short option);

protected:
    CPlugIn() = default;
    CPlugIn(const CPlugIn&) = delete;
    CPlugIn& operator=(const CPlugIn&) = delete;
};
