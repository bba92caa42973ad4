/*
 * Builds the lists behind the port and channel menus. Each list starts with fixed items, and
 * addPorts() goes through the engine's ports and appends those that pass the caller's condition.
 * The titles and the port lookup both follow the list's order, so an index means the same in
 * either.
 */
#include "corvina/Source/Workspace/Controls/Inspectors/MIDIPortChoices.h"

#include <QCoreApplication>
#include <algorithm>

#include "corvina/Source/Engine/WsMIDIPorts.h"
#include "corvina/Source/Mixer/Views/WsMIDISourceController.h"

namespace {

QString tr(const char* text) { return QCoreApplication::translate("MIDIPortChoices", text); }

// Adds the ports for which `isOffered` returns true, below a separator. Offline ports cannot be chosen.
template <typename Condition>
void addPorts(MIDIPortChoices& choices, Condition isOffered)
{
    const auto fixedCount = choices.size();
    WsMIDIPortReference port;
    // The reference for all ports is skipped here, because a menu that offers it has a fixed item
    // for it.
    for (int32_t slot = 0; WsMIDIGetPortAtIndex(slot, &port); ++slot)
        if (port != WsMIDIPortReference::all() && isOffered(port))
            choices.append({(WsMIDIPortIsOffline(port) ? "-" : "") + WsMIDIPortDisplayName(port), port});
    // Inserted afterwards, so a menu without ports does not end in a separator. With three fixed
    // items it gets index 3 and the first port index 4.
    if (choices.size() > fixedCount)
        choices.insert(fixedCount, {"-"});
}

}  // namespace

MIDIPortChoices inputPortChoices()
{
    MIDIPortChoices choices {
        {'!' + tr("Multiple Selected")},
        {'!' + tr("Unassigned"), WsMIDIPortReference::none()},
        {tr("All"), WsMIDIPortReference::all()},
    };
    addPorts(choices, [](WsMIDIPortReference port) { return WsMIDIPortIsSource(port); });
    return choices;
}

MIDIPortChoices feedbackPortChoices(WsMIDIPortReference input)
{
    MIDIPortChoices choices {
        {'!' + tr("Multiple Selected")},
        {tr("None"), WsMIDIPortReference::none()},
    };
    // Neither of these is a single device whose outputs could be matched.
    if (input == WsMIDIPortReference::all() || input == WsMIDIPortReference::none())
        return choices;
    const auto model = WsMIDIPortModel(input);
    const auto name = WsMIDIPortDisplayName(input);
    addPorts(choices, [&](WsMIDIPortReference port) {
        // Ports without a model are matched by display name instead, as two empty models would
        // prove nothing.
        const bool isSameDevice =
            model.isEmpty() ? WsMIDIPortDisplayName(port) == name : WsMIDIPortModel(port) == model;
        return !WsMIDIPortIsSource(port) && isSameDevice;
    });
    return choices;
}

QStringList titlesOf(const MIDIPortChoices& choices)
{
    QStringList titles;
    for (const auto& choice : choices)
        titles.append(choice.title);
    return titles;
}

int indexOfPort(const MIDIPortChoices& choices, WsMIDIPortReference port)
{
    // Items without a port hold nullopt, which never equals a port, so separators and "Multiple
    // Selected" are not found.
    const auto found = std::ranges::find(choices, std::optional(port), &MIDIPortChoice::port);
    return found == choices.end() ? -1 : int(found - choices.begin());
}

QStringList channelTitles(int first, WsMIDIPortReference port)
{
    constexpr int last = 16;
    QStringList titles;
    // Starting at -1 gives 18 titles, and channel 5 is then at index 6.
    for (int channel = first; channel <= last; ++channel)
        titles.append(channel < 0 ? tr("Unassigned")
                                  : WsMIDISourceController::nameForMIDIChannelAbbreviatePort(channel, false, port));
    return titles;
}
