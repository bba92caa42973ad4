/*
 * Turns the status and data bytes of one MIDI message into a short line of text. The kind of the
 * message decides the layout, and messages without a channel are named by their full status. No
 * state is kept, so the result depends on the arguments alone.
 */
#include "corvina/Source/Mappings/Actions/MessageText.h"

#include "platform/midi/Midi.h"
#include "platform/model/values/NoteFormatter.h"

namespace {

// These have no channel. Each has the name that MIDI gives it.
QString textOfSystemMessage(uint8_t status)
{
    switch (status) {
    case midi::SysEx: return QStringLiteral("SysEx");
    case midi::QuarterFrame: return QStringLiteral("Time Code");
    case midi::SongPosition: return QStringLiteral("Song Position");
    case midi::SongSelect: return QStringLiteral("Song Select");
    case midi::TuneRequest: return QStringLiteral("Tune Request");
    case midi::Start: return QStringLiteral("Start");
    case midi::Continue: return QStringLiteral("Continue");
    case midi::Stop: return QStringLiteral("Stop");
    case midi::Reset: return QStringLiteral("Reset");
    // An unlisted status gives an empty string, which callers can test for.
    default: return {};
    }
}

}  // namespace

QString textOfMessage(uint8_t status, int first, int second)
{
    // Channels are stored from 0 but shown from 1.
    const int channel = midi::channelIndexOf(status) + 1;
    const auto text = [&](const char* prefix, const QString& data) {
        return QStringLiteral("%1 %2%3 %4").arg(channel).arg(prefix, data).arg(second);
    };
    switch (midi::kindOf(status)) {
    // The release velocity in `second` is left out.
    case midi::NoteOff: return QStringLiteral("%1 %2 OFF").arg(channel).arg(NoteFormatter::noteName(first));
    case midi::NoteOn: return text("", NoteFormatter::noteName(first));
    case midi::KeyPressure: return text("PT ", QString::number(first));
    case midi::ControlChange: return text("CC ", QString::number(first));
    // This kind and channel pressure have a single data byte, so `second` is ignored.
    case midi::ProgramChange: return QStringLiteral("%1 PC %2").arg(channel).arg(first);
    case midi::ChannelPressure: return QStringLiteral("%1 AT %2").arg(channel).arg(first);
    case midi::PitchBend: return text("PB ", QString::number(first));
    // The low half of a system status is part of its type and not a channel.
    default: return textOfSystemMessage(status);
    }
}
