#include "corvina/Source/Patchlist/Browser/Targets/ActionTargets.h"

#include <algorithm>

#include "corvina/Source/Mappings/Actions/WsAction.h"
#include "corvina/Source/Patchlist/Browser/Targets/TargetTags.h"
#include "corvina/Source/Patchlist/Browser/WsBrowserKorvanScriptItem.h"
#include "resources/KxResources/KxResources.h"

namespace {

using enum WsAction;

struct ActionRow {
    WsAction action;
    const char* title;
    const char* icon;
    // Null if it is the same as the title.
    const char* displayName = nullptr;
    const char* displayIcon = nullptr;
};

// In the order of the rows. The folder of scripts comes last.
constexpr ActionRow actionRows[] {
    {TenPatchesBack, QT_TRANSLATE_NOOP("ActionTargets", "-10 Patches"), "Icon_Patch_Minus10"},
    {PreviousPatch, QT_TRANSLATE_NOOP("ActionTargets", "Prev Patch"), "Icon_Patch_Previous"},
    {CurrentPatch, QT_TRANSLATE_NOOP("ActionTargets", "Current Patch"), "Icon_CurrentPatch"},
    {CurrentPatchNumber, QT_TRANSLATE_NOOP("ActionTargets", "Current Patch Number"), "Icon_CurrentPatchNumber"},
    {CurrentProgramNumber, QT_TRANSLATE_NOOP("ActionTargets", "Current Program Number"), "Icon_CurrentProgramNumber"},
    {NextPatch, QT_TRANSLATE_NOOP("ActionTargets", "Next Patch"), "Icon_Patch_Next"},
    {TenPatchesOn, QT_TRANSLATE_NOOP("ActionTargets", "+10 Patches"), "Icon_Patch_Plus10"},
    {PreviousSet, QT_TRANSLATE_NOOP("ActionTargets", "Prev Set"), "Icon_Set_Previous"},
    {CurrentSet, QT_TRANSLATE_NOOP("ActionTargets", "Current Set"), "Icon_CurrentSet"},
    {NextSet, QT_TRANSLATE_NOOP("ActionTargets", "Next Set"), "Icon_Set_Next"},
    {Concert, QT_TRANSLATE_NOOP("ActionTargets", "Concert"), "Icon_Concert"},
    {Tuner, QT_TRANSLATE_NOOP("ActionTargets", "Tuner"), "Icon_Tuner"},
    {MasterTune, QT_TRANSLATE_NOOP("ActionTargets", "Master Tuning"), "Icon_MasterTuning", nullptr, "Icon_Tuner"},
    {MasterMute, QT_TRANSLATE_NOOP("ActionTargets", "Master Mute"), "Icon_MasterMute"},
    {TapTempo, QT_TRANSLATE_NOOP("ActionTargets", "Tap Tempo"), "Icon_TapTempo"},
    {Metronome, QT_TRANSLATE_NOOP("ActionTargets", "Metronome"), "Icon_Metronome"},
    {MIDIBeatClock, QT_TRANSLATE_NOOP("ActionTargets", "MIDI Beat Clock"), "Icon_BeatClock",
        QT_TRANSLATE_NOOP("ActionTargets", "Beat Clock"), "Icon_TapTempo"},
    {BeatCount, QT_TRANSLATE_NOOP("ActionTargets", "Beat Count"), "Icon_SongClock",
        QT_TRANSLATE_NOOP("ActionTargets", "Song Clock"), "Icon_TapTempo"},
    {MIDIDisplay, QT_TRANSLATE_NOOP("ActionTargets", "MIDI Display"), "Icon_MIDI_Display", nullptr, "Icon_MIDI_Event"},
    {Panic, QT_TRANSLATE_NOOP("ActionTargets", "Panic"), "Icon_Panic"},
    {CPULoad, QT_TRANSLATE_NOOP("ActionTargets", "CPU Load"), "Icon_CPU_Load"},
    {Record, QT_TRANSLATE_NOOP("ActionTargets", "Record"), "Icon_Record"},
    {PlayStop, QT_TRANSLATE_NOOP("ActionTargets", "Play/Stop"), "Icon_PlayStop"},
    {Play, QT_TRANSLATE_NOOP("ActionTargets", "Play"), "Icon_Play", nullptr, "Icon_PlayStop"},
    {Stop, QT_TRANSLATE_NOOP("ActionTargets", "Stop"), "Icon_Stop", nullptr, "Icon_PlayStop"},
    {Continue, QT_TRANSLATE_NOOP("ActionTargets", "Continue"), "Icon_Continue", nullptr, "Icon_PlayStop"},
    {ResetCompare, QT_TRANSLATE_NOOP("ActionTargets", "Reset/Compare Patch"), "Icon_ResetCompare"},
    {CurrentTime, QT_TRANSLATE_NOOP("ActionTargets", "Current Time"), "Icon_CurrentTime"},
    {Script, QT_TRANSLATE_NOOP("ActionTargets", "KorvanScript"), "Icon_KorvanScript_Folder"},
};

QString translated(const char* text) { return QCoreApplication::translate("ActionTargets", text); }

}  // namespace

WsBrowserItems WsBrowserActionsParentItem::childrenAtIndex(int)
{
    WsBrowserItems items;
    for (const auto& row : actionRows) {
        const auto title = translated(row.title);
        const int tag = targetTags::firstAction + int(row.action);
        const auto icon = PelionImageFromName(row.icon);
        if (row.action == Script)
            items.append(std::make_shared<WsBrowserKorvanScriptItem>(parent(), title, tag, icon));
        else
            items.append(std::make_shared<WsBrowserItem>(parent(), title, tag, icon));
    }
    return items;
}

bool WsBrowserActionsParentItem::mayHoldTagAtIndex(int tag, int)
{
    return tag >= targetTags::firstAction && tag <= targetTags::lastAction;
}

ActionDisplay displayOfAction(int action)
{
    const auto* row = std::ranges::find(actionRows, WsAction(action), &ActionRow::action);
    if (row == std::end(actionRows))
        return {};
    return {translated(row->displayName ? row->displayName : row->title),
        PelionImageFromName(row->displayIcon ? row->displayIcon : row->icon)};
}
