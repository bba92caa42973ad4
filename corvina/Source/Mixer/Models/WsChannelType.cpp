/*
 * Gives the names of channel types and numbered device channels for display, translated through Qt
 * in the context "WsChannelType". The label builds on the name, so both follow the same table.
 */
#include "corvina/Source/Mixer/Models/WsChannelType.h"

#include <QCoreApplication>

#include "platform/base/Log.h"

QString stringForTypeAbbreviate(WsChannelType type, bool abbreviated)
{
    struct Names {
        const char* full;
        const char* abbreviated;
    };
    // The number of the type is the index, so the order must match the enum. Texts without the
    // macro are marked in another entry.
    static constexpr Names names[] = {
        { QT_TRANSLATE_NOOP("WsChannelType", "Audio"), "Audio" },
        { QT_TRANSLATE_NOOP("WsChannelType", "Tuner"), "Tuner" },
        { QT_TRANSLATE_NOOP("WsChannelType", "Inst"), "Inst" },
        { QT_TRANSLATE_NOOP("WsChannelType", "Input"), QT_TRANSLATE_NOOP("WsChannelType", "In") },
        { "Input", "In" },
        { QT_TRANSLATE_NOOP("WsChannelType", "Bus"), "Bus" },
        { QT_TRANSLATE_NOOP("WsChannelType", "Output"), QT_TRANSLATE_NOOP("WsChannelType", "Out") },
        { QT_TRANSLATE_NOOP("WsChannelType", "Master"), "Master" },
        { QT_TRANSLATE_NOOP("WsChannelType", "Aux"), "Aux" },
        { QT_TRANSLATE_NOOP("WsChannelType", "Ext. Inst"), QT_TRANSLATE_NOOP("WsChannelType", "ExtInst") },
    };
    // An enum can hold any qint32, which would read outside the table.
    if (!isChannelType(qint32(type)))
        stopProgram("Unhandled channel type " + std::to_string(qint32(type)));
    const auto& [full, shorter] = names[qint32(type)];
    return QCoreApplication::translate("WsChannelType", abbreviated ? shorter : full);
}

QString labelForDeviceChannels(WsChannelType type, int first, int count, bool abbreviated)
{
    const auto name = stringForTypeAbbreviate(type, abbreviated);
    // Both ends are included: first 5 and count 4 give "5-8".
    return count < 2 ? QStringLiteral("%1 %2").arg(name).arg(first)
                     : QStringLiteral("%1 %2-%3").arg(name).arg(first).arg(first + count - 1);
}
