// The events that the performance engine and the mappings exchange.
#pragma once

#include <QString>
#include <memory>
#include <optional>

#include "corvina/Source/Mappings/WsController.h"
#include "platform/base/Clock.h"

class WsParameterMapping;

// An incoming message. Plain data, so that the MIDI thread can pass it on.
struct MIDIActivity {
    WsMIDIPortReference port;
    uint8_t mb0 = 0;  // the status byte
    uint8_t mb1 = 0;
    uint8_t mb2 = 0;
    std::optional<WsController> controller;  // empty for messages that no control sends, such as clock
    uint64_t time = 0;                       // when it arrived, in microseconds

    static MIDIActivity of(WsMIDIPortReference port, const CEv& event);
};

// Sent to action mappings: see WsCorvinaEngine::mappingEventWithInfo().
namespace MappingEvent {

inline constexpr QLatin1StringView nodeChanged {"WsActionNodeChanged"};
inline constexpr QLatin1StringView nodesUpdate {"WsActionNodesUpdate"};
inline constexpr QLatin1StringView MIDIActivity {"WsActionMIDIActivity"};
inline constexpr QLatin1StringView tempo {"WsActionTempo"};
inline constexpr QLatin1StringView playStop {"WsActionEventPlayStop"};
inline constexpr QLatin1StringView resetCompare {"WsActionResetCompare"};
inline constexpr QLatin1StringView masterMute {"WsActionMasterMute"};
inline constexpr QLatin1StringView tuning {"WsActionTuning"};
inline constexpr QLatin1StringView record {"WsActionRecord"};
inline constexpr QLatin1StringView metronome {"WsActionMetronome"};
inline constexpr QLatin1StringView displayTuner {"WsActionDisplayTuner"};
inline constexpr QLatin1StringView timeOfDay {"WsActionTimeOfDay"};
inline constexpr QLatin1StringView cpuLoad {"WsActionEventCpuLoad"};

}  // namespace MappingEvent

struct MappingEventInfo {
    std::shared_ptr<WsParameterMapping> mapping {};  // the one that caused the event, if any
    std::optional<MIDIActivity> activity {};         // of MappingEvent::MIDIActivity
};

// Sent to list and data mappings: see WsCorvinaEngine::listEvent().
namespace ListEvent {

inline constexpr QLatin1StringView updated {"WsConcertListUpdated"};
inline constexpr QLatin1StringView nodeChanged {"WsConcertListNodeChanged"};
inline constexpr QLatin1StringView blockReconfigurationStart {"WsConcertListBlockReconfigurationStart"};
inline constexpr QLatin1StringView blockReconfigurationEnd {"WsConcertListBlockReconfigurationEnd"};
inline constexpr QLatin1StringView reloadDataSource {"WsListMappingReloadDataSource"};

}  // namespace ListEvent

// A mapping's request to the main window. It includes the value, as the mapping's own value may have changed by then.
struct MappingCommand {
    std::shared_ptr<WsParameterMapping> mapping;
    std::optional<WsController> controller;
    int32_t outgoingLongValue = 0;
    uint64_t time = microsecondsNow();
};
