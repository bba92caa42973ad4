/*
 * These tests write object graphs with WsSplitKeyedArchiver into a FileWrapper and read them back
 * with WsSplitKeyedUnarchiver, so that data travels through nested packages that hold archives and
 * auxiliary files. Document acts as delegate on both sides: it turns a channel into its name when
 * writing and finds the channel by that name when reading. Channel adds a block of auxiliary data,
 * which shows whether files beside an archive are found again. Reading has to open packages and
 * archives in the nesting in which they were written, and a call goes to the innermost open level.
 * Later tests cover name clashes, damaged files, limits on size, the combined form and calls out
 * of order.
 */
#include <gtest/gtest.h>

#include <QProcess>
#include <QScopedValueRollback>

#include "corvina/Source/Models/Archives/CompressedData.h"
#include "corvina/Source/Models/Archives/ExternalCollection.h"
#include "corvina/Source/Models/Archives/WsExternalObjectReference.h"
#include "corvina/Source/Models/Archives/WsSplitKeyedArchiver.h"
#include "corvina/Source/Models/Archives/WsSplitKeyedUnarchiver.h"
#include "corvina/Source/registerClasses.h"
#include "platform/base/Log.h"
#include "platform/testing/ExpectedRefusal.h"
#include "platform/testing/TemporaryFolder.h"

namespace {

// Writing derives the auxiliary data from the name and does not look at the settings field.
// Settings that are filled therefore prove that the auxiliary data was read back.
class Channel : public Object {
public:
    Channel() = default;
    explicit Channel(const QString& text) : name(text) {}
    QString name;

    void encodeWithCoder(Coder& coder) const override
    {
        coder.encodeObjectForKey(name, "name");
        // The name serves as the key, so a channel "Piano" leaves a member "Piano.cst" with the
        // text "settings of Piano" in the package being written.
        coder.encodeAuxiliaryDataOfTypeForKey("settings of " + name.toUtf8(), "cst", name);
    }
    std::shared_ptr<Object> initWithCoder(Coder& coder) override
    {
        // The name has to be decoded first, because the next line uses it as the key of the
        // auxiliary data.
        name = coder.decodeObjectForKey("name").toString();
        settings = coder.decodeAuxiliaryDataForKeyOfType(name, "cst");
        return self(this);
    }
    // Filled by initWithCoder alone; it stays empty in channels that a test constructs itself.
    QByteArray settings;
};

// Channels under keys, as a class of its own.
class ChannelMap : public Object, public ExternalCollection {
public:
    Dictionary lists;

    // Copies the map first and replaces values in the copy, so the archiver can put references in
    // place of channels without touching the original. The conversion receives whole values, which
    // may be lists, and has to descend into them itself.
    std::shared_ptr<Object> copyConvertingObjects(const ObjectConversion& convert) const override
    {
        auto copy = std::make_shared<ChannelMap>(*this);
        for (auto& list : copy->lists)
            list = convert(list);
        return copy;
    }
    void encodeWithCoder(Coder& coder) const override { coder.encodeObjectForKey(QVariant::fromValue(lists), "lists"); }
    std::shared_ptr<Object> initWithCoder(Coder& coder) override
    {
        lists = coder.decodeObjectForKey("lists").value<Dictionary>();
        return self(this);
    }
};

// Knows the document's channels by their names; one without a name lives nowhere else.
class Document : public CoderDelegate {
public:
    // Piano comes first and Strings last; writeConcert and the tests rely on this order when they
    // pick a channel by position.
    std::vector<std::shared_ptr<Channel>> channels;

    // Gives one of three answers: an invalid value for anything but a Channel, which makes
    // encoding fail; the object itself for a channel without a name, which is then stored in full;
    // otherwise the name. It does not check that the channel is in the list, so "deleted" can be
    // written although it cannot be resolved later.
    QVariant identityForExternalObject(const QVariant& object) override
    {
        const auto channel = objectIn<Channel>(object);
        if (!channel)
            return {};
        return channel->name.isEmpty() ? object : QVariant(channel->name);
    }
    // Returns the very instance held in the list, which lets tests compare the result with the
    // channel they started from. The first channel with a matching name wins, and an invalid value
    // means that there is none, which the unarchiver turns into an ArchiveError.
    QVariant externalObjectForIdentityClassName(const QVariant& identity, const QString& className) override
    {
        EXPECT_EQ(className, "Channel");
        for (const auto& channel : channels)
            if (channel->name == identity.toString())
                return variantOf(channel);
        return {};
    }
};

// GoogleTest builds a new fixture for each test, so every test starts with an empty directory and
// the two channels.
class SplitArchives : public testing::Test {
protected:
    SplitArchives()
    {
        registerClasses();
        // The 2 is the class version that goes into the archives and is read back through
        // versionForClassName.
        registerClass<Channel>("Channel", 2);
        registerClass<ChannelMap>("ChannelMap");
        for (const auto* name : { "Piano", "Strings" })
            document.channels.push_back(std::make_shared<Channel>(name));
    }

    // Walks down one member for each part of the path. Skipping empty parts makes the default path
    // stand for the directory itself. The path has to exist, as the result of a step is used
    // unchecked.
    QStringList membersOf(const QString& path = {})
    {
        const FileWrapper* folder = &directory;
        for (const auto& name : path.split('/', Qt::SkipEmptyParts))
            folder = folder->member(name).get();
        QStringList names;
        for (const auto& [name, member] : folder->members())
            names.append(name);
        return names;
    }

    // A concert with one set: as the nodes of the program write themselves, "base" stays open around the children.
    void writeConcert(WsSplitKeyedArchiver& archiver)
    {
        // The delegate has to be set before "current" is encoded below, since an external
        // reference cannot be written without one.
        archiver.setDelegate(&document);
        // The same archive name can be used at each level because every "base" lies in a package
        // of its own.
        archiver.openArchiveNamed("base");
        archiver.encodeIntForKey(26037, "Version");
        archiver.openPackageNamed("Nodes");
        archiver.openArchiveNamed("base");
        archiver.encodeObjectForKey(listOf(document.channels), "channels");
        // The archiver may choose another name than the one asked for, so the name it returns is
        // kept and stored below as "child" for the reader to follow.
        const auto package = archiver.openPackageNamed("S1 Songs");
        archiver.openArchiveNamed("base");
        archiver.encodeObjectForKey("set", "name");
        archiver.closeArchive();
        archiver.closePackage();
        // The archive of the set is closed by now, so this goes into the "base" of Nodes again,
        // which stayed open meanwhile.
        archiver.encodeObjectForKey(package, "child");
        archiver.closeArchive();
        archiver.closePackage();
        // With Nodes closed this lands in the outermost "base". It stores the identity of the last
        // channel rather than the channel, so no "Strings.cst" appears at the top level.
        archiver.encodeExternalObjectForKey(document.channels.back(), "current");
        archiver.closeArchive();
        archiver.finishEncoding();
    }

    FileWrapper directory;
    Document document;
};

}  // namespace

TEST_F(SplitArchives, aDocumentReadsBackFromItsPackages)
{
    WsSplitKeyedArchiver archiver(directory);
    writeConcert(archiver);
    EXPECT_EQ(membersOf(), QStringList({ "Nodes", "base.plist" }));
    // The list holds the channels in full, hence a .cst member for each of them next to the
    // archive that contains the list.
    EXPECT_EQ(membersOf("Nodes"), QStringList({ "Piano.cst", "S1 Songs", "Strings.cst", "base.plist" }));
    EXPECT_EQ(membersOf("Nodes/S1 Songs"), QStringList({ "base.plist" }));

    const LogCapture log;
    WsSplitKeyedUnarchiver unarchiver(directory);
    unarchiver.setDelegate(&document);
    unarchiver.openArchiveNamed("base");
    unarchiver.setVersion(unarchiver.decodeIntForKey("Version"));
    // Keys can be read in another order than they were written: "current" was encoded after the
    // package Nodes and is decoded before it is opened.
    EXPECT_EQ(unarchiver.decodeExternalObjectForKey("current"), variantOf(document.channels[1]));
    unarchiver.openPackageNamed("Nodes");
    unarchiver.openArchiveNamed("base");
    EXPECT_EQ(unarchiver.versionForClassName("Channel"), 2);
    const auto channels = objectsIn<Channel>(unarchiver.decodeObjectForKey("channels"));
    ASSERT_EQ(channels.size(), 2U);
    EXPECT_EQ(channels[0]->settings, "settings of Piano");
    unarchiver.openPackageNamed(unarchiver.decodeObjectForKey("child").toString());
    unarchiver.openArchiveNamed("base");
    EXPECT_EQ(unarchiver.decodeObjectForKey("name"), QVariant("set"));
    unarchiver.closeArchive();
    unarchiver.closePackage();
    EXPECT_TRUE(unarchiver.containsValueForKey("channels")) << "the enclosing archive is still open";
    unarchiver.closeArchive();
    unarchiver.closePackage();
    EXPECT_TRUE(unarchiver.containsValueForKey("Version"));
    unarchiver.closeArchive();
    EXPECT_FALSE(unarchiver.hasOpenArchive() || unarchiver.hasOpenPackage());
}

TEST_F(SplitArchives, otherToolsOpenEveryMember)
{
    for (const auto format : { PropertyListFormat::Xml, PropertyListFormat::Binary }) {
        for (const bool compresses : { false, true }) {
            // A package for each of the four combinations keeps members of one run from being
            // counted in the next.
            FileWrapper package;
            WsSplitKeyedArchiver archiver(package);
            archiver.setOutputFormat(format);
            archiver.setShouldCompressFiles(compresses);
            writeConcert(archiver);
            const TemporaryFolder folder;
            const auto path = QString::fromStdString(folder.path() / "Live.concert");
            // A false result means success here, as write returns something that tests true on
            // failure.
            ASSERT_FALSE(package.write(path));

            // The script walks the written folder, expands .plistZ files as plain zlib streams and
            // skips the .cst files. It checks the header for the chosen format, then parses each
            // archive with plistlib and once more after conversion by plistutil. The count of
            // three stands for the "base" archives of the top level, Nodes and S1 Songs; without
            // it an empty folder would pass.
            const QString script = R"(
import os, plistlib, subprocess, sys, zlib
count = 0
for folder, _, names in os.walk(sys.argv[1]):
    for name in names:
        data = open(os.path.join(folder, name), 'rb').read()
        if name.endswith('.plistZ'):
            data = zlib.decompress(data)
        elif not name.endswith('.plist'):
            continue
        assert data.startswith(b'bplist00' if sys.argv[2] == 'binary' else b'<?xml')
        assert plistlib.loads(data)['$archiver'] == 'NSKeyedArchiver'
        converted = subprocess.run(['plistutil', '-i', '-'], input=data, check=True, capture_output=True).stdout
        assert plistlib.loads(converted)['$archiver'] == 'NSKeyedArchiver'
        count += 1
assert count == 3, count
)";
            QProcess python;
            python.start("python3", { "-c", script, path, format == PropertyListFormat::Binary ? "binary" : "xml" });
            // Needs python3 and plistutil on the search path. A failed assertion in the script
            // ends it with a nonzero exit code, and its traceback becomes the message below.
            EXPECT_TRUE(python.waitForFinished());
            EXPECT_EQ(python.exitCode(), 0) << python.readAllStandardError().toStdString();
        }
    }
}

TEST_F(SplitArchives, collectionsHoldReferencesToAnyDepth)
{
    const auto piano = variantOf(document.channels[0]);
    // Has no name, so the delegate returns the object itself and it must be stored in full, in
    // contrast to piano next to it.
    const auto own = variantOf(std::make_shared<Channel>());
    auto map = std::make_shared<ChannelMap>();
    map->lists = { { "a", QVariantList { piano, own } } };
    const Dictionary collection {
        { "list", QVariantList { piano, QVariantList { piano, 5 } } },
        { "map", variantOf(map) },
    };

    WsSplitKeyedArchiver archiver(directory);
    archiver.setDelegate(&document);
    archiver.openArchiveNamed("mixer");
    archiver.encodeExternalCollectionForKey(QVariant::fromValue(collection), "channels");
    archiver.closeArchive();
    EXPECT_EQ(map->lists["a"].toList()[0], piano) << "the collection itself does not change";

    WsSplitKeyedUnarchiver unarchiver(directory);
    unarchiver.setDelegate(&document);
    unarchiver.openArchiveNamed("mixer");
    // Decoding without resolving shows the stored form: a reference object stands where piano was.
    const auto stored = unarchiver.decodeObjectForKey("channels").value<Dictionary>();
    EXPECT_TRUE(objectIn<WsExternalObjectReference>(stored["list"].toList()[0]));
    // The same key read as an external collection has its references resolved, in the nested list
    // and inside the ChannelMap alike, while the number 5 passes through unchanged.
    const auto read = unarchiver.decodeExternalCollectionForKey("channels").value<Dictionary>();
    EXPECT_EQ(read["list"], collection["list"]);
    const auto list = objectIn<ChannelMap>(read["map"])->lists["a"].toList();
    EXPECT_EQ(list[0], piano);
    EXPECT_TRUE(objectIn<Channel>(list[1])) << "stored in full";
}

TEST_F(SplitArchives, whatHasNoIdentityOrNoTargetFailsWithoutStoppingTheProgram)
{
    const LogCapture log;
    WsSplitKeyedArchiver archiver(directory);
    archiver.openArchiveNamed("base");
    EXPECT_THROW(archiver.encodeExternalObjectForKey(document.channels[0], "a"), ArchiveError) << "no delegate";
    archiver.setDelegate(&document);
    // The delegate knows no identity for a ChannelMap, and the number in the next call is not a
    // collection. Both throw, yet the archive stays open and key "a" can still be used below.
    EXPECT_THROW(archiver.encodeExternalObjectForKey(std::make_shared<ChannelMap>(), "a"), ArchiveError);
    EXPECT_THROW(archiver.encodeExternalCollectionForKey(5, "a"), ArchiveError);
    archiver.encodeExternalObjectForKey(QVariant(), "none");
    // Writing succeeds because the channel has a name; the failure comes on reading, when no
    // channel in the document matches it.
    archiver.encodeExternalObjectForKey(std::make_shared<Channel>("deleted"), "a");
    archiver.closeArchive();

    WsSplitKeyedUnarchiver unarchiver(directory);
    unarchiver.openArchiveNamed("base");
    // An empty reference needs no delegate, unlike the one under "a".
    EXPECT_FALSE(unarchiver.decodeExternalObjectForKey("none").isValid());
    EXPECT_THROW(unarchiver.decodeExternalObjectForKey("a"), ArchiveError) << "no delegate";
    unarchiver.setDelegate(&document);
    EXPECT_THROW(unarchiver.decodeExternalObjectForKey("a"), ArchiveError);
    EXPECT_EQ(crashText(), "Delegate cannot resolve external object from identity");
}

TEST_F(SplitArchives, filesOfOlderVersionsAreFoundThoughTheirNamesAreNotWrittenAnyMore)
{
    document.channels = {std::make_shared<Channel>("Soft: 1?")};
    WsSplitKeyedArchiver archiver(directory);
    writeConcert(archiver);
    const auto written = directory.member("Nodes");
    // The colon and the question mark each become an underscore in the file name, while the space
    // stays.
    ASSERT_TRUE(written->member("Soft_ 1_.cst"));
    // Holds the same members, except that the settings lie under the unchanged channel name.
    FileWrapper older;
    for (const auto& [name, member] : written->members())
        older.insert(name == "Soft_ 1_.cst" ? "Soft: 1?.cst" : name, member);
    // Nodes serves as the root for both readings, and both have to yield the same settings. No
    // delegate is needed, as this list holds its channels in full.
    for (const auto* nodes : {written.get(), &older}) {
        WsSplitKeyedUnarchiver unarchiver(*nodes);
        unarchiver.openArchiveNamed("base");
        const auto channels = objectsIn<Channel>(unarchiver.decodeObjectForKey("channels"));
        ASSERT_EQ(channels.size(), 1U);
        EXPECT_EQ(channels[0]->settings, "settings of Soft: 1?");
        unarchiver.closeArchive();
    }
}

TEST_F(SplitArchives, packagesGetNamesOfTheirOwn)
{
    WsSplitKeyedArchiver archiver(directory);
    const QString composed = QString::fromUtf8("Flügel");
    QStringList names;
    // The second "Flügel" clashes with the first, and "base.plist" with the file of the archive
    // written after the loop. The returned names are collected because they may differ from those
    // requested.
    for (const auto& name : {composed, composed, QString("base.plist"), QString("base.plist.")}) {
        names.append(archiver.openPackageNamed(name));
        archiver.openArchiveNamed("base");
        // The name was appended just before, so the packages are numbered from 1 to 4 and the loop
        // below expects i + 1.
        archiver.encodeIntForKey(int(names.size()), "number");
        archiver.closeArchive();
        archiver.closePackage();
    }
    archiver.openArchiveNamed("base");
    archiver.closeArchive();

    // Here the umlaut is a letter followed by a combining mark. The lookup must still find the
    // package that was written with the composed form.
    names[0] = composed.normalized(QString::NormalizationForm_D);
    WsSplitKeyedUnarchiver unarchiver(directory);
    for (int i = 0; i < names.size(); ++i) {
        unarchiver.openPackageNamed(names[i]);
        unarchiver.openArchiveNamed("base");
        EXPECT_EQ(unarchiver.decodeIntForKey("number"), i + 1);
        unarchiver.closeArchive();
        unarchiver.closePackage();
    }
    archiver.openArchiveNamed("base");
    // Opening a second "base" at the same level is accepted; the clash is reported when the
    // archive is closed.
    EXPECT_THROW(archiver.closeArchive(), ArchiveError) << "a second archive of that name could not be found again";
}

TEST_F(SplitArchives, missingAndDamagedMembersAreErrors)
{
    const auto archiveOf = [](const QString& text) {
        return KeyedArchiver::archivedData(text);
    };
    // Both forms of one name exist with different texts, which shows that the compressed one is
    // preferred.
    directory.add("both.plistZ", std::make_shared<FileWrapper>(compressed(archiveOf("compressed"))));
    directory.add("both.plist", std::make_shared<FileWrapper>(archiveOf("plain")));
    // Without its last byte the compressed stream is incomplete, so reading has to fall back to
    // the plain file.
    directory.add("damaged.plistZ", std::make_shared<FileWrapper>(compressed(archiveOf("compressed")).chopped(1)));
    directory.add("damaged.plist", std::make_shared<FileWrapper>(archiveOf("plain")));
    // A member that exists but is a file, so opening it as a package must fail just as for a
    // missing one.
    directory.add("file", std::make_shared<FileWrapper>(QByteArray()));

    WsSplitKeyedUnarchiver unarchiver(directory);
    for (const auto& [name, text] : { std::pair("both", "compressed"), std::pair("damaged", "plain") }) {
        unarchiver.openArchiveNamed(name);
        EXPECT_EQ(unarchiver.decodeObjectForKey("root"), QVariant(text));
        unarchiver.closeArchive();
    }
    EXPECT_THROW(unarchiver.openArchiveNamed("missing"), ArchiveError);
    EXPECT_THROW(unarchiver.openPackageNamed("missing"), ArchiveError);
    EXPECT_THROW(unarchiver.openPackageNamed("file"), ArchiveError);
    // A failed attempt to open something must leave no level behind, or later calls would go to
    // the wrong place.
    EXPECT_FALSE(unarchiver.hasOpenArchive() || unarchiver.hasOpenPackage());
}

// A few kilobytes can expand to the limit for one file, and a stranger's package can hold thousands of them.
TEST_F(SplitArchives, theLimitForExpandedFilesHoldsForAllOfThemTogether)
{
    FileWrapper package, large;
    // 100 << 20 is 104,857,600 bytes, or 100 MiB, of a single letter, which compresses to very
    // little.
    const auto bomb = compressed(QByteArray(100 << 20, 'x'));
    for (int i = 0; i < 5; ++i)
        package.add(QString("%1.plistZ").arg(i), std::make_shared<FileWrapper>(bomb));
    // Five files make 500 MiB and still fit.
    EXPECT_TRUE(expandMembers(package));
    large.add("Nodes", std::make_shared<FileWrapper>(package));
    large.add("mixer.plistZ", std::make_shared<FileWrapper>(bomb));
    // Five files in Nodes and one beside it make 600 MiB. Either part alone would fit, so the
    // refusal shows that the sum runs across folders.
    EXPECT_FALSE(expandMembers(large));
}

// A list of numbers takes a byte for each in the file, or nothing if it is compressed, and thirty in memory.
TEST_F(SplitArchives, theLimitForValuesHoldsForAllArchivesTogether)
{
    // Lowers the shared limit for this test; the rollback restores the earlier value at the end of
    // the scope, even after an exception or a failed check.
    const QScopedValueRollback<quint64> limit(ValuesOfConcert::most, 14'000);
    // Writes the given number of packages, "0", "1" and so on, each with one archive that holds a
    // list of 1000 entries.
    const auto write = [](int numArchives) {
        FileWrapper package;
        WsSplitKeyedArchiver archiver(package);
        for (int i = 0; i < numArchives; ++i) {
            archiver.openPackageNamed(QString::number(i));
            archiver.openArchiveNamed("base");
            archiver.encodeObjectForKey(QVariantList(1000, "x"), "list");
            archiver.closeArchive();
            archiver.closePackage();
        }
        return package;
    };
    auto package = write(3);
    // Three archives fit under 14,000 and four do not, so one counts for roughly 3,500 to 4,666
    // values, more than its 1000 entries. None would reach the limit by itself.
    EXPECT_THROW(write(4), ArchiveError);

    // Decodes no value at all, so opening and closing the archives has to be enough to reach the
    // limit.
    const auto read = [&] {
        WsSplitKeyedUnarchiver unarchiver(package);
        for (const auto& [name, member] : package.members()) {
            unarchiver.openPackageNamed(name);
            unarchiver.openArchiveNamed("base");
            unarchiver.closeArchive();
            unarchiver.closePackage();
        }
    };
    EXPECT_NO_THROW(read());
    package.add("more", package.member("0"));
    // "more" is the same member as "0" under a second name, and it counts again as a fourth
    // archive.
    EXPECT_THROW(read(), ArchiveError);
}

TEST_F(SplitArchives, renamingsHoldInEveryArchive)
{
    FileWrapper& package = directory;
    WsSplitKeyedArchiver archiver(package);
    archiver.openArchiveNamed("base");
    archiver.encodeObjectForKey(std::make_shared<Channel>("a"), "object");
    archiver.openPackageNamed("inner");
    archiver.openArchiveNamed("base");
    archiver.encodeObjectForKey(std::make_shared<ChannelMap>(), "object");
    archiver.closeArchive();
    archiver.closePackage();
    archiver.closeArchive();

    WsSplitKeyedUnarchiver unarchiver(package);
    unarchiver.openArchiveNamed("base");
    // Swaps the two classes after the outer archive was opened. The renaming must apply to that
    // archive at once and also to the one in "inner", which is opened later. The checks look at
    // the type alone, as the two classes use different keys.
    unarchiver.setClassForClassName(ClassRegistry::infoOf<ChannelMap>(), "Channel");
    unarchiver.setClassForClassName(ClassRegistry::infoOf<Channel>(), "ChannelMap");
    EXPECT_TRUE(unarchiver.decodeObjectForKey<ChannelMap>("object"));
    unarchiver.openPackageNamed("inner");
    unarchiver.openArchiveNamed("base");
    EXPECT_TRUE(unarchiver.decodeObjectForKey<Channel>("object"));
}

TEST_F(SplitArchives, theCombinedFormHoldsEverythingInOneFile)
{
    for (const bool compresses : { false, true }) {
        FileWrapper package;
        WsSplitKeyedArchiver archiver(package);
        archiver.setShouldCompressFiles(compresses);
        archiver.useCombinedArchiveNamedCompressedSuffix("concert", "DataZ");
        EXPECT_FALSE(archiver.allowsSplitCoding());
        // In the combined form these calls create neither a package nor a file, and they need no
        // matching close calls because finishEncoding ends the archive.
        archiver.openPackageNamed("ignored");
        archiver.openArchiveNamed("ignored");
        // No delegate is set, yet this does not throw: the combined form stores the channel in
        // full, settings included.
        archiver.encodeExternalObjectForKey(document.channels[0], "channel");
        archiver.finishEncoding();
        // The suffix takes the place of ".plist" when compressing, so "concert" becomes
        // "concertDataZ".
        EXPECT_TRUE(package.member(compresses ? "concertDataZ" : "concert.plist"));
        EXPECT_EQ(package.members().size(), 2U) << "the archive and the channel's settings";

        WsSplitKeyedUnarchiver unarchiver(package);
        // Returns whether the combined archive was found. The last argument names the folder with
        // the auxiliary data, here the package itself, where the settings were written.
        ASSERT_TRUE(unarchiver.useCombinedArchiveNamedCompressedSuffixAuxiliaryDirectory("concert", "DataZ", &package));
        unarchiver.openPackageNamed("ignored");
        unarchiver.openArchiveNamed("ignored");
        const auto channel = objectIn<Channel>(unarchiver.decodeExternalObjectForKey("channel"));
        ASSERT_TRUE(channel);
        EXPECT_EQ(channel->settings, "settings of Piano");
        unarchiver.finishDecoding();
        EXPECT_FALSE(unarchiver.hasOpenArchive());
    }
    WsSplitKeyedUnarchiver empty(directory);
    EXPECT_FALSE(empty.useCombinedArchiveNamedCompressedSuffixAuxiliaryDirectory("concert", "DataZ", nullptr));
}

TEST_F(SplitArchives, callsOutOfOrderAreLogged)
{
    const ExpectedRefusal writing("Archiver"), reading("Unarchiver");
    LogCapture log;
    {
        WsSplitKeyedArchiver archiver(directory);
        archiver.encodeIntForKey(1, "a");
        // Taking the log also empties it, so each check sees just the messages since the one
        // before.
        EXPECT_EQ(log.take(), "Invalid parameter not satisfying: _packageArchiver || _fileArchiver\n");
        archiver.openArchiveNamed("a");
        // Refused while "a" is open; "a" remains the current archive.
        archiver.openArchiveNamed("b");
        EXPECT_EQ(log.take(), "Invalid parameter not satisfying: !_fileArchiver\n");
        archiver.openPackageNamed("p");
        // The open archive "a" belongs to the level outside "p", so there is nothing to close
        // inside the package.
        archiver.closeArchive();
        EXPECT_EQ(log.take(), "Invalid parameter not satisfying: _fileArchiver\n");
    }
    // The archiver was destroyed at the end of the block, still inside "p" and with "a" open, and
    // it reports both in this order.
    EXPECT_EQ(log.take(), "Archiver released while inside package\nArchiver released with open archive.\n");
    // "a" was not closed and left no file, whereas the package is in the directory from the time
    // it was opened.
    EXPECT_EQ(membersOf(), QStringList({ "p" }));

    WsSplitKeyedUnarchiver unarchiver(directory);
    // Decoding with nothing open logs a message and returns an invalid value instead of throwing.
    EXPECT_FALSE(unarchiver.decodeObjectForKey("a").isValid());
    EXPECT_EQ(log.take(),
        "Invalid parameter not satisfying: _fileUnarchiver || _packageUnarchiver || _isReadyToDecode\n");
    unarchiver.closePackage();
    unarchiver.closeArchive();
    EXPECT_EQ(log.take(), "Invalid parameter not satisfying: _packageUnarchiver\n"
                          "Invalid parameter not satisfying: _fileUnarchiver\n");
}
