// What each action is called, shows and does.
#pragma once

#include <span>

#include "corvina/Source/Engine/WsCorvinaEngine.h"
#include "corvina/Source/Mappings/Actions/WsActionParameterMapping.h"

// The state of the program from which the value of an action is read.
struct ActionScene {
    const WsActionParameterMapping& mapping;
    std::shared_ptr<WsCorvinaEngine> engine;
    std::shared_ptr<WsNodeEngine> current;  // or null

    const WsCorvinaConfiguration& configuration() const { return engine->corvinaConfiguration(); }
};

enum class ActionKind {
    Command,      // a press runs it, and lights its button for a moment
    RadioButton,  // a press runs it, and its button stays lit until another one is pressed, such as Play and Stop
    Switch,       // is on or off
    Value,        // a number that a knob sets
    NodeNumber,   // the number of a patch or set, whose range depends on the concert
};

// The defaults suit a command without a state.
struct ActionRow {
    // These functions run on any thread that is not real-time.
    struct Shown {
        int32_t min = 0;
        int32_t max = 1;
        uint32_t flags = 0;          // ControlFlag::ReadOnly for actions that only show something
        QLatin1StringView event {};  // the event after which the value is read again
        int32_t (*value)(const ActionScene&) = nullptr;
        // From 0 to 1. By default that of the controller, which `ignoresController` hides even while it is moved.
        float (*position)(const ActionScene&, int32_t value) = nullptr;
        bool ignoresController = false;
        // By default whether the position is in the upper half, and never for actions that select a node.
        bool (*isOn)(int32_t value) = nullptr;
        // By default "---". For a NodeNumber, 0 stands for the current node.
        QString (*text)(const ActionScene&, int32_t value) = nullptr;
        // Returns what replaces the text of the current value, or nullopt.
        std::optional<QString> (*currentText)(const ActionScene&) = nullptr;
    };
    struct Done {
        // Needed at once, even while a menu is open or the mouse holds something. Such an action runs no script and
        // opens no window, unless a recording fails.
        bool isUrgent = false;
        // Returns the node to select, or null. A set is entered with its first patch. `from` is the selected node, or
        // null for a knob that is not crossing its middle.
        std::shared_ptr<WsNodeEngine> (*select)(
            const WsCorvinaEngine&, const std::shared_ptr<WsNodeEngine>& from, int32_t value) = nullptr;
        // A slot of WsMainWindowController, called on the main thread with a value from 0 to 127.
        const char* command = nullptr;
        // Called on the process thread, or that of the screen control. `value` runs from 0 to 0x7F000000.
        void (*run)(WsActionParameterMapping&, const std::optional<WsController>& from, int32_t value) = nullptr;
    };
    // In the mapping browser and in the path of a mapping, where these differ from `name` and `icon`.
    struct Browser {
        const char* title = nullptr;
        const char* pathTitle = nullptr;
        const char* pathIcon = nullptr;
    };

    WsAction action = WsAction::NumberOfActions;
    ActionKind kind = ActionKind::Value;
    const char* name = "???";
    const char* icon = nullptr;  // a picture in resources/KxResources/resources/pictures
    Shown shown {.max = 0};
    Done done {};
    Browser browser {};
};

// In the order of the mapping browser.
std::span<const ActionRow> actionRows();
// For an unknown number, a row that shows and does nothing.
const ActionRow& rowOf(WsAction action);
