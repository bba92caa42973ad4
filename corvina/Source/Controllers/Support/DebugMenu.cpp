/*
 * Builds the menu from nested lists that pair a title with the name of a command, and has
 * Commands::menu turn them into a QMenu for the given window. The two submenus are separate lists,
 * made first and then copied into the main one. Afterwards the menu gets its icon, and two
 * connections take the title away while the menu is open and put it back when it closes.
 */
#include "corvina/Source/Controllers/Support/DebugMenu.h"

#include <QMenu>

#include "platform/model/application/Picture.h"
#include "platform/ui/Commands.h"

// The items are not translated, like the log that they write to.
QMenu* setupDebugMenu(QWidget* window)
{
    // The second string names a slot of DebugCommands. It is plain text, so renaming a slot there
    // without changing it here still compiles.
    const std::vector<MenuItem> currentPatch {
        {"Print Signal Flow Channels", "dumpSignalFlowChannels"},
        {},
        {"Print Keyboard Layers Map", "dumpKeyboardLayersMap"},
        {"Print Unused Keyboard Ranges", "dumpUnusedKeyboardRanges"},
        {"Print Effective Keyboard Layers Map", "dumpEffectiveKeyboardLayersMap"},
        {"Print Effective Unused Keyboard Ranges", "dumpEffectiveUnusedKeyboardRanges"},
        {},
        {"Print Parameter Mappings", "dumpParameterMap"},
        {"Print Effective Parameter Mappings", "dumpEffectiveParameterMap"},
        {},
        {"Print Plug-in Mappings", "dumpPluginMap"},
    };
    // These four slots switch a setting on or off, while the other commands of the menu print,
    // show or export something.
    const std::vector<MenuItem> notifications {
        {"All Notifications", "toggleAllNotifications"},
        {"AppKit Notifications", "toggleAllAppKitNotifications"},
        {"Register Notifications", "toggleRegisterNotifications"},
        {"Post Notifications", "togglePostNotifications"},
    };
    // Entries with a submenu name their fields, which leaves the command between title and items
    // empty. The lists above are copied in here, so they have to be complete by this point.
    const std::vector<MenuItem> items {
        {"Show MIDI Ports", "dumpMidiPorts"},
        {"Load MIDI File...", "openMIDIFile"},
        {"Save as MIDI File...", "saveMIDIFile"},
        {"Print ReWire Info...", "dumpReWireInfo"},
        {},
        {"Print Hardware Mappings", "dumphardwareAssignments"},
        {"Print Hardware Controllers", "dumpHardwareControllers"},
        {"Print MIDI Routing", "dumpMIDIRouting"},
        {},
        {"Print Concert Hierarchy", "dumpConcert"},
        {.title = "Current Patch", .items = currentPatch},
        {},
        {"Print Mixer State", "dumpMixerModel"},
        {"Print Tracks", "dumpChannelsAndPlugins"},
        {"Show Plug-in Usage", "dumpPlugins"},
        {"Show Tuner Channel (Unstable)", "showTunerChannel"},
        {"Show Input Channels", "showInputChannels"},
        {"Show Bus Channels", "showBusChannels"},
        {"Audit Signal Flow", "auditSignalFlow"},
        {"Simulate Feedback", "simulateFeedback"},
        {},
        {"Export Plug-in Info", "exportPlugInInfo"},
        {"Export Pelion Song", "exportPelionSong"},
        {},
        {"Print View Items", "dumpViewItems"},
        {"Print Positions of View Items", "dumpObjectPositions"},
        {"Print Keyboard Identities", "dumpKeyboardIdentities"},
        {"Print OpenGL Extensions", "dumpOpenGLExtensions"},
        {},
        {.title = "Debug Notifications", .items = notifications},
    };
    // Kept in a variable because the title is needed again each time the menu closes. The second
    // lambda below holds its own copy, as this one ends with the function.
    const QString title = "Debug";
    auto* menu = Commands::menu(title, items, window);
    // In the menu bar, the icon replaces the title. But while the menu is open, the style draws the title over it.
    menu->setIcon(Picture::named("Debug").icon());
    // The menu is also the context object of both connections, so they end with it and the
    // captured pointer can't outlive it.
    QObject::connect(menu, &QMenu::aboutToShow, menu, [menu] { menu->setTitle({}); });
    QObject::connect(menu, &QMenu::aboutToHide, menu, [menu, title] { menu->setTitle(title); });
    return menu;
}
