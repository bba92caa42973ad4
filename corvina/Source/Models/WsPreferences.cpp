/*
 * Registers the default preferences, builds the paths of support folders and searches them, and
 * keeps the user's choices of folders and channel strip settings. The searches share
 * supportPlaces(), which puts the open concert first if it is asked for. Chosen folders are stored
 * in abbreviated form and expanded when they are read. The function behind concertFolder() is
 * shared state, which has to be set before a concert can be searched. initialize() must run before
 * code that relies on the registered defaults.
 */
#include "corvina/Source/Models/WsPreferences.h"

#include <QCoreApplication>
#include <QDir>
#include <QFile>
#include <QFileInfo>
#include <QStandardPaths>
#include <algorithm>
#include <bit>

#include "corvina/Source/Foundation/WsStringAdditions.h"
#include "corvina/Source/Models/ChosenFolder.h"
#include "frameworks/KxCore/core/JxHardwareUtilities.h"
#include "platform/base/Folders.h"
#include "platform/base/HeldFolder.h"
#include "platform/base/Log.h"
#include "platform/base/Machine.h"
#include "platform/model/application/UserSettings.h"
#include "platform/model/files/DiskWork.h"
#include "platform/model/files/FileWrapper.h"
#include "platform/model/files/PropertyListFile.h"
#include "platform/model/observing/NotificationCenter.h"

namespace {

UserSettings& settings() { return UserSettings::standard(); }

QString textOf(const std::filesystem::path& path) { return QString::fromStdString(path.string()); }

// The files that come with the program.
QString resources() { return textOf(resourceFolder()); }

QString supportFolder(Domain domain, const char* product) { return textOf(applicationSupportFolder(domain) / product); }

QVariant readResource(const QString& folder, const QString& name)
{
    return readPropertyListFile(folder + "/" + name + ".plist");
}

// A function instead of a path, so that each search asks for the concert that is open at that
// moment. Until it is set, concertFolder() returns an empty path.
std::function<QString()> g_concertFolder;

// The folders with support files, in order of priority. A concert is a folder once it has been saved.
QStringList supportPlaces(bool withDocument)
{
    QStringList places;
    // A concert without a folder is left out. An empty place would turn "/Images" into a folder at
    // the root of the disk.
    if (const auto concert = withDocument ? WsPreferences::concertFolder() : QString(); !concert.isEmpty())
        places.append(concert);
    return places << WsPreferences::userApplicationSupportFolder() << WsPreferences::localApplicationSupportFolder()
                  << resources();
}

// The counterpart of storedPath(). Compare a path with a stored one only after it has passed
// through here, as isChosenForRecordings() does.
QString stored(const QString& path) { return abbreviatePath(path, {}); }
QString storedPath(const QString& key) { return expandPath(settings().stringForKey(key), {}); }

void makeFolderOfUser(const QString& path)
{
    // Missing parent folders get the usual permissions; only the last folder is restricted to its
    // user. If the parents can't be created, the folder isn't tried.
    if (QDir().mkpath(QFileInfo(path).path()))
        QDir().mkdir(path, QFile::ReadOwner | QFile::WriteOwner | QFile::ExeOwner);
}

// The key of a map that describes the folder as ChosenFolder saw it, with its path added under
// pathKey.
constexpr const char* chosenForRecordings = "recordingsFolderAsChosen";
constexpr const char* pathKey = "path";

void storeFolderOfRecordings(const HeldFolder& folder)
{
    auto chosen = ChosenFolder(folder).stored();
    // The path ties the description to the preference. Once the preference names another folder,
    // isChosenForRecordings() no longer compares with this description.
    chosen[pathKey] = stored(WsPreferences::audioRecordingsFolder());
    // Written only if something has changed, since this also runs each time a folder is confirmed.
    // Note that setValue() takes the value first and the key second.
    if (settings().value(chosenForRecordings) != chosen)
        settings().setValue(chosen, chosenForRecordings);
}

constexpr const char* recentSettings = "RecentCSTs";

constexpr const char* channelSettings = "Channel Strip Settings";

QString channelSettingsPlace(WsChannelType type)
{
    return QStringLiteral("%1/%2").arg(channelSettings, WsPreferences::channelSettingsFolderName(type));
}

// The number of the type is the key in the stored map, so renumbering WsChannelType would hand the
// lists of recent settings to other types.
QString recentKey(WsChannelType type) { return QString::number(int(type)); }

}  // namespace

// ---- Defaults ------------------------------------------------------------------------------------------------------

void WsPreferences::initialize()
{
    const bool isPowerPC = JxHardwareUtilities::machineCpuType() == JxHardwareUtilities::PowerPC;
    settings().registerDefaults(basePreferences(resources(), isPowerPC ? "PowerPC" : "Intel",
        JxHardwareUtilities::cpuCount(), QString::fromStdString(machineModel())));
    // Templates and patches go where the chooser and the library look for them; other files go to the user's documents.
    const auto support = userApplicationSupportFolder();
    using Paths = QStandardPaths;
    // Each key ends with the type that is passed to currentOpenPanelDirectoryForType(), which
    // falls back on these folders when the user's choice is gone.
    settings().registerDefaults({
        {"WsCurrentOpenPanelPath_concertTemplate", stored(support + "/Corvina Concerts")},
        {"WsCurrentOpenPanelPath_patch", stored(support + "/Corvina Patches")},
        {"WsCurrentOpenPanelPath_layout", stored(Paths::writableLocation(Paths::DocumentsLocation))},
        {"WsCurrentOpenPanelPath_plates", stored(Paths::writableLocation(Paths::PicturesLocation))},
    });
    // Static, so that the observation lasts until the program ends and a second call doesn't add
    // another observer.
    static const auto observation = settings().observe("ViewingDistance",
        [](const auto&) { NotificationCenter::defaultCenter().post(updateViewingDepthNotification); });
}

QVariantMap WsPreferences::basePreferences(
    const QString& folder, const QString& processor, int processorCount, const QString& model)
{
    const auto count = QString::number(processorCount);
    auto modelLetters = model;
    // Keeps the letters only: "Model7,2" becomes "Model", so that one file can serve a whole
    // series of machines.
    modelLetters.removeIf([](QChar character) { return !character.isLetter(); });
    const QString name = "BasePreferences";

    const auto base = readResource(folder, name);
    // A missing main file isn't fatal: the result starts empty, and the files for particular
    // machines are still added.
    if (base.typeId() != QMetaType::QVariantMap)
        logMessage("%s.plist missing", qUtf8Printable(name));
    auto result = base.toMap();
    // The order matters, since insert() replaces the values of keys that are already there. For
    // "Intel" with 4 processors, the suffixes start with "Intel", "4" and "Intel4". A file without
    // a map adds nothing.
    for (const auto& suffix : {processor, count, processor + count, modelLetters, model}) {
        // An empty suffix would read the main file again and put its general values over the
        // special ones. A slash would lead to a different folder.
        if (!suffix.isEmpty() && !suffix.contains('/'))  // the model of the machine is an arbitrary text
            result.insert(readResource(folder, name + suffix).toMap());
    }
    return result;
}

void WsPreferences::setConcertFolder(std::function<QString()> folder) { g_concertFolder = std::move(folder); }
QString WsPreferences::concertFolder() { return g_concertFolder ? g_concertFolder() : QString(); }

QString WsPreferences::appDisplayName() { return QCoreApplication::applicationName(); }

// ---- Folders -------------------------------------------------------------------------------------------------------

QString WsPreferences::localApplicationSupportFolder() { return supportFolder(Domain::Machine, "Pelion"); }
QString WsPreferences::userApplicationSupportFolder() { return supportFolder(Domain::User, "Pelion"); }
QString WsPreferences::localCutterbyFolder() { return supportFolder(Domain::Machine, "Cutterby"); }
QString WsPreferences::userCutterbyFolder() { return supportFolder(Domain::User, "Cutterby"); }

QString WsPreferences::factoryPlugInFolder() { return localApplicationSupportFolder() + "/Plug-In Settings"; }
QString WsPreferences::userPlugInFolder() { return userApplicationSupportFolder() + "/Plug-In Settings"; }
QString WsPreferences::factoryCutterbyPlugInFolder() { return localCutterbyFolder() + "/Plug-In Settings"; }
QString WsPreferences::userCutterbyPlugInFolder() { return userCutterbyFolder() + "/Plug-In Settings"; }

QString WsPreferences::factoryChannelSettingsFolder()
{
    return localApplicationSupportFolder() + "/" + channelSettings;
}

QString WsPreferences::userChannelSettingsFolder() { return userApplicationSupportFolder() + "/" + channelSettings; }

QString WsPreferences::factoryChannelSettingsFolder(WsChannelType type)
{
    return factoryChannelSettingsFolder() + "/" + channelSettingsFolderName(type);
}

QString WsPreferences::userChannelSettingsFolder(WsChannelType type)
{
    return userChannelSettingsFolder() + "/" + channelSettingsFolderName(type);
}

QString WsPreferences::channelSettingsFolderName(WsChannelType type)
{
    // These are names of folders on the disk, so changing one would hide the settings already
    // saved there. Types that share a name share their settings: a setting saved for a Bus is
    // offered for an Aux, too.
    switch (type) {
    case WsChannelType::Audio: return "Track";
    case WsChannelType::Instrument:
    case WsChannelType::ExternalInstrument: return "Instrument";
    case WsChannelType::Input:
    case WsChannelType::OtherInput: return "Input";
    case WsChannelType::Bus:
    case WsChannelType::Aux: return "Bus";
    case WsChannelType::Output: return "Output";
    case WsChannelType::Master: return "Master";
    case WsChannelType::Tuner: break;
    }
    return "Unknown";
}

QStringList WsPreferences::channelSettingsFolders(WsChannelType type)
{
    // Without the concert and without creating anything, so this only looks at the disk.
    return buildSupportFolderListWithDocumentCreateUserFolder(channelSettingsPlace(type), false, false);
}

QString WsPreferences::userChannelSettingPath(const QString& name, WsChannelType type)
{
    auto visible = name;
    // A leading dot would make the file hidden: "..Lead" becomes "Lead".
    while (visible.startsWith('.'))
        visible.remove(0, 1);
    const QString folder = userChannelSettingsFolder(type) + '/', extension = ".cst";
    // A setting that has been saved under a name which USB sticks refuse keeps it.
    const QString known = folder + QString(visible).replace('/', ':').remove(QChar(0)) + extension;
    // The plain form of the name is tried first: "Lead/Pad" becomes "Lead:Pad.cst", which stays
    // inside the folder. It is used only if that file exists on a disk that answers, so saving
    // again replaces it instead of adding a second file. Otherwise FileWrapper::fileName() forms
    // the name.
    return doesDiskAnswer(known) && QFileInfo(known).isFile() ? known
                                                              : folder + FileWrapper::fileName(visible) + extension;
}

QString WsPreferences::velvoChannelSettingsFolderName(WsChannelType type)
{
    switch (type) {
    case WsChannelType::Audio: return "Real";
    case WsChannelType::Instrument:
    case WsChannelType::ExternalInstrument: return "Software";
    case WsChannelType::Master: return "Master";
    default: return {};
    }
}

QString WsPreferences::audioRecordingsFolder() { return storedPath("recordingsFolder"); }
void WsPreferences::setAudioRecordingsFolder(const QString& path)
{
    // The path must be stored first, because storeFolderOfRecordings() reads it back through
    // audioRecordingsFolder().
    settings().setValue(stored(path), "recordingsFolder");
    storeFolderOfRecordings(HeldFolder(path.toStdString()));
}

bool WsPreferences::isChosenForRecordings(const HeldFolder& folder)
{
    const auto known = settings().value(chosenForRecordings).toMap();
    // The folder is refused only if the description belongs to the current preference and was more
    // closed than the folder is now. If the preference has another path than the description,
    // there is nothing to compare, and the folder is recorded as the chosen one.
    if (known[pathKey] == stored(audioRecordingsFolder()) && ChosenFolder::from(known).isMoreClosedThan(folder))
        return false;
    storeFolderOfRecordings(folder);  // the user may have opened it to others since
    return true;
}

// ---- Support files -------------------------------------------------------------------------------------------------

bool WsPreferences::documentScanningEnabled()
{
    // Static, so a change of the preference takes effect when the program is started again.
    static const bool isEnabled = settings().boolForKey("scanConcerts");
    return isEnabled;
}

QStringList WsPreferences::buildSupportFolderListWithDocumentCreateUserFolder(
    const QString& folderName, bool withDocument, bool createUserFolder)
{
    const auto usersFolder = userApplicationSupportFolder() + "/" + folderName;
    // This comes before the search, so that the new folder is part of the result. The disk is
    // asked first, because exists() needs an answer from it.
    if (createUserFolder && doesDiskAnswer(usersFolder) && !QFileInfo::exists(usersFolder))
        makeFolderOfUser(usersFolder);
    QStringList folders;
    for (const auto& place : supportPlaces(withDocument && documentScanningEnabled()))
        folders.append(place + "/" + folderName);
    // Folders on disks that don't answer are dropped first, so that isDir() is asked only about
    // the others.
    folders = foldersThatAnswer(folders);
    folders.removeIf([](const QString& folder) { return !QFileInfo(folder).isDir(); });
    return folders;
}

QStringList WsPreferences::findSupportFileWithDocument(const QString& relativePath, bool withDocument)
{
    QStringList files;
    for (const auto& place : supportPlaces(withDocument)) {
        if (isFileIn(place, relativePath))  // not a pipe, which a concert from elsewhere could contain
            files.append(place + "/" + relativePath);
    }
    return files;
}

QString WsPreferences::getSupportFileWithDocument(const QString& relativePath, bool withDocument)
{
    // value(0) gives an empty string if nothing was found. The order of supportPlaces() decides
    // which of several files wins.
    return findSupportFileWithDocument(relativePath, withDocument).value(0);
}

QString WsPreferences::getSupportFileInFolderWithDocument(
    const QString& fileName, const QString& folderName, bool withDocument)
{
    return getSupportFileWithDocument(folderName + "/" + fileName, withDocument);
}

// ---- Settings of channel strips ------------------------------------------------------------------------------------

QString WsPreferences::channelStripPrefnameForChannelType(WsChannelType type)
{
    return "DefaultCSTPath_" + stringForTypeAbbreviate(type, true);
}

void WsPreferences::setDefaultChannelStripPathForChannelType(const QString& path, WsChannelType type)
{
    // Stored as it comes, without abbreviation, and read back below without expansion. Recent
    // settings are abbreviated, so the two can't be compared directly.
    settings().setValue(path, channelStripPrefnameForChannelType(type));
}

QString WsPreferences::defaultChannelStripPathForChannelType(WsChannelType type)
{
    const auto path = settings().stringForKey(channelStripPrefnameForChannelType(type));
    // A choice whose file is gone, or whose disk doesn't answer, is passed over but not deleted,
    // so it counts again once the file is back.
    if (const QFileInfo file(path); doesDiskAnswer(path) && file.exists() && !file.isDir())
        return path;
    // The default's file name is itself a preference. The search leaves out the concert but starts
    // with the user's folder, so a file of that name there is preferred to the one that comes with
    // the program.
    const auto name = settings().stringForKey("FactoryDefaultCST_" + stringForTypeAbbreviate(type, true));
    return name.isEmpty() ? QString() : getSupportFileInFolderWithDocument(name, channelSettingsPlace(type), false);
}

QStringList WsPreferences::recentChannelStripSettingsForChannelType(WsChannelType type)
{
    return settings().value(recentSettings).toMap().value(recentKey(type)).toStringList();
}

void WsPreferences::addRecentChannelStripSettingForChannelType(const QString& path, WsChannelType type)
{
    auto recent = recentChannelStripSettingsForChannelType(type);
    const int capacity = settings().intForKey("NumberOfRecentCSTs");
    // A capacity that is missing, zero or negative counts as 10.
    addRecentObjectInArrayWithCapacity(stored(path), recent, capacity > 0 ? capacity : 10);
    // The lists of all types are in one map, so the whole map is read, changed in one entry and
    // written back. Storing the one list alone would lose those of the other types.
    auto all = settings().value(recentSettings).toMap();
    all[recentKey(type)] = recent;
    settings().setValue(all, recentSettings);
}

void WsPreferences::addRecentObjectInArrayWithCapacity(const QString& object, QStringList& array, qsizetype capacity)
{
    // An object already in the list only moves: B added to A, B, C gives B, A, C. For a new one,
    // the end is cut off first: with capacity 3, D added to A, B, C leaves A, B and then gives D,
    // A, B. max() keeps the size from becoming negative.
    if (array.removeAll(object) == 0 && array.size() >= capacity)
        array.resize(std::max<qsizetype>(capacity - 1, 0));
    array.prepend(object);
}

// ---- Initial folders of file dialogs -------------------------------------------------------------------------------

void WsPreferences::setCurrentOpenPanelDirectoryForType(const QString& directory, const QString& type)
{
    // The added slashes make the comparison one of whole folder names: with "/tmp" as the
    // temporary folder, "/tmp" itself matches, but "/tmpfiles" doesn't.
    const bool isTemporary = (directory + "/").startsWith(QDir::tempPath() + "/");
    if (!isTemporary && doesDiskAnswer(directory) && QFileInfo(directory).isWritable())
        settings().setValue(stored(directory), "WsCurrentOpenPanelPath_" + type);
}

QString WsPreferences::currentOpenPanelDirectoryForType(const QString& type)
{
    const QString key = "WsCurrentOpenPanelPath_" + type;
    const auto chosen = storedPath(key);
    // The choice is kept in this case, so it is used again as soon as the disk answers.
    if (!doesDiskAnswer(chosen))
        return {};
    if (QFileInfo(chosen).isDir())
        return chosen;
    // Removing the user's choice uncovers the default from initialize(), which the next line reads
    // under the same key. A type without a default ends with an empty path.
    settings().remove(key);
    const auto directory = storedPath(key);
    return !directory.isEmpty() && QDir().mkpath(directory) ? directory : QString();
}

// ---- Audio ---------------------------------------------------------------------------------------------------------

int WsPreferences::audioLatencyEnum()
{
    const int frames = settings().intForKey("AudioLatency");
    // 512 takes 10 bits and gives 0, 256 takes 9 and gives -1, 1024 takes 11 and gives 1. Sizes
    // between powers of two are rounded down: 600 also gives 0. max() is needed because a negative
    // number would become a huge unsigned one; zero and below give -10.
    return int(std::bit_width(unsigned(std::max(frames, 0)))) - 10;
}

void WsPreferences::setAudioSafetyBuffer(bool isOn)
{
    // The file holds a list of two maps: the first for the buffer being off, the second for on.
    // Without both, no preference is touched.
    const auto presets = readResource(resources(), "SafetyBuffer").toList();
    if (presets.size() < 2) {
        logText("SafetyBuffer.plist missing");
        return;
    }
    const auto values = presets[isOn].toMap();
    // Each entry is written as a setting of its own and replaces the value that was stored there,
    // including one the user has set.
    for (auto value = values.begin(); value != values.end(); ++value)
        settings().setValue(*value, value.key());
}
