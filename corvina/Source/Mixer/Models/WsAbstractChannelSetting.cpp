// The setting of a channel's strip: files, and the comparison with the saved sound.
#include <QFileInfo>
#include <array>

#include "corvina/Source/Mixer/Models/ChannelStripSetting.h"
#include "corvina/Source/Mixer/Models/SettingFiles.h"
#include "corvina/Source/Mixer/Models/WsAbstractChannel.h"
#include "corvina/Source/Models/ConcertDocument.h"
#include "corvina/Source/Models/DocumentError.h"
#include "corvina/Source/Models/WsPreferences.h"
#include "kxfiles/Source/CFileUtilDesktop.h"
#include "pelionpro/core/PlugIns/NeighbourSetting.h"
#include "pelionpro/core/Project/PnDocument.h"
#include "pelionpro/core/Strips/PnStrip.h"
#include "platform/base/HangingDisks.h"
#include "platform/base/LargestSizes.h"
#include "platform/base/Log.h"
#include "platform/base/ReadFile.h"
#include "platform/model/files/LinkedFolders.h"

namespace {

// Loads, saves, resets and compares the setting of a channel's strip, and steps to the
// neighbouring setting files. The ChannelStripSetting in m_shared holds the state: the origin
// (path, name and category), whether the strip was edited, and the comparison. Loading hands it
// the data together with an origin made by originOf(), and saving writes the file first and
// reports the new origin afterwards. Stepping uses the ordinary loading of a file, so it leaves
// the same state behind.
std::vector<uint8_t> bytesOf(const QByteArray& data) { return {data.begin(), data.end()}; }

QString withoutExtension(const QString& fileName)
{
    // Case does not matter: "Lead.CST" becomes "Lead", while "Lead.v2" stays whole.
    return fileName.endsWith(".cst", Qt::CaseInsensitive) ? fileName.chopped(4) : fileName;
}

ChannelStripSetting::Origin originOf(const QString& path, const QString& fileName, const QString& category)
{
    // A file with this prefix serves as a template for new strips, so the channel gets no path,
    // name or category from it.
    return fileName.startsWith(newStripPrefix)
        ? ChannelStripSetting::Origin()
        : ChannelStripSetting::Origin {path, withoutExtension(fileName), category};
}

// Steps through the settings that the menu lists beside the current one; if it is not in the menu, through its folder.
void loadNeighbour(WsAbstractChannel& channel, int step)
{
    const QFileInfo current(channel.channelStripPath());
    // Asked before the folders are read, because a disk that does not answer could block the
    // program here.
    if (!doesDiskAnswer(current.path().toStdString(), diskStart))
        return;
    const auto folder = placeToRead(current.path());  // as the library loads it
    QStringList listed;
    for (const auto& each : WsPreferences::channelSettingsFolders(channel.type()))
        if (const auto place = placeToRead(each); !place.isEmpty())
            listed.append(place);
    // The added slashes make whole folder names match: "/Settings" is found around
    // "/Settings/Bass" and around itself, but not around "/Settings2".
    const auto around =
        std::ranges::find_if(listed, [&](const auto& each) { return (folder + '/').startsWith(each + '/'); });
    if (around != listed.end()) {
        // The same subfolder is looked for in all listed folders. With "/A" and "/B" listed and
        // the current folder "/B/Bass", place is "/Bass" and the list becomes "/A/Bass",
        // "/B/Bass". It is taken before the loop because around points into the list that the loop
        // changes.
        const auto place = folder.mid(around->size());
        for (auto& each : listed)
            each += place;
    } else if (!folder.isEmpty()) {
        // If the current folder is empty, this is skipped and the folders of the menu themselves
        // are used.
        listed = {folder};
    }
    loadNeighbourSetting(
        channelStripFilesIn(listed), folder + '/' + current.fileName(), step, [&](const QString& path) {
            return isChannelStripFile(path)
                && channel.loadChannelStripWithContentsOfFileRestoreInputMonitoring(path, false);
        });
}

}  // namespace

// The constructor and destructor are defined here, where ChannelStripSetting is a complete type,
// as unique_ptr needs it to delete the object.
WsAbstractChannel::Shared::Shared() : setting(std::make_unique<ChannelStripSetting>()) {}
WsAbstractChannel::Shared::~Shared() = default;

QString WsAbstractChannel::channelStripPath() const { return m_shared->setting->origin().path; }
bool WsAbstractChannel::isChannelStripDirty() const { return m_shared->setting->isDirty(); }

QString WsAbstractChannel::channelStripTitle() const
{
    const auto& name = m_shared->setting->origin().name;
    // An edited setting no longer matches its name and is shown as "Manual". A strip without a
    // name keeps an empty title, edited or not.
    return !name.isEmpty() && isChannelStripDirty() ? tr("Manual") : name;
}

void WsAbstractChannel::willEditStrip() { m_shared->setting->willEdit(*this); }

// ---- Loading and saving ----

bool WsAbstractChannel::loadChannelStripWithContentsOfFileRestoreInputMonitoring(
    const QString& path, bool restoresInputMonitoring)
{
    // A file that cannot be read is treated as empty data.
    const auto data = readFile(path.toStdString(), largest::setting).value_or(std::vector<uint8_t>());
    const auto setting = PnGetStripDataInfo(data);
    // The category is stored in the data itself, so the data must be understood before the origin
    // can be made.
    const bool isLoaded = setting
        && m_shared->setting->load(*this,
            {data, originOf(path, QFileInfo(path).fileName(), QString::fromStdString(setting->category)), restoresInputMonitoring},
            tr("Load Channel Strip Setting"));
    if (isLoaded)
        PnDocumentTellOfMissingPlugIns(pelionDocument(), std::array {instID()});
    else
        logText("Channel strip loading failed!");
    return isLoaded;
}

bool WsAbstractChannel::setChannelStripFromDataWithNameCategoryPathInteractively(
    const QByteArray& data, const QString& name, const QString& category, const QString& path, bool interactively)
{
    // Empty data must be stopped here, because load() with an empty value is what
    // resetChannelStrip() uses to reset the strip.
    if (data.isEmpty()
        || !m_shared->setting->load(
            *this, {bytesOf(data), originOf(path, name, category), true}, tr("Load Channel Strip Setting"))) {
        logText("Channel strip loading failed!");
        return false;
    }
    // Only a choice made by the user, and with a file behind it, belongs in the list of recent
    // settings.
    if (interactively && !path.isEmpty())
        WsPreferences::addRecentChannelStripSettingForChannelType(path, type());
    return true;
}

QString WsAbstractChannel::categoryOfChannelStrip(const QByteArray& data)
{
    const auto setting = PnGetStripDataInfo(bytesOf(data));
    return setting ? QString::fromStdString(setting->category) : QString();
}

bool WsAbstractChannel::resetChannelStrip() { return m_shared->setting->load(*this, {}, tr("Reset Channel Strip")); }

// Returns the text of the error, or nullopt if the file was written.
std::optional<QString> WsAbstractChannel::saveChannelStripToFile(const QString& path)
{
    const auto& category = m_shared->setting->origin().category;
    // The category goes into the data, from where loading and categoryOfChannelStrip() read it
    // back.
    const auto data = PnStripGetHeardData(pelionDocument(), instID(), category.toStdString());
    if (data.empty() || !hasChannelStripSetting())
        return tr("The channel has no strip that can be saved.");
    if (data.size() > largest::setting)  // it could not be loaded again
        return tr("The settings of its plug-ins are too large.");
    if (const auto error = replaceChosenFile(path.toStdString(), data))
        return textForFailedWrite(error, {});
    // The file is written by now, but the strip keeps its former origin and its edited state.
    if (compareActive())
        return std::nullopt;  // the edited sound is another one
    m_shared->setting->didSave(*this, {path, withoutExtension(QFileInfo(path).fileName()), category});
    if (m_document)
        m_document->setDirty(true);  // only the concert stores which file that was
    return std::nullopt;
}

void WsAbstractChannel::channelStripNextAction(QObject*) { loadNeighbour(*this, 1); }
void WsAbstractChannel::channelStripPreviousAction(QObject*) { loadNeighbour(*this, -1); }

// ---- Comparing ----

bool WsAbstractChannel::compareActive() const { return m_shared->setting->isComparing(); }
// setSend() and setSendParameter() call this with false before they edit, so that a change is made
// to the edited sound and not to the saved one.
void WsAbstractChannel::setCompareActive(bool active) { m_shared->setting->compare(*this, active); }
bool WsAbstractChannel::compareEnabled() const { return m_shared->setting->canCompare(); }
