/*
 * Starts the first program of a table that is installed, with an option for the chosen direction
 * if the table has one. Each call searches again, so a program that was installed meanwhile is
 * found.
 */
#include "corvina/Source/Controllers/Preferences/AudioMIDISetup.h"

#include <QProcess>
#include <QStandardPaths>
#include <algorithm>

#include "platform/audio/AudioEvents.h"
#include "platform/base/Log.h"

namespace {

struct Tool {
    const char* program;
    // Null means that the program starts without arguments.
    const char* outputOption = nullptr;
    const char* inputOption = nullptr;
};

// In order of preference.
constexpr Tool tools[] {
    {"qjackctl"},
    {"qpwgraph"},
    {"helvum"},
    {"patchance"},
    {"pavucontrol", "--tab=3", "--tab=4"},
    {"pavucontrol-qt", "--tab=3", "--tab=4"},
    {"gnome-control-center", "sound", "sound"},
    {"systemsettings", "kcm_pulseaudio", "kcm_pulseaudio"},
};

const Tool* installedTool()
{
    // The first match wins: with both helvum and pavucontrol installed, helvum starts.
    const auto found = std::ranges::find_if(
        tools, [](const Tool& tool) { return !QStandardPaths::findExecutable(tool.program).isEmpty(); });
    return found == std::end(tools) ? nullptr : found;
}

}  // namespace

bool hasAudioMIDISetup() { return installedTool(); }

void openAudioMIDISetup(AudioSide side)
{
    const auto* tool = installedTool();
    if (!tool)
        return;
    const char* option = side == AudioSide::Input ? tool->inputOption : tool->outputOption;
    // Detached, so the program keeps running when this one quits.
    if (!QProcess::startDetached(tool->program, option ? QStringList(option) : QStringList()))
        logMessage("Cannot open %s.", tool->program);
}
