// Identifies a hardware control: the MIDI port and channel of its messages, which message it sends, how to interpret
// its values, and the last value. Users assign controllers to screen controls.
//
// A small value type. Creating, comparing and reading it is real-time safe, except for texts and where noted.
#pragma once

#include <QHash>
#include <QString>
#include <QVariant>
#include <cstdint>
#include <optional>
#include <type_traits>

#include "corvina/Source/Mappings/Learning/LearnedType.h"
#include "platform/midi/CEv.h"
#include "platform/midi/WsMIDIPortReference.h"

class Coder;
struct WsControllerKey;

class WsController {
public:
    // Other values of controllerID: the number of a control change from 0 to 127, or the number of a note minus 256.
    enum Message : int32_t {
        ChannelPressure = -3,
        ProgramChange = -2,
        PitchBend = -1,
        Start = 128,
        Continue = 129,
        Stop = 130,
        Reset = 131,
        FirstMMCCommand = 144,
        LastMMCCommand = 159,
    };
    enum Type : int32_t {
        Baseplate = -2,  // a parameter of the channel strip
        Internal = -1,   // has the 32-bit value of a CEv
        Invalid = 0,
        ButtonSingle = 1,
        ButtonAlternate = 2,
        ButtonMomentary = 3,
        Note = 4,
        Absolute = 5,
        Relative2C = 6,
        RelativeSM = 7,
        DirectionAndSpeed = 8,
        DirectionAndSpeedInverse = 9,
        Synthesized = 10,
        KeyboardRange = 64,  // all keys of a keyboard: only port and channel count
    };

    // Has no port, the type Absolute, and no value.
    WsController();
    // A value below 0 means the default of the type; this is not real-time safe.
    WsController(WsMIDIPortReference port, int32_t channelID, int32_t controllerID, int32_t type = ButtonSingle,
        int32_t value = 0, int32_t bits = 7);
    static WsController controllerWithNote(WsMIDIPortReference port, int32_t channelID, uint8_t note, uint8_t velocity,
        int32_t type = Note);
    // All keys of all keyboards.
    static WsController keyboardType();

    // The control that sent a message; empty for messages that no control sends. `type` applies to control changes.
    static std::optional<WsController> controllerWithPortMidiEvent(WsMIDIPortReference port, const CEv& event,
        int32_t type = Absolute);
    // The same for a list of bytes from a device script; empty without a list or a port. Not real-time safe.
    static std::optional<WsController> controllerFromMIDI(const QVariant& bytes, WsMIDIPortReference port,
        int32_t type);
    // The controller for a message with that status and first data byte, on all ports and channel 1, with its value at
    // rest. Pitch bend, pressure and program change are identified by the whole status byte; midi::SetParameter stands
    // for a parameter of the channel strip.
    static WsController controllerFromStatusData(int status, int data);
    // The type for a name in device scripts, such as "Momentary"; Invalid for unknown names.
    static int32_t controllerTypeByString(const QString& name);

    // The usual pedals and wheels of a keyboard, on the port and channel of `main`, or on all ports and channels
    // without it.
    static WsController sustainPedalForMainController(const std::optional<WsController>& main);
    static WsController expressionPedalForMainController(const std::optional<WsController>& main);
    static WsController volumePedalForMainController(const std::optional<WsController>& main);
    static WsController modWheelForMainController(const std::optional<WsController>& main);
    static WsController pitchWheelForMainController(const std::optional<WsController>& main);
    static WsController channelPressureForMainController(const std::optional<WsController>& main);

    WsMIDIPortReference port() const { return m_port; }
    void setPort(WsMIDIPortReference port) { m_port = port; }
    // 0 for any, -1 for none.
    int32_t channelID() const { return m_channelID; }
    void setChannelID(int32_t channelID) { m_channelID = channelID; }
    int32_t controllerID() const { return m_controllerID; }
    void setControllerID(int32_t controllerID);
    uint8_t noteNumber() const { return static_cast<uint8_t>(m_controllerID); }
    bool isBaseplate() const { return m_isBaseplate; }
    void setIsBaseplate(bool isBaseplate) { m_isBaseplate = isBaseplate; }

    // The range of most types follows from their number of bits. Only Internal and Synthesized keep a range that was
    // set. The value is always limited to the range.
    int32_t type() const { return m_type; }
    void setType(int32_t type);
    // A type that was learned from a few messages can be uncertain. Then later ones may correct it.
    LearnedType learnedType() const { return {m_type, m_typeEvidence}; }
    void setLearnedType(LearnedType learned);
    int32_t minValue() const { return m_minValue; }
    void setMinValue(int32_t minValue);
    int32_t maxValue() const { return m_maxValue; }
    void setMaxValue(int32_t maxValue);
    int32_t steps() const { return m_steps; }
    void setSteps(int32_t steps);
    int32_t bits() const { return m_bits; }
    void setBits(int32_t bits);
    int32_t value() const { return m_value; }
    void setValue(int32_t value);
    // The value as a fraction of its range; 0 if the range is empty.
    float objectValue() const;
    void setObjectValue(double fraction);

    bool isValid() const { return !isUnassignedPort() && !isUnassignedChannel() && !isUnassignedController(); }
    bool isUnassignedPort() const { return m_port == WsMIDIPortReference::none(); }
    bool isUnassignedChannel() const { return m_channelID == -1; }
    bool isUnassignedController() const { return m_type == Invalid; }
    bool isMomentaryType() const { return m_type == ButtonMomentary || m_type == Note; }

    // The same control: equal port, channel and message, regardless of type, range and value. For keyboard ranges only
    // port and channel count. A note can also equal a keyboard range, so use key() for tables.
    friend bool operator==(const WsController& a, const WsController& b);
    WsControllerKey key() const;
    // Whether this controller's port and channel, which may be "all", include those of the other.
    bool matchesController(const WsController& other) const;

    // The status byte of its message; 0x50 for internal ones.
    uint8_t midiStatus() const;
    uint8_t midiByte1() const;

    // The value at rest. Which controllers rest in their centre is in the user's setting "AutoCenterMIDIControllers",
    // which is read only once. Not real-time safe.
    int32_t defaultValue() const;
    bool autoCenters() const;

    QString stringValueForLongValue(int32_t value) const;
    QString displayValue() const;
    // "CC7"
    QString controllerTag() const;
    // "Channel 3"
    QString channelName() const;
    // "7 (Volume)"
    QString controllerName() const;
    QString description() const;
    QString accessibilityDescription() const;

    void encodeWithCoder(Coder& coder) const;
    void initWithCoder(Coder& coder);

    // ---- Offered: Corvina does not call these ----

    // Like sustainPedalForMainController().
    static WsController panKnobForMainController(const std::optional<WsController>& main);
    // Compares port, channel and type.
    bool isIdenticalTo(const WsController& other) const;
    // The first byte of its message: the status with the channel.
    uint8_t midiByte0() const;

private:
    void fixControllerRange();
    QString descriptionOfController() const;

    WsMIDIPortReference m_port = WsMIDIPortReference::none();
    int32_t m_channelID = 0;
    int32_t m_controllerID = -256;
    int32_t m_type = Absolute;
    int32_t m_minValue = 0;
    int32_t m_maxValue = 127;
    int32_t m_steps = 128;
    int32_t m_value = -1;
    int32_t m_bits = 7;
    bool m_isBaseplate = false;
    int32_t m_typeEvidence = LearnedType::Certain;
};

static_assert(std::is_trivially_copyable_v<WsController>, "playing threads hand controllers on");

// The key of a controller in tables.
struct WsControllerKey {
    WsMIDIPortReference port;
    int32_t channelID = 0;
    int32_t controllerID = 0;
    bool isKeyboardRange = false;

    bool operator==(const WsControllerKey&) const = default;
    friend size_t qHash(const WsControllerKey& key, size_t seed = 0)
    {
        return qHashMulti(seed, key.port.type, key.port.index, key.channelID, key.controllerID, key.isKeyboardRange);
    }
};

// Reads a controller from a value of a collection or an archive; empty if the value is anything else.
std::optional<WsController> controllerIn(const QVariant& value);

// A controller with a tag that the user has given it. Copies as WsController lose the tag.
class WsMutableController : public WsController {
public:
    WsMutableController() = default;
    explicit WsMutableController(const WsController& controller) : WsController(controller) {}

    QString controllerTag() const { return m_tag.isNull() ? WsController::controllerTag() : m_tag; }

    void encodeWithCoder(Coder& coder) const;
    void initWithCoder(Coder& coder);

    // ---- Offered: Corvina does not call these ----

    void setControllerTag(const QString& tag) { m_tag = tag; }

private:
    QString m_tag;
};
