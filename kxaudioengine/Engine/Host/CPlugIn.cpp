/*
 * Lets a plug-in implement just what it supports: the virtual functions here give neutral answers
 * and keep no state. Text functions still write a placeholder, so a caller that ignores the result
 * has something to show, while the result tells whether it counts as text. The Copy functions call
 * these virtual getters, so overriding a getter changes both forms.
 */
#include "kxaudioengine/Engine/Host/CPlugIn.h"

#include "kxaudioengine/Engine/Host/HostText.h"

namespace {

// Writes a default text, for plug-ins that do not provide one.
Long put(const char* text, short size, char* buffer, Long result)
{
    // The length that copyText returns is dropped. With a null buffer or a size below 1 nothing is
    // written, yet the caller still gets `result`.
    copyText(text, size, buffer);
    return result;
}

// Turns a getter's buffer and result into one value. Any result other than 0 discards what was
// written, so the default "-" of GetControlName becomes nullopt; an empty text with result 0 stays
// an empty string.
template <typename Get>
std::optional<std::string> textOrNone(Get get)
{
    char buffer[128] = {};
    if (get(short(127), buffer) != 0)
        return std::nullopt;
    // The getter is told 127 of the 128 bytes, and this ends the string even if an override leaves
    // out the terminator.
    buffer[127] = 0;
    return buffer;
}

}  // namespace

Long CPlugIn::PlugName(short size, char* name) { return put("", size, name, 0); }
Long CPlugIn::PlugMenuName(short size, char* name) { return put("", size, name, 0); }
Long CPlugIn::PlugInfo(short) { return 0; }
std::string CPlugIn::PlugInfoText(short) { return {}; }
Long CPlugIn::GetControlName(short, short size, char* name) { return put("-", size, name, -1); }
Long CPlugIn::GetControlPath(short, short size, char* path) { return put("", size, path, -1); }
Long CPlugIn::GetControlValueString(short, Long, short size, char* text) { return put("-", size, text, -1); }
Long CPlugIn::GetControlValueFromString(short, const std::string&, Long& value)
{
    // Gives the caller's variable a defined value outside the control range, even though the call
    // fails.
    value = -1;
    return -1;
}
Long CPlugIn::GetControlFlags(short) { return 0; }
Long CPlugIn::GetControlUnit(short control, short size, char* unit)
{
    // One character follows the U, a digit for controls 0 to 9: control 3 gives "U3". The result
    // is 0, so CopyControlUnitString returns this text.
    const char text[] = { 'U', char(48 + control), 0 };
    return put(text, size, unit, 0);
}
Long CPlugIn::GetControlValueLimit(short) { return 0; }
Long CPlugIn::GetControlValueDefault(short) { return -1; }
Long CPlugIn::GetControlValue(short) { return 0; }
Long CPlugIn::SetControlValue(short, Long) { return 0; }
Long CPlugIn::SetControlValueAuto(short, Long, Long) { return -1; }
Long CPlugIn::SetProcessQuality(EProcessQuality) { return -1; }
Long CPlugIn::GetFactorySettingName(int, short size, char* name) { return put("-", size, name, -1); }
Long CPlugIn::GetProgram() { return 0; }
Long CPlugIn::SetProgram(Long) { return 0; }
// Size 0 makes settingsOf return an empty vector without a second call.
Long CPlugIn::GetSettings(void*) { return 0; }
Long CPlugIn::SetSettings(const void*, Long, Long) { return 0; }
Long CPlugIn::SettingsCompatible(const void*) { return 0; }
const char* CPlugIn::GetEditorName(Long) { return nullptr; }
void* CPlugIn::MakeEditorNSView(Long, TGroupID) { return nullptr; }
void CPlugIn::CloseEditor() {}
void CPlugIn::UsingExternalEditor(bool) {}
Long CPlugIn::ExtParsVisibilityChange(bool) { return 0; }
void* CPlugIn::MakeViewDataSource(int) { return nullptr; }
Long CPlugIn::BlitMiniGraphic(Long, Long, Long, Long, void*) { return 0; }
Long CPlugIn::GetXYPath(Long, Long&, float**, float**) { return 0; }
Long CPlugIn::SetSideChain(short, short, short) { return 0; }
void CPlugIn::SetAutomationCallBack(AutomationCallback, void*) {}
Long CPlugIn::GetUsedFiles(std::vector<CFileRef>&) { return 0; }
Long CPlugIn::GetUsedFiles(const void*, Long, std::vector<CFileRef>&) { return 0; }
Long CPlugIn::SetUsedFiles(const std::vector<CFileRef>&) { return 0; }
Long CPlugIn::GetNumBuses(Long, Long) { return 0; }
Long CPlugIn::GetBusFormat(Long, Long, Long) { return 0; }
void CPlugIn::SetChannelBypass(TChannelID, int) {}
Long CPlugIn::GetChannelBypass(TChannelID) { return 0; }
void CPlugIn::SetChannelGroup(TChannelID, TGroupID) {}
TGroupID CPlugIn::GetChannelGroup(TChannelID) { return {}; }

std::optional<std::string> CPlugIn::CopyControlName(short control)
{
    return textOrNone([&](short size, char* buffer) { return GetControlName(control, size, buffer); });
}

std::optional<std::string> CPlugIn::CopyControlUnitString(short control)
{
    return textOrNone([&](short size, char* buffer) { return GetControlUnit(control, size, buffer); });
}

std::optional<std::string> CPlugIn::CopyFactorySettingName(int index)
{
    return textOrNone([&](short size, char* buffer) { return GetFactorySettingName(index, size, buffer); });
}
