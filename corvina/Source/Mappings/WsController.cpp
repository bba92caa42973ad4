/*
 * Turns MIDI and internal events into controller values, and these into names, status bytes and
 * archives. One signed number tells what a controller is: plain controllers keep their MIDI
 * number, a note is stored as its number minus 256, and pitch bend, program change, transport
 * messages and MIDI Machine Control commands have constants of their own. The type says how the
 * value is read. The main constructor, the setters defined here and initWithCoder() all end in
 * fixControllerRange(), which derives bits, steps and limits from type and number, so change these
 * fields only with that call after them.
 */
#include "corvina/Source/Mappings/WsController.h"

#include <QCoreApplication>
#include <algorithm>
#include <array>
#include <cmath>
#include <limits>
#include <mutex>
#include <vector>

#include "corvina/Source/Engine/PortsInArchives.h"
#include "corvina/Source/Engine/WsMIDINames.h"
#include "corvina/Source/Engine/WsMIDIPorts.h"
#include "corvina/Source/Foundation/WsTypeAdditions.h"
#include "pelionpro/core/Strips/PnEvent.h"
#include "platform/base/Log.h"
#include "platform/model/application/UserSettings.h"
#include "platform/model/archives/Coder.h"
#include "platform/model/values/NoteFormatter.h"

namespace {

// The three texts have different readers: description goes into the untranslated description(),
// accessibilityDescription is translated for display, and scriptName is what
// controllerTypeByString() accepts. A null scriptName marks a type that scripts cannot choose.
struct TypeTexts {
    int32_t type;
    const char* description;
    const char* accessibilityDescription;
    const char* scriptName;
};

// Stands in for a type that the table lacks, for instance one read from an archive. Its type is
// not compared with anything, and its empty accessibility text is handled in
// accessibilityDescription().
constexpr TypeTexts unknownType {0, "???", "", nullptr};
constexpr std::array typeTexts {
    TypeTexts {WsController::Baseplate, "Absolute->Baseplate", "Internal", nullptr},
    TypeTexts {WsController::Internal, "Internal", "Internal", nullptr},
    TypeTexts {WsController::Invalid, "Invalid", "None", "Ignore"},
    TypeTexts {WsController::ButtonSingle, "Button Single", "Button Single", "Single"},
    TypeTexts {WsController::ButtonAlternate, "Button Alternate", "Button Alternate", "Alternating"},
    TypeTexts {WsController::ButtonMomentary, "Button Momentary", "Button Momentary", "Momentary"},
    TypeTexts {WsController::Note, "Note", "Note", "Note"},
    TypeTexts {WsController::Absolute, "Absolute", "Absolute", "Absolute"},
    TypeTexts {WsController::Relative2C, "Relative 2's complement", "Relative 2's complement", "Relative2C"},
    TypeTexts {WsController::RelativeSM, "Relative signed magnitude", "Relative signed magnitude", "RelativeSM"},
    TypeTexts {WsController::DirectionAndSpeed, "Direction and speed", "Relative direction and speed",
        "DirectionAndSpeed"},
    TypeTexts {WsController::DirectionAndSpeedInverse, "Direction and speed inverse",
        "Relative inverse direction and speed", "DirectionAndSpeedInverse"},
    TypeTexts {WsController::Synthesized, "Synthesized", "Internal", nullptr},
    TypeTexts {WsController::KeyboardRange, "Keyboard Range", "Keyboard", "Keyboard"},
};

// Both results are constants of this file, so the returned reference stays valid.
const TypeTexts& textsOf(int32_t type)
{
    const auto found = std::find_if(typeTexts.begin(), typeTexts.end(),
        [type](const TypeTexts& texts) { return texts.type == type; });
    return found == typeTexts.end() ? unknownType : *found;
}

QString tr(const char* text) { return QCoreApplication::translate("WsController", text); }

// The commands form one block of numbers, and subtracting FirstMMCCommand gives the command
// itself. Test with this first: for other numbers the difference means nothing.
bool isMMCCommand(int32_t controllerID)
{
    return controllerID >= WsController::FirstMMCCommand && controllerID <= WsController::LastMMCCommand;
}

// The text for messages without a number; null for others.
const char* nameOfMessage(int32_t controllerID)
{
    switch (controllerID) {
    case WsController::PitchBend:
        return "Pitch Bend";
    case WsController::ProgramChange:
        return "Program Change";
    case WsController::ChannelPressure:
        return "Channel Pressure";
    case WsController::Start:
        return "Start";
    case WsController::Continue:
        return "Continue";
    case WsController::Stop:
        return "Stop";
    case WsController::Reset:
        return "Reset";
    default:
        return nullptr;
    }
}

// The value of a controller that has not moved yet: that of a new strip.
int32_t valueInNewStrip(int32_t controllerID)
{
    switch (controllerID) {
    case midi::Volume: return kPnVolumeUnity >> 24;
    case midi::Expression: return midi::highestValue;
    default: return 0;
    }
}

// The command of a MIDI Machine Control message, or -1.
int commandIn(const CEv& event)
{
    const auto* bytes = event.sysEx;
    const bool isCommand = event.sysExLength == 6 && bytes[1] == 0x7F && bytes[2] == 0x7F && bytes[3] == 0x06
        && bytes[4] <= 15 && bytes[5] == midi::EndOfSysEx;
    return isCommand ? bytes[4] : -1;
}

// Older archives store a port by name, and "All", "None" and "Unknown" by index.
WsMIDIPortReference portOfOlderArchive(Coder& coder)
{
    const auto id = decodeLongForKey(coder, "portUUID");
    if (id >= WsMIDIPortReference::unknown().index && id <= 0)
        return {WsMIDIPortReference::Internal, id};
    const auto name = coder.decodeObjectForKey("portName").toString();
    return portNamedInArchive(
        coder, {{"uniqueIDType", WsMIDIPortReference::Hardware}, {"isSource", true}, {"name", name}});
}

// Builds a pedal, knob or wheel that belongs to the same keyboard as `main`, by taking over its
// port and channel. Without a main controller it listens to all ports and, with channel 0, to all
// channels.
WsController controllerBeside(const std::optional<WsController>& main, int32_t controllerID, int32_t value,
    int32_t bits = 7)
{
    return {main ? main->port() : WsMIDIPortReference::all(), main ? main->channelID() : 0, controllerID,
        WsController::Absolute, value, bits};
}

}  // namespace

WsController::WsController() = default;

WsController::WsController(WsMIDIPortReference port, int32_t channelID, int32_t controllerID, int32_t type,
    int32_t value, int32_t bits)
    : m_port(port), m_channelID(channelID), m_controllerID(controllerID), m_type(type), m_value(value), m_bits(bits)
{
    // Computed in 64 bits because 31 bits give 2147483648 steps, one more than int32_t holds. The
    // steps are then cut to 2147483647, while the highest value, 2147483647, fits exactly. These
    // results last only for Internal and Synthesized; for other types fixControllerRange()
    // computes them again.
    const int64_t steps = int64_t(1) << std::clamp(bits, 0, 31);
    m_steps = static_cast<int32_t>(std::min<int64_t>(steps, std::numeric_limits<int32_t>::max()));
    m_maxValue = static_cast<int32_t>(steps - 1);
    fixControllerRange();
}

// Moves notes to the numbers from -256 to -129, apart from the controllers with numbers from 0:
// note 60 becomes -196. The velocity becomes the value.
WsController WsController::controllerWithNote(WsMIDIPortReference port, int32_t channelID, uint8_t note,
    uint8_t velocity, int32_t type)
{
    return {port, channelID, note - 256, type, velocity};
}

// The value -1 lets fixControllerRange() choose where the controller rests: the middle if it
// centers itself, otherwise the value of a new strip. `data` is used only where the status alone
// does not name the controller.
WsController WsController::controllerFromStatusData(int status, int data)
{
    const auto controller = [](int32_t number, int32_t type) {
        return WsController(WsMIDIPortReference::all(), 1, number, type, -1);
    };
    switch (status) {
    case midi::PitchBend: return controller(PitchBend, Absolute);
    case midi::ChannelPressure: return controller(ChannelPressure, Absolute);
    case midi::ProgramChange: return controller(ProgramChange, Absolute);
    default: break;
    }
    switch (midi::kindOf(uint8_t(status))) {
    case midi::NoteOn: return controller(data - 256, Note);
    case midi::SetParameter: return controller(data, Baseplate);
    default: return controller(data, Absolute);
    }
}

// Port and channel are open, and the note 0 is only a filler: key() and the comparison of two
// ranges ignore the number.
WsController WsController::keyboardType()
{
    return controllerWithNote(WsMIDIPortReference::all(), 0, 0, 0, KeyboardRange);
}

// Returns nothing for messages that cannot be assigned, such as system exclusive data other than
// the commands known to commandIn(). `type` applies to control changes only, since a single
// message does not show whether a knob is absolute, relative or a button. The other messages have
// a fixed type.
std::optional<WsController> WsController::controllerWithPortMidiEvent(WsMIDIPortReference port, const CEv& event,
    int32_t type)
{
    const int32_t channel = event.channel();
    const uint8_t first = midi::dataByte(event.data1);
    const uint8_t second = event.value7();
    // Comes before the MIDI kinds because an internal event has a parameter number in data1, which
    // is used whole here, and a value with all its bits instead of seven.
    if (event.isInternal()) {
        WsController controller(port, channel, event.data1, Internal, event.value, 31);
        // The 31 bits would allow values up to 2147483647. The limit is lowered to the highest
        // 7-bit position, so that this position is 1 in objectValue() and not slightly less. The
        // new limit lasts because fixControllerRange() leaves the maximum of Internal alone.
        controller.setMaxValue(CEv::fromValue7(midi::highestValue));
        return controller;
    }
    switch (event.kind()) {
    case midi::NoteOff:
        // A released key is the same controller as the pressed one, with the value 0. The release
        // velocity is dropped.
        return controllerWithNote(port, channel, first, 0);
    case midi::NoteOn:
        return controllerWithNote(port, channel, first, second);
    case midi::ControlChange:
        return WsController(port, channel, first, type, second);
    case midi::ProgramChange:
        return WsController(port, channel, ProgramChange, Absolute, second);
    case midi::ChannelPressure:
        return WsController(port, channel, ChannelPressure, Absolute, second);
    case midi::PitchBend:
        return WsController(port, channel, PitchBend, Absolute, event.value14(), 14);
    default:
        break;
    }
    // These messages carry neither a channel nor a value. They get channel 0, which stands for all
    // channels, and count as a button pressed fully, with 127.
    const auto button = [port](int32_t controllerID) { return WsController(port, 0, controllerID, ButtonSingle, 127); };
    switch (event.status) {
    case midi::SysEx:
        return commandIn(event) < 0 ? std::nullopt : std::optional(button(FirstMMCCommand + commandIn(event)));
    case midi::Start:
        return button(Start);
    case midi::Continue:
        return button(Continue);
    case midi::Stop:
        return button(Stop);
    case midi::Reset:
        return button(Reset);
    default:
        return {};
    }
}

// Takes a list of numbers, the status first. For SysEx the whole list is the message; otherwise
// the second and third numbers are the data, and missing ones count as 0.
std::optional<WsController> WsController::controllerFromMIDI(const QVariant& bytes, WsMIDIPortReference port,
    int32_t type)
{
    if (port == WsMIDIPortReference::none() || !bytes.isValid())
        return {};
    const auto numbers = bytes.toList();
    std::vector<uint8_t> sysEx;
    for (const auto& number : numbers)
        sysEx.push_back(static_cast<uint8_t>(number.toInt()));
    CEv event {.status = sysEx.empty() ? uint8_t(0) : sysEx[0]};
    if (event.status == midi::SysEx) {
        event.sysExLength = static_cast<uint32_t>(sysEx.size());
        // The event only points to the bytes. That is enough here, since `sysEx` lives until the
        // conversion below has returned, but the event must not be kept any longer.
        event.sysEx = sysEx.data();
    } else {
        event.data1 = numbers.value(1).toInt();
        // Event values have their seven MIDI bits at the top: 127 becomes 2130706432. The shift is
        // done unsigned, as a signed one could overflow.
        event.value = static_cast<int32_t>(numbers.value(2).toUInt() << 24);
    }
    // A wheel starts at its position of rest.
    if (event.kind() == midi::PitchBend)
        event.value = -1;
    return controllerWithPortMidiEvent(port, event, type);
}

// The name must match exactly, including case. Unknown names give Invalid, just as "Ignore" does,
// so a caller cannot tell a misspelt name from that choice. Without the test for null, an empty
// name could match a type that has no script name.
int32_t WsController::controllerTypeByString(const QString& name)
{
    const auto found = std::find_if(typeTexts.begin(), typeTexts.end(),
        [&name](const TypeTexts& texts) { return texts.scriptName && name == texts.scriptName; });
    return found == typeTexts.end() ? Invalid : found->type;
}

WsController WsController::sustainPedalForMainController(const std::optional<WsController>& main)
{
    return controllerBeside(main, midi::Sustain, 0);
}

WsController WsController::expressionPedalForMainController(const std::optional<WsController>& main)
{
    return controllerBeside(main, midi::Expression, 127);
}

WsController WsController::volumePedalForMainController(const std::optional<WsController>& main)
{
    return controllerBeside(main, midi::Volume, 127);
}

WsController WsController::panKnobForMainController(const std::optional<WsController>& main)
{
    return controllerBeside(main, midi::Pan, 127);
}

WsController WsController::modWheelForMainController(const std::optional<WsController>& main)
{
    return controllerBeside(main, midi::Modulation, 0);
}

WsController WsController::pitchWheelForMainController(const std::optional<WsController>& main)
{
    // Fourteen bits give the range 0 to 16383, of which 8192 is the middle, where the wheel rests.
    return controllerBeside(main, PitchBend, 8192, 14);
}

WsController WsController::channelPressureForMainController(const std::optional<WsController>& main)
{
    return controllerBeside(main, ChannelPressure, 0);
}

void WsController::setControllerID(int32_t controllerID)
{
    m_controllerID = controllerID;
    fixControllerRange();  // pitch bend has a larger one
}

// Also replaces the evidence of an earlier learned type with the default of LearnedType, so an old
// doubt does not stick to a type that is set directly.
void WsController::setType(int32_t type) { setLearnedType({type}); }

void WsController::setLearnedType(LearnedType learned)
{
    m_type = learned.type;
    m_typeEvidence = learned.evidence;
    fixControllerRange();
}

// Has a lasting effect for Synthesized only: for other types fixControllerRange() sets the minimum
// back to 0.
void WsController::setMinValue(int32_t minValue)
{
    m_minValue = minValue;
    fixControllerRange();
}

// Lasts for Internal and Synthesized. For other types the maximum follows from the bits and is
// computed again at once, and the same holds for setSteps().
void WsController::setMaxValue(int32_t maxValue)
{
    m_maxValue = maxValue;
    fixControllerRange();
}

void WsController::setSteps(int32_t steps)
{
    m_steps = steps;
    fixControllerRange();
}

void WsController::setBits(int32_t bits)
{
    m_bits = bits;
    fixControllerRange();
}

// For most types a value above the maximum is cut to it, and a negative one means that the
// controller has not moved yet and is replaced by its position of rest. Internal and Synthesized
// keep the value as given.
void WsController::setValue(int32_t value)
{
    m_value = value;
    fixControllerRange();
}

// Restores the rules between the fields and may be called at any time, as a second call changes
// nothing more. The order matters: type and number give the bits, these the steps and the maximum,
// and only then can the value be placed. A pan knob with 7 bits gets 128 steps and the maximum
// 127; pitch bend with 14 bits gets 16384 and 16383.
void WsController::fixControllerRange()
{
    switch (m_type) {
    case Internal:
        m_minValue = 0;
        return;
    // The range of a synthesized controller is whatever its creator has set, including a minimum
    // other than 0.
    case Synthesized:
        return;
    case Invalid:
        // No bits mean one step and the maximum 0, so the value of an invalid controller ends as
        // 0.
        m_bits = 0;
        break;
    case Note:
        m_bits = 7;
        break;
    case Baseplate:
    case ButtonSingle:
    case ButtonAlternate:
    case ButtonMomentary:
    case Absolute:
    case Relative2C:
    case RelativeSM:
    case DirectionAndSpeed:
    case DirectionAndSpeedInverse:
        m_bits = m_controllerID == PitchBend ? 14 : 7;
        break;
    default:
        // Covers keyboard ranges and unknown types from archives. More than 30 bits would overflow
        // the shift below.
        m_bits = std::clamp(m_bits, 0, 30);
    }
    m_minValue = 0;
    m_steps = 1 << m_bits;
    m_maxValue = m_steps - 1;
    // The sign is tested first, so that a message with a real value neither takes the lock in
    // autoCenters() nor searches its list. A value of -1 becomes 64 with 7 bits and 8192 with 14
    // if the controller centers itself.
    if (m_value < 0 && autoCenters())
        m_value = m_steps / 2;
    else if (m_value < 0)
        m_value = midiStatus() == midi::ControlChange ? valueInNewStrip(m_controllerID) : 0;
    m_value = std::min(m_value, m_maxValue);
}

// Gives the position within the range as a fraction: 127 of 0 to 127 is 1. The differences are
// taken in 64 bits, as limits far apart would overflow 32. A range without extent, as that of
// Invalid, gives 0 instead of a division by zero.
float WsController::objectValue() const
{
    const auto range = static_cast<float>(int64_t(m_maxValue) - m_minValue);
    return range == 0 ? 0 : static_cast<float>(int64_t(m_value) - m_minValue) / range;
}

// The reverse of objectValue(), rounded to the nearest step: 0.5 of 0 to 127 is 63.5 and becomes
// 64. NaN leaves the value as it was. The result is clamped before the cast, because converting a
// double that does not fit into int32_t is undefined.
void WsController::setObjectValue(double fraction)
{
    constexpr double least = std::numeric_limits<int32_t>::min(), most = std::numeric_limits<int32_t>::max();
    if (!std::isnan(fraction)) {
        const double value = m_minValue + (double(m_maxValue) - m_minValue) * fraction;
        setValue(static_cast<int32_t>(std::clamp(std::round(value), least, most)));
    }
}

// Compares where a message comes from, not its state: value, bits and steps do not count, so a
// moved knob still equals itself. Two keyboard ranges are equal whatever their numbers are.
bool operator==(const WsController& a, const WsController& b)
{
    const bool areRanges = a.m_type == WsController::KeyboardRange && b.m_type == WsController::KeyboardRange;
    return a.m_port == b.m_port && a.m_channelID == b.m_channelID
        && (areRanges || a.m_controllerID == b.m_controllerID);
}

// All ranges of a port and channel get the number 0 and the flag, which is the place where
// WsAssignmentTable looks for keyboards when a note arrives.
WsControllerKey WsController::key() const
{
    const bool isRange = m_type == KeyboardRange;
    return {m_port, m_channelID, isRange ? 0 : m_controllerID, isRange};
}

bool WsController::isIdenticalTo(const WsController& other) const
{
    return m_type == other.m_type && m_channelID == other.m_channelID && m_port == other.m_port;
}

// Not symmetric for ports: this controller may stand for all ports, but `other` is not treated
// that way. Channel 0 matches on either side. The number is left to the caller.
bool WsController::matchesController(const WsController& other) const
{
    return (m_port == WsMIDIPortReference::all() || m_port == other.m_port)
        && (m_channelID == 0 || other.m_channelID == 0 || m_channelID == other.m_channelID);
}

// The type is tested before the number, since for Internal and Baseplate the number is that of a
// parameter and could be mistaken for a MIDI controller.
uint8_t WsController::midiStatus() const
{
    if (m_type == Internal || m_type == Baseplate)
        return midi::SetParameter;
    if (m_type == Note)
        return midi::NoteOn;
    switch (m_controllerID) {
    case PitchBend:
        return midi::PitchBend;
    case ProgramChange:
        return midi::ProgramChange;
    case ChannelPressure:
        return midi::ChannelPressure;
    case Start:
        return midi::Start;
    case Continue:
        return midi::Continue;
    case Stop:
        return midi::Stop;
    case Reset:
        return midi::Reset;
    default:
        return isMMCCommand(m_controllerID) ? midi::SysEx : midi::ControlChange;
    }
}

uint8_t WsController::midiByte0() const
{
    const uint8_t status = midiStatus();
    // Statuses below SysEx carry the channel, which counts from 1 here and from 0 in the byte:
    // channel 3 is sent as 2. System messages have no channel and stay as they are.
    return status < midi::SysEx ? midi::statusOf(midi::kindOf(status), m_channelID - 1) : status;
}

uint8_t WsController::midiByte1() const
{
    if (m_type == Internal)
        return static_cast<uint8_t>(m_controllerID);
    if (m_type == Note)
        return noteNumber();
    // Messages with a name of their own have no number to send, and their constants must not reach
    // the byte.
    if (nameOfMessage(m_controllerID))
        return 0;
    return static_cast<uint8_t>(isMMCCommand(m_controllerID) ? m_controllerID - FirstMMCCommand : m_controllerID);
}

int32_t WsController::defaultValue() const
{
    // The middle is rounded up: 127 gives 64 and 16383 gives 8192, as in fixControllerRange().
    // Adding 1 is done in 64 bits because the maximum may be the largest int32_t.
    if (autoCenters())
        return static_cast<int32_t>((int64_t(m_maxValue) - m_minValue + 1) / 2);
    const bool isLevel = m_controllerID == midi::Volume || m_controllerID == midi::Expression;
    return isLevel || m_controllerID == ChannelPressure ? 127 : 0;
}

// The user setting is read once and shared by all controllers until the program ends, so later
// changes of it have no effect. The lock covers both the first reading and the search. If the
// setting is not a list, nothing is stored: the controller counts as not centering, and the next
// call logs and tries again.
bool WsController::autoCenters() const
{
    static std::mutex lock;
    static std::optional<QVariantList> centering;
    const std::lock_guard guard(lock);
    if (!centering) {
        const auto setting = UserSettings::standard().value("AutoCenterMIDIControllers");
        if (setting.metaType() != QMetaType::fromType<QVariantList>()) {
            logText("AutoCenterMIDIControllers preferences defect!");
            return false;
        }
        centering = setting.toList();
    }
    return std::any_of(centering->begin(), centering->end(),
        [this](const QVariant& controllerID) { return controllerID.toInt() == m_controllerID; });
}

// For notes `value` is a note number, not a velocity. Names given for the port and channel come
// first, with the general note name for numbers outside that list. Internal values are shown on
// the MIDI scale: 2130706432 reads "127".
QString WsController::stringValueForLongValue(int32_t value) const
{
    if (m_type == Internal)
        return QString::number(value / (1 << 24));
    if (m_type != Note)
        return QString::number(value);
    const auto names = WsMIDINoteNames(m_port, m_channelID);
    return value >= 0 && value < names.size() ? names[value] : NoteFormatter::noteName(value);
}

QString WsController::displayValue() const { return stringValueForLongValue(m_type == Note ? noteNumber() : m_value); }

QString WsController::controllerTag() const
{
    if (m_type == Note)
        return NoteFormatter::noteName(noteNumber());
    // Must come before the general lookup, which would return the full word for this message.
    if (m_controllerID == Continue)
        return "Cont";
    if (const auto* name = nameOfMessage(m_controllerID))
        return name;
    return isMMCCommand(m_controllerID) ? QStringLiteral("MMC%1").arg(m_controllerID - FirstMMCCommand)
                                        : QStringLiteral("CC%1").arg(m_controllerID);
}

QString WsController::channelName() const
{
    return m_channelID == 0 ? tr("Channel 1-16") : tr("Channel %1").arg(m_channelID);
}

QString WsController::controllerName() const
{
    if (m_type == Note) {
        const auto names = WsMIDINoteNames(m_port, m_channelID);
        return noteNumber() < names.size() ? names[noteNumber()] : tr("Controller");
    }
    if (const auto* name = nameOfMessage(m_controllerID))
        return tr(name);
    // The port may have a name for the command; if it is missing or empty, the number is shown
    // instead.
    if (isMMCCommand(m_controllerID)) {
        const int command = m_controllerID - FirstMMCCommand;
        const auto name = WsMIDIMMCControllerNames(m_port, m_channelID).value(command);
        return name.isEmpty() ? tr("MMC #%1").arg(command) : name;
    }
    const auto names = m_isBaseplate ? WsMIDIBaseplateControllerNames(m_port, m_channelID)
                                     : WsMIDIControllerNames(m_port, m_channelID);
    return names.value(m_controllerID, tr("Controller"));
}

// The untranslated counterpart of controllerName(), used by description(). Where no name is known
// it shows the number, so that controllers can be told apart.
QString WsController::descriptionOfController() const
{
    if (m_type == Note)
        return NoteFormatter::noteName(noteNumber());
    if (const auto* name = nameOfMessage(m_controllerID))
        return name;
    const int command = m_controllerID - FirstMMCCommand;
    const auto name = isMMCCommand(m_controllerID) ? WsMIDIMMCControllerNames(m_port, m_channelID).value(command)
                                                   : WsMIDIControllerNames(m_port, m_channelID).value(m_controllerID);
    if (!name.isEmpty())
        return name;
    return isMMCCommand(m_controllerID) ? QStringLiteral("MMC #%1").arg(command)
                                        : QStringLiteral("Unknown Controller #%1").arg(m_controllerID);
}

QString WsController::description() const
{
    // All texts are passed in one call of arg(), so a percent sign and digit inside a port or
    // controller name is not taken for a placeholder.
    return QStringLiteral("[Port %1] %2:%3 %4 (%5) %6..%7/%8 = %9")
        .arg(WsMIDIPortIdentifierString(m_port), channelName(), controllerTag(), textsOf(m_type).description,
            descriptionOfController(), QString::number(m_minValue), QString::number(m_maxValue),
            QString::number(m_steps), QString::number(m_value));
}

QString WsController::accessibilityDescription() const
{
    const QString type = textsOf(m_type).accessibilityDescription;
    return tr("%1, %2, %3, %4")
        .arg(controllerName(), WsMIDIPortLocalizedName(m_port), channelName(),
            type.isEmpty() ? type : tr(textsOf(m_type).accessibilityDescription));
}

// The keys are the file format and must agree with initWithCoder(). The evidence is written only
// for an uncertain type; when it is absent, reading takes the type as certain.
void WsController::encodeWithCoder(Coder& coder) const
{
    coder.encodeObjectForKey(WsMIDIPortToDictionary(m_port), "MIDIPort");
    coder.encodeIntForKey(m_controllerID, "controllerID");
    coder.encodeIntForKey(m_channelID, "channelID");
    coder.encodeIntForKey(m_type, "type");
    coder.encodeIntForKey(m_minValue, "minValue");
    coder.encodeIntForKey(m_maxValue, "maxValue");
    coder.encodeIntForKey(m_steps, "steps");
    coder.encodeIntForKey(m_value, "value");
    coder.encodeIntForKey(m_bits, "bits");
    coder.encodeBoolForKey(m_isBaseplate, "isBaseplate");
    if (!learnedType().isCertain())
        coder.encodeIntForKey(m_typeEvidence, "typeEvidence");
}

// Sets the fields directly instead of through the setters, which would adjust the range after each
// one and could cut a value before its type and number are known. The one adjustment comes at the
// end, when all are read.
void WsController::initWithCoder(Coder& coder)
{
    m_controllerID = coder.decodeIntForKey("controllerID");
    m_channelID = coder.decodeIntForKey("channelID");
    m_type = coder.decodeIntForKey("type");
    m_minValue = coder.decodeIntForKey("minValue");
    m_maxValue = coder.decodeIntForKey("maxValue");
    m_steps = coder.decodeIntForKey("steps");
    m_value = coder.decodeIntForKey("value");
    m_bits = coder.decodeIntForKey("bits");
    m_isBaseplate = coder.decodeBoolForKey("isBaseplate");
    m_typeEvidence = coder.containsValueForKey("typeEvidence") ? coder.decodeIntForKey("typeEvidence")
                                                               : int32_t(LearnedType::Certain);
    if (coder.containsValueForKey("MIDIPort")) {
        m_port = decodePort(coder, "MIDIPort");
    } else {
        m_port = portOfOlderArchive(coder);
        // Archives without "MIDIPort" may hold the middle of the wheel on the 7-bit scale. 64
        // becomes 8192, as it would otherwise be nearly the lowest of 16384 steps.
        if (m_controllerID == PitchBend && m_value == 64)
            m_value = 8192;
    }
    fixControllerRange();
}

// The type in a variant is compared exactly, so the editable class must be tested for separately
// although it derives from WsController. Its tag is lost, since only the WsController part is
// returned. Any other content gives nothing.
std::optional<WsController> controllerIn(const QVariant& value)
{
    if (value.metaType() == QMetaType::fromType<WsMutableController>())
        return value.value<WsMutableController>();
    return value.metaType() == QMetaType::fromType<WsController>() ? std::optional(value.value<WsController>())
                                                                   : std::nullopt;
}

void WsMutableController::encodeWithCoder(Coder& coder) const
{
    WsController::encodeWithCoder(coder);
    // A null tag is written as an empty variant, which keeps it apart from a tag that is set but
    // has no characters.
    coder.encodeObjectForKey(m_tag.isNull() ? QVariant() : m_tag, "controllerTag");
}

void WsMutableController::initWithCoder(Coder& coder)
{
    WsController::initWithCoder(coder);
    m_tag = coder.decodeObjectForKey("controllerTag").toString();
}
