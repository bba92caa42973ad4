// The manager of content packs with libraries that are laid out by hand.
#include <gtest/gtest.h>

#include <QComboBox>
#include <QFileInfo>
#include <QMenu>
#include <algorithm>
#include <map>

#include "pelionloopbrowser/LoopBrowserNotifications.h"
#include "pelionloopbrowser/Offered/VelvoLibraryModel.h"
#include "pelionloopbrowser/Packs/DfVelvoManager.h"
#include "pelionloopbrowser/tests/OwnHome.h"
#include "platform/base/Log.h"
#include "platform/model/archives/PropertyList.h"
#include "platform/model/observing/NotificationCenter.h"

namespace {

// The index of loops, as the search engine would have it.
struct IndexForTests {
    // The defaults describe a folder that is indexed, present and switched on, so a test only has
    // to set what differs.
    struct Folder {
        int count = 1;
        bool isEnabled = true;
        bool isMissing = false;
        bool isUnfinished = false;
    };
    // Keyed by the full path of the folder. The index belongs to the fixture, not to a manager, so
    // what one manager switches off, marks as missing or forgets is what the next one finds.
    std::map<QString, Folder> folders;
};

// Lets a manager read and change the index of the test. Lookups with operator[] add an entry in
// the default state when the path is unknown, so a test that asks whether a folder was forgotten
// has to use contains().
class LoopFoldersForTests : public LoopFolders {
public:
    explicit LoopFoldersForTests(IndexForTests& index) : m_index(index) {}
    QStringList folders() override
    {
        // The paths are copied, so a caller can forget folders while going through the list
        // without invalidating an iterator of the map.
        QStringList paths;
        for (const auto& [path, folder] : m_index.folders)
            paths.append(path);
        return paths;
    }
    bool isEmpty(const QString& folder) override { return m_index.folders[folder].count == 0; }
    bool isUnfinished(const QString& folder) override { return m_index.folders[folder].isUnfinished; }
    bool isOnTheWeb(const QString&) override { return false; }
    bool isEnabled(const QString& folder) override { return m_index.folders[folder].isEnabled; }
    void setEnabled(const QString& folder, bool enabled) override
    {
        // Uses find() and not operator[], so that switching a folder that has been forgotten does
        // not bring it back into the index.
        if (const auto found = m_index.folders.find(folder); found != m_index.folders.end())
            found->second.isEnabled = enabled;
    }
    void setMissing(const QString& folder, bool isMissing) override { m_index.folders[folder].isMissing = isMissing; }
    void forget(const QString& folder) override { m_index.folders.erase(folder); }

private:
    // Only referred to, so the index has to outlive the manager that owns this object.
    IndexForTests& m_index;
};

struct ContentPacks : testing::Test {
    // Destroys the manager while the index, the home and the log are all still there. Members go
    // in reverse order of declaration, so without this the log would be gone before the manager.
    ~ContentPacks() override { stop(); }

    // As the program would at its next start.
    DfVelvoManager& start()
    {
        // The new manager is fully built before the assignment destroys the old one, so both exist
        // for a moment. A reference from an earlier start() dangles afterwards; tests that start
        // again use the new result or the member.
        manager = std::make_unique<DfVelvoManager>(std::make_unique<LoopFoldersForTests>(index));
        return *manager;
    }
    void stop() { manager.reset(); }

    // The name is made of maker and product: for "Velden/Strings" the tests expect a library
    // called Strings whose manufacturer is Velden.
    QString pack(const QString& name) const { return home.machine() + "/Brimble Content/" + name; }
    // The name is made of category and setting: "Solo/Cello" becomes Track
    // Settings/Software/Solo/Cello.cst inside the library. The result is the path that tests
    // compare with what the manager returns.
    QString channelStrip(const QString& library, const QString& name) const
    {
        return OwnHome::write(library + "/Track Settings/Software/" + name + ".cst");
    }
    QString factoryLibrary() const { return home.machine() + "/Brimble/Instrument Library"; }
    QString loops(const QString& name)
    {
        const auto folder = home.machine() + "/Audio/Korvan Loops/" + name;
        OwnHome::write(folder + "/loop.caf");
        // Puts the folder into the index in its default state, even if it was there before, so
        // changes to its flags have to follow this call.
        index.folders[folder] = {};
        return folder;
    }
    void registerPackages(const QVariantMap& packages) const
    {
        OwnHome::write(
            home.machine() + "/Brimble/Package Registry.plist", writePropertyList(packages, PropertyListFormat::Xml));
    }

    const OwnHome home;
    IndexForTests index;
    std::unique_ptr<DfVelvoManager> manager;
    LogCapture log;  // a machine without the consumer product has no registry, which is logged
};

// Keeps the order of the list, so that one comparison checks both which libraries there are and
// how they are sorted.
std::string names(const QList<VelvoLibrary>& libraries)
{
    QStringList all;
    for (const auto& library : libraries)
        all.append(library.displayName);
    return all.join(", ").toStdString();
}

// Goes through sorted(), so the text does not depend on the order in which the collection holds
// its keys.
std::string names(const VelvoLibraries& libraries) { return names(sorted(libraries)); }

std::string fileNames(const QStringList& paths)
{
    QStringList all;
    for (const auto& path : paths)
        all.append(QFileInfo(path).fileName());
    return all.join(", ").toStdString();
}

// Rows without text, such as separators, become "-", which keeps each row visible and lets a test
// count positions in the expected text.
std::string rows(const QComboBox& popUp)
{
    QStringList all;
    for (int row = 0; row < popUp.count(); ++row)
        all.append(popUp.itemText(row).isEmpty() ? "-" : popUp.itemText(row));
    return all.join(", ").toStdString();
}

// Separators are put in brackets, because a titled section of a menu is a separator with text.
// Other titles are trimmed, so indentation does not matter.
std::string actions(const QMenu& menu)
{
    QStringList all;
    for (const auto* action : menu.actions())
        all.append(action->isSeparator() ? '[' + action->text() + ']' : action->text().trimmed());
    return all.join(", ").toStdString();
}

// Null if no action has that title or if the action has no menu. The title has to be given as the
// action holds it, with "&&" for an ampersand.
QMenu* submenu(const QMenu& menu, const QString& title)
{
    const auto actions = menu.actions();
    const auto found =
        std::ranges::find_if(actions, [&](const QAction* action) { return action->text().trimmed() == title; });
    return found == actions.end() ? nullptr : (*found)->menu();
}

TEST_F(ContentPacks, listLibrariesCategoriesAndChannelStrips)
{
    const auto strings = pack("Velden/Strings") + "/Instrument Library";
    channelStrip(strings, "Solo/Cello");
    channelStrip(strings, "Solo/Viola");
    channelStrip(strings, "ensemble/10 Violins");
    channelStrip(strings, "ensemble/2 Violins");
    // The hidden file and the text file below must not turn up among the settings.
    channelStrip(strings, "ensemble/.hidden");
    OwnHome::write(strings + "/Track Settings/Software/Solo/notes.txt");
    channelStrip(pack("Aalto/Brass") + "/Instrument Library", "Solo/Tuba");
    // Voices has settings for the track type Real only, so it is in the list of all libraries but
    // not in the one for Software.
    OwnHome::write(pack("Aalto/Voices") + "/Instrument Library/Track Settings/Real/Choir/Hall.cst");

    auto& packs = start();
    EXPECT_EQ(names(packs.sortedInstrLibraries()), "Brimble, Brass, Voices, Strings") << "by their makers' names";
    EXPECT_EQ(names(packs.sortedInstrumentLibrariesForTrackType("Software")), "Brass, Strings");
    const auto categories = packs.categoryNamesForTrackTypeAndVelvoKeyName("Software", "Strings");
    // Case is ignored in sorting: by character codes "Solo" would come before "ensemble".
    EXPECT_EQ(categories, QStringList({"ensemble", "Solo"}));
    const auto settings = [&](const QString& category) {
        return packs.channelStripsForTrackTypeAndCategoryAndVelvoKeyName("Software", category, "Strings");
    };
    EXPECT_EQ(fileNames(*settings("Solo")), "Cello.cst, Viola.cst");
    // Numbers in names are compared by value, so 2 comes before 10, although "1" sorts before "2"
    // as text.
    EXPECT_EQ(fileNames(*settings("ensemble")), "2 Violins.cst, 10 Violins.cst");

    // An empty list means that the library is known but has nothing for this track type; no value
    // at all means that there is no library with this key. Callers have to tell the two apart
    // before they dereference.
    EXPECT_EQ(packs.categoryNamesForTrackTypeAndVelvoKeyName("Master", "Strings"), QStringList()) << "has none";
    EXPECT_EQ(packs.categoryNamesForTrackTypeAndVelvoKeyName("Software", "Harps"), std::nullopt) << "is none";

    // Written while the manager is running and asked for without a new start, so the categories
    // must not be fixed when the manager is built.
    channelStrip(strings, "New/Harp");
    EXPECT_EQ(packs.categoryNamesForTrackTypeAndVelvoKeyName("Software", "Strings")->size(), 3) << "shows at once";
}

TEST_F(ContentPacks, remainOfTwoMakersWithOneName)
{
    channelStrip(pack("Aalto/Strings") + "/Instrument Library", "Solo/Cello");
    channelStrip(pack("Velden/Strings") + "/Instrument Library", "Solo/Viola");
    // The second run meets what the first has stored. Both libraries must be found again, neither
    // merged into one nor listed twice.
    for (int run = 0; run < 2; ++run)
        EXPECT_EQ(names(start().sortedInstrLibraries()), "Brimble, Strings, Strings");
    std::filesystem::remove_all(pack("Aalto").toStdString());
    const auto left = start().sortedInstrLibraries();
    // Stops the test here if the list differs, since last() needs a list that is not empty.
    ASSERT_EQ(names(left), "Brimble, Strings");
    EXPECT_EQ(left.last().manufacturer, "Velden");
}

// Of any three libraries, in any order.
TEST(VelvoLibraries, haveOneOrder)
{
    // The maker outweighs the name: Z by aalto comes before A by Velden. The three special keys
    // come first, then Korvan's libraries, ahead of aalto, with Brimble before Amber. Case does
    // not count, so cobalt follows Amber, and an unknown manufacturer comes last.
    const QList<VelvoLibrary> inOrder {
        {.key = velvoKey::user, .displayName = "Z"},
        {.key = velvoKey::sharedLoops, .displayName = "Loops"},
        {.key = velvoKey::oldUser, .displayName = "Settings"},
        {.key = "1", .displayName = "Brimble", .manufacturer = "Korvan Inc."},
        {.key = "2", .displayName = "Amber", .manufacturer = "Korvan"},
        {.key = "3", .displayName = "cobalt", .manufacturer = "Korvan"},
        {.key = "4", .displayName = "Z", .manufacturer = "aalto"},
        {.key = "5", .displayName = "A", .manufacturer = "Velden"},
        {.key = "6", .displayName = "A", .manufacturer = unknownManufacturer},
    };
    // Keys are compared and not names, because the names Z and A each occur twice and would hide a
    // swap.
    std::string expected;
    for (const auto& library : inOrder)
        expected += library.key.toStdString();
    VelvoLibraries libraries;
    for (const auto& library : inOrder)
        libraries[library.key] = library;
    std::string found;
    for (const auto& library : sorted(libraries))
        found += library.key.toStdString();
    EXPECT_EQ(found, expected);
}

TEST_F(ContentPacks, showSettingsInTheSharedFoldersThatNoPackHasPutThere)
{
    const auto listed = channelStrip(factoryLibrary(), "Keys/Listed");
    const auto own = channelStrip(factoryLibrary(), "Keys/Own");
    channelStrip(factoryLibrary(), "Pads/Soft");
    // This file is named in the receipt but never written, so it must not be offered as a setting
    // of Amber.
    const auto missing = factoryLibrary() + "/Track Settings/Software/Keys/Missing.cst";
    // The receipt is given as "/Receipts/Amber.pkg" but lies below the machine folder of the test,
    // so such paths are taken relative to that folder. The list names the files in the shared
    // folder that belong to Amber.
    registerPackages({{"Amber",
        QVariantMap {{"Receipt", "/Receipts/Amber.pkg"}, {"Manufacturer", "Korvan GmbH"},
            {"_DfReceiptCSTs", QStringList {listed, missing}}}}});
    OwnHome::write(home.machine() + "/Receipts/Amber.pkg/Contents/Info.plist");

    auto& packs = start();
    EXPECT_EQ(names(packs.sortedInstrumentLibrariesForTrackType("Software")),
        "Shared Brimble Settings on this computer, Amber");
    EXPECT_TRUE(packs.isAnyKorvanVelvoAvailable());
    EXPECT_EQ(
        *packs.channelStripsForTrackTypeAndCategoryAndVelvoKeyName("Software", "Keys", "Amber"), QStringList(listed));
    // Own.cst is in the same folder as Listed.cst but in no receipt, so it falls to the library of
    // shared settings.
    EXPECT_EQ(*packs.channelStripsForTrackTypeAndCategoryAndVelvoKeyName("Software", "Keys", velvoKey::oldUser),
        QStringList(own));
    // Categories and settings of several libraries are merged: Keys occurs in both libraries but
    // is named once.
    EXPECT_EQ(packs.enabledCategoryNamesForTrackType("Software"), QStringList({"Keys", "Pads"}));
    EXPECT_EQ(fileNames(packs.enabledChannelStripsForTrackTypeAndCategory("Software", "Keys")), "Listed.cst, Own.cst");

    // Without its receipt the pack is gone, and what it has left behind is the user's.
    std::filesystem::remove_all((home.machine() + "/Receipts").toStdString());
    // The registry still has its entry for Amber, so a missing receipt is enough to drop the
    // library.
    EXPECT_EQ(
        names(start().sortedInstrumentLibrariesForTrackType("Software")), "Shared Brimble Settings on this computer");
}

TEST_F(ContentPacks, offerTheUsersOwnSettingBeforeOthersOfThatName)
{
    // Three libraries now have Keys/Soft for the same track type. The merged list keeps one entry
    // for that name, and it has to be the user's file.
    const auto ofUser = channelStrip(home.user() + "/Brimble/Instrument Library", "Keys/Soft");
    channelStrip(pack("Velden/Keys") + "/Instrument Library", "Keys/Soft");
    channelStrip(factoryLibrary(), "Keys/Soft");
    auto& packs = start();
    EXPECT_EQ(packs.enabledChannelStripsForTrackTypeAndCategory("Software", "Keys"), QStringList(ofUser));
    // The path is that of the user's file, but the question is whether a file with the same track
    // type, category and name exists elsewhere. The factory library and the pack both have one.
    EXPECT_TRUE(packs.trackSettingExistsInNonUserFolder(ofUser));
    EXPECT_FALSE(packs.trackSettingExistsInNonUserFolder(ofUser + "2"));
    EXPECT_FALSE(packs.trackSettingExistsInNonUserFolder("Keys/Soft.cst")) << "of no track type";
}

TEST_F(ContentPacks, comeFromTheRegistryOfInstallers)
{
    const auto update = home.machine() + "/update";
    const auto piano = channelStrip(update, "Keys/Piano");
    const auto amber = home.machine() + "/amber";
    channelStrip(amber, "Pads/Soft");
    OwnHome::write(home.machine() + "/templates/Song.ltfd");
    // Five kinds of entry: a part of Brimble, a package with a library and templates, an entry
    // that is passed over silently, one that leads to no content, and one that is not even a map.
    // Only the last two are logged.
    registerPackages({
        {"Brimble 1.2", QVariantMap {{"Manufacturer", "Korvan"}, {"Instrument Library", update}}},
        {"Amber",
            QVariantMap {{"Instrument Library", amber}, {"Lanternfold Templates", home.machine() + "/templates"}}},
        {"Later", QVariantMap {{"Show Content Update", true}}},
        {"Wrong", QVariantMap {{"Manufacturer", "Korvan"}}},
        {"Worse", "text"},
    });
    auto& packs = start();
    const auto path = (home.machine() + "/Brimble/Package Registry.plist").toStdString();
    // The entries are read in the order of their keys, so "Worse" is reported before "Wrong",
    // although it is written after it above.
    EXPECT_EQ(log.take(),
        "Invalid entry found in \"" + path + "\" for key \"Worse\"\nInvalid entry found in \"" + path
            + "\" for key \"Wrong\"\n");
    EXPECT_EQ(names(packs.sortedInstrLibraries()), "Brimble, Amber") << "parts of Brimble are no libraries";
    // The folder registered for "Brimble 1.2" is added to the Brimble library, whose key then
    // gives the settings from there.
    EXPECT_EQ(*packs.channelStripsForTrackTypeAndCategoryAndVelvoKeyName("Software", "Keys", velvoKey::brimble),
        QStringList(piano));
    EXPECT_TRUE(packs.allTrackSettingsFoldersForTrackType("Software").contains(update + "/Track Settings/Software"));
    EXPECT_EQ(fileNames(packs.lanternfoldTemplates()), "Song.ltfd");
}

TEST_F(ContentPacks, leaveAFolderToThePackageThatOwnsItNow)
{
    const auto folder = pack("Velden/Amber") + "/Instrument Library";
    channelStrip(folder, "Keys/Soft");
    EXPECT_EQ(names(start().sortedInstrLibraries()), "Brimble, Amber");
    const auto link = home.machine() + "/link";
    // The package names the folder through a link, so the two paths differ as text and only match
    // once the link is resolved. Otherwise the same content would be listed twice, as Amber and as
    // Amber Deluxe.
    std::filesystem::create_directory_symlink(folder.toStdString(), link.toStdString());
    registerPackages({{"Amber Deluxe", QVariantMap {{"Instrument Library", link}}}});
    EXPECT_EQ(names(start().sortedInstrLibraries()), "Brimble, Amber Deluxe");
}

TEST_F(ContentPacks, areAllSwitchedOnUnlessItIsOneAlone)
{
    for (const char* name : {"Velden/A", "Velden/B", "Velden/C"})
        channelStrip(pack(name) + "/Instrument Library", "Keys/Soft");
    // Each letter of the text is the key of a wanted library, so its length is the number expected
    // to be on. The choice has to hold in the running manager, whatever it is; the result shows
    // what is left of it after the next start.
    const auto startWith = [&](const QString& wanted) {
        start().enableLibraries(
            VelvoSide::Instruments, [&](const VelvoLibrary& library) { return wanted.contains(library.key); });
        EXPECT_EQ(manager->enabledInstrLibraries().size(), wanted.size());
        return names(start().enabledInstrLibraries());
    };
    EXPECT_EQ(startWith("B"), "B");
    // Two of four were on, which the next start does not keep: everything is on again. With "B"
    // alone above, the choice survives, and with none it does not.
    EXPECT_EQ(startWith("AB"), "Brimble, A, B, C");
    EXPECT_EQ(startWith(""), "Brimble, A, B, C");

    // Stores a single choice for the instruments and, below, one for the loops, so that both sides
    // have something to lose when the version changes.
    startWith("B");
    const auto funk = loops("Velden/Funk");
    loops("Velden/Soul");
    start().enableLibraries(VelvoSide::Loops, [&](const VelvoLibrary& library) { return library.key == funk; });
    EXPECT_EQ(names(start().enabledLoopLibraries()), "Funk");
    // The value comes first and the key second. The next start finds a version other than its own,
    // drops both choices and writes "9.3".
    home.settings().setValue("9.2", "QVDVersion9");
    EXPECT_EQ(names(start().enabledInstrLibraries()), "Brimble, A, B, C") << "what an older version stored is void";
    // Asks the manager that has just met the old version, without starting another.
    EXPECT_EQ(names(manager->enabledLoopLibraries()), "Funk, Soul");
    EXPECT_EQ(home.settings().stringForKey("QVDVersion9"), "9.3");
}

TEST_F(ContentPacks, keepTheirStoredStateButNotAnOldName)
{
    // Started only to have the database written, so that there is an entry for Brimble to change.
    start();
    auto stored = home.settings().value("QVDDatabase9").toMap();
    const auto change = [&](const QString& library, const QVariantMap& values) {
        // toMap() gives a copy, so the changed entry has to be put back into the stored map.
        auto entry = stored[library].toMap();
        entry.insert(values);
        stored[library] = entry;
    };
    change(velvoKey::brimble, {{"_DfDisplayName", "Fog"}, {"_DfDemoSongsToQuery", QStringList("Rain")}});
    stored["Broken"] = "text";
    home.settings().setValue(stored, "QVDDatabase9");
    const auto brimble = start().allLibraries()[velvoKey::brimble];
    // The name is worked out anew at each start and wins over the stored "Fog", while the value
    // under a key without a field of its own is kept in others.
    EXPECT_EQ(brimble.displayName, "Brimble");
    EXPECT_EQ(brimble.others["_DfDemoSongsToQuery"], QStringList("Rain"));
    // An entry that is not a map is dropped and does not become a library.
    EXPECT_FALSE(manager->allLibraries().contains("Broken"));
}

TEST_F(ContentPacks, followTheFoldersOfLoops)
{
    const auto brimble = loops("Korvan/Korvan Loops for Brimble");
    const auto funk = loops("Velden/Funk");
    const auto empty = loops("Velden/Empty");
    const auto gone = home.machine() + "/gone";
    index.folders[empty].count = 0;
    // In the index but never created on disk.
    index.folders[gone] = {};
    auto& packs = start();
    EXPECT_EQ(names(packs.sortedLoopLibraries()), "Brimble, Funk");
    // Libraries of loops have the path of their folder as key, and their maker is the name of the
    // folder above.
    EXPECT_EQ(packs.loopLibraries()[funk].manufacturer, "Velden");
    EXPECT_EQ(packs.availableLoopPaths(), QStringList({funk, brimble}));
    // An empty folder is forgotten, but one that is gone from the disk is only marked as missing.
    // contains() is used here because operator[] would add the entry that is being asked about.
    EXPECT_FALSE(index.folders.contains(empty));
    EXPECT_TRUE(index.folders[gone].isMissing);
    EXPECT_EQ(packs.defaultLoopLibraryPathForRelocatedPath(brimble + "/loop.caf"), brimble);
    // A common beginning is not enough: the folder with " 2" at its end is a neighbour and not
    // inside the library.
    EXPECT_EQ(packs.defaultLoopLibraryPathForRelocatedPath(brimble + " 2/loop.caf"), "");

    const auto fresh = loops("Velden/Fresh");  // its first loops are being indexed, or were when the program was killed
    // Empty like the one that was forgotten above, but unfinished, which is what keeps it in the
    // index.
    index.folders[fresh] = {.count = 0, .isUnfinished = true};
    // Makes the running manager look at the folders again, without a new start.
    NotificationCenter::defaultCenter().post(loopbrowser::loopLibraryWillChange);
    EXPECT_TRUE(index.folders.contains(fresh));
    EXPECT_EQ(names(packs.sortedLoopLibraries()), "Brimble, Fresh, Funk");
}

TEST_F(ContentPacks, areAsTheOthersWhenTheirDiskIsBack)
{
    const auto funk = loops("Velden/Funk");
    const auto disk = loops("Velden/Disk");
    const auto away = disk + " is away";
    // Reads the index itself and not the manager, since these two flags decide here what counts as
    // found.
    const auto found = [&] {
        QStringList names;
        for (const auto& [path, folder] : index.folders)
            if (folder.isEnabled && !folder.isMissing)
                names.append(QFileInfo(path).fileName());
        return names.join(", ").toStdString();
    };
    start();
    // Only the folder moves; the index keeps its entry under the old path, which the next start
    // marks as missing.
    ASSERT_TRUE(QFile::rename(disk, away));
    start();
    EXPECT_EQ(found(), "Funk");
    ASSERT_TRUE(QFile::rename(away, disk));
    start();
    EXPECT_EQ(found(), "Disk, Funk");

    // With Disk away, Funk would otherwise be the only library left, and choosing it would be no
    // different from having all on.
    loops("Velden/Soul");
    start();
    ASSERT_TRUE(QFile::rename(disk, away));
    // The choice is made while Disk is missing, yet it has to apply to Disk too when it comes
    // back.
    start().enableLibraries(VelvoSide::Loops, [&](const VelvoLibrary& library) { return library.key == funk; });
    ASSERT_TRUE(QFile::rename(away, disk));
    start();
    EXPECT_EQ(found(), "Funk") << "which was chosen alone";
}

TEST_F(ContentPacks, areChosenInAPopUp)
{
    channelStrip(home.user() + "/Brimble/Instrument Library", "Keys/Soft");
    for (const char* name : {"Velden/Strings", "Velden/Brass", "Aalto/Voices"})
        channelStrip(pack(name) + "/Instrument Library", "Keys/Soft");
    auto& packs = start();
    int announced = 0;
    const auto observation = NotificationCenter::defaultCenter().addObserver(
        DfVelvoManager::instrumentLibraryChangedNotification, [&] { ++announced; });
    QComboBox popUp;
    // Acts as a user would: setCurrentIndex() does not emit activated(), so the signal is sent by
    // hand. The pop-up is filled anew before, to have the current rows, and after, to show the new
    // state.
    const auto choose = [&](const char* title) {
        packs.setupInstrLibrPopUp(popUp);
        const int row = popUp.findText(title);
        EXPECT_GE(row, 0) << title;
        popUp.setCurrentIndex(row);
        emit popUp.activated(row);
        packs.setupInstrLibrPopUp(popUp);
    };
    packs.setupInstrLibrPopUp(popUp);
    const std::string libraries = "My Brimble Settings, -, Brimble, -, Aalto, Voices, -, Velden, Brass, Strings";
    EXPECT_EQ(rows(popUp), "Show All, -, " + libraries);
    EXPECT_EQ(popUp.currentText(), "Show All");

    choose("Strings");
    EXPECT_EQ(rows(popUp), "Show All, -, " + libraries);
    EXPECT_EQ(popUp.currentText(), "Strings");
    EXPECT_EQ(names(packs.enabledInstrLibraries()), "Strings");
    EXPECT_EQ(announced, 1);
    const auto stored = home.settings().value("QVDDatabase9").toMap();
    EXPECT_TRUE(stored["Strings"].toMap()["_DfILEnabled"].toBool());
    // Compared as a stored value, because toBool() would also give false if nothing had been
    // stored for Brass.
    EXPECT_EQ(stored["Brass"].toMap()["_DfILEnabled"], false);

    // Two of five libraries are on, neither one nor all, and that is when the row "Multiple
    // Selection" appears.
    packs.enableLibraries(
        VelvoSide::Instruments, [](const VelvoLibrary& library) { return library.manufacturer == "Velden"; });
    // Reset after the call above, so that only announcements caused by the choice in the pop-up
    // are counted.
    announced = 0;
    // This row describes a state and is no library: choosing it changes nothing and announces
    // nothing.
    choose("Multiple Selection");
    EXPECT_EQ(rows(popUp), "Show All, -, Multiple Selection, -, " + libraries);
    EXPECT_EQ(names(packs.enabledInstrLibraries()), "Brass, Strings");
    EXPECT_EQ(announced, 0);
    choose("Show All");
    EXPECT_EQ(packs.enabledInstrLibraries().size(), 5);
}

// A pack can be called like a row that is none.
TEST_F(ContentPacks, areToldFromTheOtherRowsByMoreThanTheirName)
{
    channelStrip(pack("Velden/Show All") + "/Instrument Library", "Keys/Soft");
    channelStrip(pack("Velden/Strings") + "/Instrument Library", "Keys/Soft");
    QComboBox popUp;
    start().setupInstrLibrPopUp(popUp);
    ASSERT_EQ(rows(popUp), "Show All, -, Brimble, -, Velden, Show All, Strings");
    // Counted from 0, row 5 is the pack and row 0 the command of the same name. Going by the text
    // would find row 0 first and switch everything on.
    emit popUp.activated(5);
    EXPECT_EQ(names(manager->enabledInstrLibraries()), "Show All");
}

TEST_F(ContentPacks, switchTheirLoopsInTheSearch)
{
    const auto funk = loops("Velden/Funk");
    const auto soul = loops("Velden/Soul");
    const auto brimble = loops("Korvan/Korvan Loops for Brimble");
    auto& packs = start();
    QComboBox popUp;
    std::string heard;
    auto& center = NotificationCenter::defaultCenter();
    const auto first = center.addObserver(loopbrowser::loopLibraryWillChange, [&] {
        // Fills the pop-up again in the middle of handling its own signal, so the chosen row has
        // to be read before this notification is posted.
        packs.setupLoopLibrPopUp(popUp);  // as a loop browser does, while it is being chosen in
        heard += "will ";
    });
    const auto second = center.addObserver(loopbrowser::loopLibraryChanged, [&] { heard += "did "; });
    packs.setupLoopLibrPopUp(popUp);
    ASSERT_EQ(rows(popUp), "Show All, -, Brimble, -, Velden, Funk, Soul");
    emit popUp.activated(6);
    EXPECT_EQ(heard, "will did ");
    // Emitting the signal does not move the current row, so Soul is shown only because the pop-up
    // was set up from the new state.
    EXPECT_EQ(popUp.currentText(), "Soul");
    EXPECT_FALSE(index.folders[funk].isEnabled || index.folders[brimble].isEnabled);
    EXPECT_TRUE(index.folders[soul].isEnabled);
    // Row 0 is "Show All", which has to switch the folders in the index back on as well.
    emit popUp.activated(0);
    EXPECT_TRUE(index.folders[funk].isEnabled && index.folders[brimble].isEnabled);
}

TEST_F(ContentPacks, offerTheirSettingsInMenus)
{
    const auto strings = pack("Velden/Strings & Co") + "/Instrument Library";
    const auto cello = channelStrip(strings, "Solo/Cello");
    OwnHome::write(pack("Aalto/Rooms") + "/Instrument Library/Plug-In Settings/Reverb/Hall.pst");
    // A category without settings must not get a submenu.
    std::filesystem::create_directories((strings + "/Track Settings/Software/Empty").toStdString());
    auto& packs = start();
    // The menus list libraries whether they are switched on or not, so everything is off here.
    packs.enableLibraries(VelvoSide::Instruments, [](const VelvoLibrary&) { return false; });

    QMenu menu;
    packs.setupChannelStripsMenuForTrackType(menu, "Software");
    // A single "&" in the title of a Qt action marks a shortcut, so it is doubled to be shown.
    // Rooms is left out because it only has plug-in settings.
    EXPECT_EQ(actions(menu), "[Velden], Strings && Co");
    const auto* categories = submenu(menu, "Strings && Co");
    ASSERT_TRUE(categories);
    EXPECT_EQ(actions(*categories), "Solo");
    // The action carries the path of the file as its data, which is what identifies the chosen
    // setting.
    EXPECT_EQ(submenu(*categories, "Solo")->actions().first()->data(), cello);

    QMenu plugIns;
    packs.setupPlugInSettingsMenuForPlugInName(plugIns, "Reverb");
    EXPECT_EQ(actions(plugIns), "Rooms");

    QMenu flat;
    // Called on the class, so it works without the state of a manager. A category without settings
    // gives a section titled None and not an empty menu.
    DfVelvoManager::setupFlatChannelStripsMenuForTrackTypeAndCategory(flat, "Software", "Keys");
    EXPECT_EQ(actions(flat), "[None]");
    flat.clear();
    channelStrip(factoryLibrary(), "Keys/Piano");
    channelStrip(home.user() + "/Brimble/Instrument Library", "Keys/Soft");
    DfVelvoManager::setupFlatChannelStripsMenuForTrackTypeAndCategory(flat, "Software", "Keys");
    EXPECT_EQ(actions(flat), "[Brimble], Piano, [My Brimble Settings], Soft");
}

TEST_F(ContentPacks, keepLibrariesOfLoopsWhenOneIsTickedInTheTable)
{
    channelStrip(pack("Velden/Strings") + "/Instrument Library", "Solo/Cello");
    // The table is made before the loops exist. If it later put back a copy of the libraries from
    // this moment, Funk would be lost.
    VelvoLibraryModel table(start());
    loops("Velden/Funk");
    NotificationCenter::defaultCenter().post(loopbrowser::loopLibraryWillChange);
    // Brimble and Strings; the library of loops gets no row, so row 1 is Strings.
    ASSERT_EQ(table.rowCount(), 2);
    const auto box = table.index(1, VelvoLibraryModel::Use);
    EXPECT_EQ(table.index(1, VelvoLibraryModel::Description).data(), "Strings");
    EXPECT_EQ(table.index(1, VelvoLibraryModel::Manufacturer).data(), "Velden");
    EXPECT_TRUE(table.setData(box, Qt::Unchecked, Qt::CheckStateRole));
    EXPECT_EQ(table.index(1, VelvoLibraryModel::Use).data(Qt::CheckStateRole), Qt::Unchecked);
    EXPECT_EQ(names(manager->enabledInstrLibraries()), "Brimble");
    EXPECT_EQ(names(manager->loopLibraries()), "Funk");
}

}  // namespace
