/*
 * Finds out which kind of channel a setting file is made for, and lists, filters and rejects files
 * accordingly. Listing and filtering read just the start of a file and cache the result by path,
 * time and size. The check for an error message reads the whole file instead, so it can also find
 * damage further back. Both ways end in the same comparison of channel types.
 */
#include "corvina/Source/Mixer/Models/SettingFiles.h"

#include <fcntl.h>
#include <unistd.h>

#include <QCoreApplication>
#include <QDateTime>
#include <QFileInfo>
#include <QHash>
#include <array>

#include "corvina/Source/Models/WsPreferences.h"
#include "pelionpro/core/Strips/PnStrip.h"
#include "platform/base/FilesBelow.h"
#include "platform/base/LargestSizes.h"
#include "platform/base/OpenFile.h"
#include "platform/base/ReadFile.h"
#include "platform/model/values/NameCollator.h"

namespace {

// Gives the free functions below a translation context for their messages.
struct SettingFiles {
    Q_DECLARE_TR_FUNCTIONS(SettingFiles)
};

// The defaults equal what QFileInfo reports for a missing file: an invalid time and size 0. Such a
// file is therefore not opened and has no type.
struct KnownFile {
    QDateTime lastModified;
    qint64 size = 0;
    std::optional<WsChannelType> type = {};
};

// Has no value both if the file cannot be read and if its content is no valid setting;
// channelStripFileProblem() tells these apart beforehand.
std::optional<WsChannelType> typeIn(const QString& path)
{
    const auto data = readFile(path.toStdString(), largest::setting);
    const auto info = data ? PnGetStripDataInfo(*data) : std::nullopt;
    return info ? std::optional(WsChannelType(info->type)) : std::nullopt;
}

// From the start of the file, as a folder can have many large ones.
std::optional<WsChannelType> typeAtStartOf(const QString& path)
{
    struct stat status {};
    const Descriptor file(openFile(path.toStdString(), O_RDONLY, status));
    std::array<uint8_t, 4096> start {};
    // A short file fills only part of the buffer, so just the bytes that were read are passed on.
    // An empty file or a failed read gives no type.
    const auto size = file.isOpen() ? ::read(file.get(), start.data(), start.size()) : 0;
    const auto type = size > 0 ? PnGetStripDataType(std::span(start).first(size_t(size))) : std::nullopt;
    return type ? std::optional(WsChannelType(*type)) : std::nullopt;
}

// Cached, as lists are created for each selected strip, and files rarely change.
std::optional<WsChannelType> typeOfFile(const QString& path)
{
    // Shared without a lock, which is why this must stay on the main thread.
    static QHash<QString, KnownFile> known;
    const QFileInfo info(path);
    // The reference stays valid because nothing is inserted into the hash before the return.
    auto& file = known[path];
    // A failure is remembered as well: a file without a type is not opened again until its time or
    // size changes.
    if (file.lastModified != info.lastModified() || file.size != info.size())
        file = {info.lastModified(), info.size(), typeAtStartOf(path)};
    return file.type;
}

}  // namespace

// The shared folder alone is not enough: an instrument setting fits only an instrument channel,
// and the other way round.
bool channelStripSettingFits(WsChannelType setting, WsChannelType channel)
{
    return WsPreferences::channelSettingsFolderName(setting) == WsPreferences::channelSettingsFolderName(channel)
        && (setting == WsChannelType::Instrument) == (channel == WsChannelType::Instrument);
}

bool channelStripFileFits(const QString& path, WsChannelType channel)
{
    // For channels without MIDI input the folder already decides, so their files are not opened
    // and count as fitting.
    const bool sharesFolder = hasMIDIInput(channel);
    const auto type = sharesFolder ? typeOfFile(path) : std::nullopt;
    return !type || channelStripSettingFits(*type, channel);
}

bool isChannelStripFile(const QString& path) { return typeOfFile(path).has_value(); }

QStringList channelStripFilesIn(const QStringList& folders)
{
    QFileInfoList files;
    // Receives the error if a file vanishes between listing and test; it is then left out instead
    // of throwing.
    std::error_code gone;
    for (const auto& folder : folders) {
        for (const auto& item : visibleItemsIn(folder.toStdString())) {
            const QFileInfo file(QString::fromStdString(item.path()));
            const auto name = file.fileName();
            if (name.endsWith(".cst", Qt::CaseInsensitive) && !name.startsWith(newStripPrefix)
                && item.is_regular_file(gone))
                files.append(file);
        }
    }
    // Sorted across all folders together. Equal names keep the order of the folders, and the
    // ending does not take part: "A.b.cst" is sorted as "A.b".
    std::ranges::stable_sort(files, nameCollator(), &QFileInfo::completeBaseName);
    QStringList paths;
    for (const auto& file : files)
        paths.append(file.filePath());
    return paths;
}

QString channelStripFileProblem(const QString& path, WsChannelType channel)
{
    // Must come first, as an unreadable file has no type either and would be reported as damaged.
    if (!QFileInfo(path).isReadable())
        return SettingFiles::tr("The file cannot be read.");
    const auto type = typeIn(path);
    if (!type)
        return SettingFiles::tr("It is damaged, or no setting of a channel strip.");
    if (!channelStripSettingFits(*type, channel))
        return SettingFiles::tr("It is made for another kind of channel strip: %1.")
            .arg(stringForTypeAbbreviate(*type, false));
    return {};
}
