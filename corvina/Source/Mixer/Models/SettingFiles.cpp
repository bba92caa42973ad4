#include "corvina/Source/Mixer/Models/SettingFiles.h"

#include <QDateTime>
#include <QFile>
#include <QFileInfo>
#include <QHash>

#include "corvina/Source/Controllers/WsPreferences.h"
#include "pelionpro/core/PnStrip.h"

namespace {

struct KnownFile {
    QDateTime lastModified;
    qint64 size = 0;
    std::optional<WsChannelType> type = {};
};

std::optional<WsChannelType> typeIn(const QString& path)
{
    constexpr qint64 largest = 16 << 20;
    QFile file(path);
    if (file.size() > largest || !file.open(QIODevice::ReadOnly))
        return {};
    const auto data = file.readAll();
    const auto info = PnGetStripDataInfo({reinterpret_cast<const uint8_t*>(data.constData()), size_t(data.size())});
    return info ? std::optional(WsChannelType(info->type)) : std::nullopt;
}

// Lists are made anew with each strip that is selected, and files rarely change.
std::optional<WsChannelType> typeOfFile(const QString& path)
{
    static QHash<QString, KnownFile> known;
    const QFileInfo info(path);
    auto& file = known[path];
    if (file.lastModified != info.lastModified() || file.size != info.size())
        file = {info.lastModified(), info.size(), typeIn(path)};
    return file.type;
}

}  // namespace

bool channelStripSettingFits(WsChannelType setting, WsChannelType channel)
{
    return WsPreferences::channelSettingsFolderName(setting) == WsPreferences::channelSettingsFolderName(channel)
        && (setting == WsChannelType::Instrument) == (channel == WsChannelType::Instrument);
}

bool channelStripFileFits(const QString& path, WsChannelType channel)
{
    const bool sharesFolder = hasMIDIInput(channel);
    const auto type = sharesFolder ? typeOfFile(path) : std::nullopt;
    return !type || channelStripSettingFits(*type, channel);
}
