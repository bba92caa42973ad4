
/*
 * Tests how a concert's nodes are written and read back, either as a package of nested folders or
 * as one keyed property list. The fixture's helpers write and read both forms with delegates on
 * the same document, and they flatten a package into paths or leave a member out, so that archives
 * can be compared or damaged. Many tests build a small tree, write it and look at the copy. Others
 * edit the bytes or the object table of a property list, where a bad graph has to end in an
 * ArchiveError and not in a crash. The limits on names, fonts, accents and slots are tested by
 * exceeding them.
 */
#include "corvina/Source/Engine/WsFolderEngine.h"
#include "corvina/Source/Engine/WsTuningEngine.h"
#include "corvina/Source/Models/Archives/WsArchiverDelegate.h"
#include "corvina/Source/Models/Archives/WsSplitKeyedArchiver.h"
#include "corvina/Source/Models/Archives/WsSplitKeyedUnarchiver.h"
#include "corvina/Source/Models/Dictionaries/WsReversingHierarchicalDictionary.h"
#include "corvina/Source/Workspace/Standard/Render/Text/AttributedString.h"
#include "corvina/tests/Patchlist/Models/ConcertForTests.h"
#include "platform/base/LargestSizes.h"
#include "platform/base/Log.h"
#include "platform/model/archives/ArchiveLayout.h"
#include "platform/model/archives/KeyedArchiver.h"
#include "platform/model/archives/KeyedUnarchiver.h"
#include "platform/model/archives/PropertyList.h"
#include "platform/testing/Benchmark.h"
#include "platform/testing/ExpectedLeaks.h"

namespace {

class NodeArchives : public ConcertForTests {
protected:
    // Archiver and delegate are locals and the package is all that leaves, so encoding has to be
    // finished here, while the delegate still lives.
    std::shared_ptr<FileWrapper> written(const WsAbstractNode& node)
    {
        auto package = std::make_shared<FileWrapper>();
        WsSplitKeyedArchiver archiver(*package);
        WsArchiverDelegate delegate(&document, WsArchiverDelegate::Concert);
        archiver.setDelegate(&delegate);
        node.encodeWithSplitCoder(archiver);
        archiver.finishEncoding();
        return package;
    }
    // The type tells the delegate what the package is read for, so one package can be read as a
    // concert, a patch file or a paste. Damage is reported by an ArchiveError, which passes
    // through to the caller.
    std::shared_ptr<WsAbstractNode> read(
        const FileWrapper& package, WsUnarchiverDelegate::Type type = WsUnarchiverDelegate::Concert)
    {
        WsSplitKeyedUnarchiver unarchiver(package);
        WsUnarchiverDelegate delegate(&document, type);
        unarchiver.setDelegate(&delegate);
        return WsAbstractNode::decodeNodeWithSplitCoder(unarchiver);
    }
    // The XML form lets a test damage the archive by replacing text in its bytes.
    QByteArray plain(const std::shared_ptr<WsAbstractNode>& node)
    {
        WsArchiverDelegate delegate(&document, WsArchiverDelegate::Concert);
        return KeyedArchiver::archivedData(variantOf(node), PropertyListFormat::Xml, &delegate);
    }
    // Takes the binary form as well as XML, as tests pass both.
    std::shared_ptr<WsAbstractNode> readPlain(const QByteArray& archive)
    {
        WsUnarchiverDelegate delegate(&document, WsUnarchiverDelegate::Concert);
        return objectIn<WsAbstractNode>(KeyedUnarchiver::unarchivedObject(archive, &delegate));
    }
    // All files of the package by their paths.
    static QMap<QString, QByteArray> filesIn(const FileWrapper& folder, const QString& path = {})
    {
        // Folders are walked recursively and add their name and a slash to the path, so a nested
        // file gets a key such as "Set/Patch/base.plist". The map is sorted by path, so two
        // packages compare equal whatever the order of their members. An empty folder leaves no
        // entry.
        QMap<QString, QByteArray> files;
        for (const auto& [name, member] : folder.members()) {
            if (member->isDirectory())
                files.insert(filesIn(*member, path + name + '/'));
            else
                files.insert(path + name, member->contents());
        }
        return files;
    }
    // Copies the package except for the member at this path, counted from the root, as in
    // "Set/Patch". A folder that is left out takes all beneath it along, because it is never
    // entered. Folders are built anew while files are passed on as they are, so the source keeps
    // its members and can be used for the next case.
    static std::shared_ptr<FileWrapper> without(
        const QString& missing, const FileWrapper& folder, const QString& path = {})
    {
        auto copy = std::make_shared<FileWrapper>();
        for (const auto& [name, member] : folder.members())
            if (path + name != missing)
                copy->add(name, member->isDirectory() ? without(missing, *member, path + name + '/') : member);
        return copy;
    }
    // Looks at the top level alone and skips files such as base.plist.
    static QStringList packagesIn(const FileWrapper& folder)
    {
        QStringList names;
        for (const auto& [name, member] : folder.members())
            if (member->isDirectory())
                names.append(name);
        return names;
    }

    std::shared_ptr<WsPluginIdentity> fader = control("fader");
};

}  // namespace

TEST_F(NodeArchives, holdAConcertInBothForms)
{
    // The tree has something of each kind that must survive: a channel with a key range, a mapping
    // to that channel, an empty slot, flags of the set, a path and a pan law.
    const auto set = addSet("Songs");
    const auto patch = addPatch("Lead", *set);
    const auto strip = addStrip(*patch);
    strip->keyboardLayer()->setLowNote(60);
    patch->setMappingAtIndexForPluginIdentity(std::make_shared<ChannelMapping>(*strip, 7), 0, fader);
    patch->newVirtualMappingAtIndexForPluginIdentity(0, fader);
    set->setDisabled(true);
    set->setExpanded(true);
    patch->setPatchPath("/patches/Lead.patch");
    concert->setPanLaw(3);
    concert->resetCurrentPatchNumbers();

    // Both archives are made, and both copies read, before the loop body first runs, because it
    // puts another concert into the document.
    const auto before = plain(concert);
    const auto package = written(*concert);
    EXPECT_EQ(packagesIn(*package), QStringList {"Songs"});
    for (const auto& copy : {read(*package), readPlain(before)}) {
        const auto other = std::dynamic_pointer_cast<WsConcert>(copy);
        ASSERT_TRUE(other);
        // The copy is written once before it has a document and again at the end of the pass, when
        // it has joined one. Both must give the files of the original, so neither reading nor
        // joining may change what is stored.
        EXPECT_TRUE(filesIn(*written(*other)) == filesIn(*package));
        EXPECT_EQ(other->document(), nullptr);
        document.setConcert(other);
        const auto lead = other->patches().value(0);
        ASSERT_TRUE(lead);
        EXPECT_EQ(lead->document(), &document);
        const auto mapping = std::dynamic_pointer_cast<ChannelMapping>(lead->mappingForPluginIdentityAtIndex(fader, 0));
        EXPECT_EQ(mapping->channel(), lead->channels().value(0)) << "awake in the channel that was read with it";
        // The real mapping and the empty slot make two.
        EXPECT_EQ(lead->virtualMappingsForPluginIdentity(fader).size(), 2);
        EXPECT_EQ(lead->keyboardLayersForIndex(0).value(0)->lowNote(), 60);
        EXPECT_TRUE(filesIn(*written(*other)) == filesIn(*package));
    }
}

// A name that fills the memory of a window's text would keep it busy for minutes.
TEST_F(NodeArchives, readLongNamesShortened)
{
    const auto patch = addPatch("Lead", *concert);
    const auto strip = addStrip(*patch);
    // The limit counts UTF-8 bytes, of which this character takes four, while a QString holds it
    // as two UTF-16 units. The start is checked so that an empty name does not pass as a short
    // one.
    const auto isShort = [](const QString& name) {
        return name.startsWith("😀") && name.toUtf8().size() <= largest::name;
    };
    // Four million bytes in UTF-8.
    const auto endless = QString("😀").repeated(1'000'000);
    patch->engineNode()->setName(endless);
    patch->engineNode()->tuning()->setPresetFilename(endless);
    // A path cut short would lead elsewhere, so the test expects an empty one where a name would
    // be shortened.
    patch->setPatchPath('/' + endless);
    const auto copy = read(*written(*patch));
    EXPECT_TRUE(isShort(copy->name()));
    EXPECT_TRUE(isShort(copy->engineNode()->tuning()->presetFilename()));
    EXPECT_EQ(std::static_pointer_cast<WsPatch>(copy)->patchPath(), "");
    // The copy's name is already short from being read. Another name in between makes the next
    // call a real change, so the check after it is about the setter.
    copy->setName("Lead");
    copy->setName(endless);
    EXPECT_TRUE(isShort(copy->name()));
    strip->keyboardLayer()->setName(endless);
    EXPECT_TRUE(isShort(strip->keyboardLayer()->name()));
}

// For each font that is missing, the system searches all others.
TEST_F(NodeArchives, readTheTextsOfAConcertInAFewHundredFontsAtMost)
{
    const auto patch = addPatch("Lead", *concert);
    AttributedString text;
    // The loop includes the limit itself, so the text has one font more than is allowed.
    for (int i = 0; i <= largest::fontsInConcert; ++i)
        text.append("x", {.font = QFont(QStringLiteral("Font %1").arg(i), 12)});
    patch->engineNode()->dictForIdentity(fader)->setObjectForKey(QVariant::fromValue(text), "text");
    const auto settings = read(*written(*patch))->engineNode()->dictForIdentity(fader);
    const auto copy = settings->objectForKey("text").value<AttributedString>();
    ASSERT_EQ(copy.size(), text.size());
    // Texts within the limit keep their fonts. The last element alone falls back to the font that
    // an empty description gives, and its character stays.
    EXPECT_TRUE(std::equal(copy.begin(), copy.end() - 1, text.begin()));
    EXPECT_EQ(copy.back().font, TextAttributes::fontFromString({}));
}

TEST_F(NodeArchives, readTextsWithAFewAccentsOnEachLetter)
{
    const auto patch = addPatch("Lead", *concert);
    // U+0301 is a combining accent, so the "a" and its 9999 accents are one letter to the reader.
    const auto text = AttributedString::styled("a" + QString(9999, QChar(0x301)) + "\nb", {});
    patch->engineNode()->dictForIdentity(fader)->setObjectForKey(QVariant::fromValue(text), "text");
    const auto settings = read(*written(*patch))->engineNode()->dictForIdentity(fader);
    // The limit counts the base letter too, which leaves one accent fewer than largest::letter.
    // The line break and the "b" show that the text goes on after the shortened letter.
    EXPECT_EQ(settings->objectForKey("text").value<AttributedString>().string(),
        "a" + QString(largest::letter - 1, QChar(0x301)) + "\nb");
}

// With thousands of them, a click on the screen control or a save takes minutes.
TEST_F(NodeArchives, readAsManyEmptySlotsAndMultitimbralSettingsAsUsersHave)
{
    const auto patch = addPatch("Lead", *concert);
    const auto layer = addStrip(*patch)->keyboardLayer();
    QList<WsMultitimbralSetting> settings;
    // Twice as many as are kept. The first number differs in each setting, so the comparison below
    // shows that the first half survives in its order; the second runs from 1 to 16 and starts
    // again, as 15 gives 16 and 16 gives 1.
    for (int i = 0; i < 2 * largest::multitimbralSettings; ++i)
        settings.append({i, 1 + i % 16});
    layer->setMultitimbralSettings(settings);
    for (int i = 0; i < 2 * largest::emptySlots; ++i)
        patch->newVirtualMappingAtIndexForPluginIdentity(0, fader);

    const auto copy = read(*written(*patch));
    EXPECT_EQ(copy->virtualMappingsForPluginIdentity(fader).size(), largest::emptySlots);
    EXPECT_EQ(copy->channels().value(0)->keyboardLayer()->multitimbralSettings(),
        settings.first(largest::multitimbralSettings));
}

TEST_F(NodeArchives, namePackagesByNumberAndName)
{
    const auto set = addSet("Ballads");
    // Names that are awkward as file names: one with a path separator, one that means the parent
    // folder, and two that are equal.
    for (const auto* name : {"Lead/Solo", "..", "Same", "Same"})
        addPatch(name, *set);
    // The slash becomes an underscore, ".." leaves the bare number, and the second of two equal
    // names gets a 2. The list is in the order of the package names, not in that of adding, so the
    // patch named ".." comes first.
    EXPECT_EQ(packagesIn(*written(*set)), (QStringList {"0", "0 Lead_Solo", "0 Same", "0 Same 2"}));
    concert->resetCurrentPatchNumbers();
    for (int i = 0; i < 6; ++i)
        addPatch("x", *set);
    // With ten patches the numbers have two digits. The first four were numbered 1 to 4, while the
    // six added after that still have 0 and fill places 0 to 5. Place 6 is then number 01,
    // Lead_Solo, and place 7 is 02, the patch whose name leaves nothing to write.
    EXPECT_EQ(packagesIn(*written(*set)).value(7), "02");
    // A set's number has an S in front and is padded to the digits asked for; 0 digits leave it
    // out.
    EXPECT_EQ(set->exportNameWithNumDigits(2), "S01 Ballads");
    EXPECT_EQ(set->exportNameWithNumDigits(0), "Ballads");
    const auto copy = std::dynamic_pointer_cast<WsSet>(read(*written(*set)));
    EXPECT_EQ(names(copy->children()), names(set->children())) << "none is lost to an equal name";
}

TEST_F(NodeArchives, aDamagedPartFailsTheWholeConcert)
{
    const auto set = addSet("Set");
    const auto patch = addPatch("Patch", *set);
    addStrip(*patch);
    const auto whole = written(*concert);
    // The intact package must be readable, or the failures below would prove nothing about the
    // missing member.
    EXPECT_TRUE(read(*whole));
    for (const auto* member : {"base.plist", "Set", "Set/Patch", "Set/Patch/base.plist", "Set/Patch/mappings.plist"})
        EXPECT_THROW(read(*without(member, *whole)), ArchiveError) << member;

    // The word "No" in front turns a key into one that nobody asks for, and a class name into that
    // of an unknown class. The patch is archived anew in each pass, so one damage never adds to
    // another.
    for (const auto* damaged : {"channels</key>", "WsTuningEngine", "WsPatch"})
        EXPECT_THROW(readPlain(plain(patch).replace(damaged, QByteArray("No") + damaged)), ArchiveError) << damaged;
    // The class named here is one that archives do contain, as the case above shows, so what is
    // refused is its kind and not an unknown name.
    FileWrapper package;
    WsSplitKeyedArchiver archiver(package);
    archiver.openArchiveNamed("base");
    archiver.encodeObjectForKey("WsTuningEngine", "nodeClass");
    archiver.closeArchive();
    EXPECT_THROW(read(package), ArchiveError) << "a class that is no node";
}

// The file of a stranger can have objects lie in themselves, or in several others, where the program expects a tree.
TEST_F(NodeArchives, noObjectEndsTheProgramByLyingInAnother)
{
    const auto set = addSet("Songs");
    const std::array patches {addPatch("Lead", *set), addPatch("Pad", *set)};
    // Gives each node a mapping and a setting of its own, so that the object table holds many
    // references that can be turned to a wrong object.
    for (const auto& node : set->allNodes()) {
        node->setMappingAtIndexForPluginIdentity(midi(7), 0, fader);
        node->engineNode()->dictForIdentity(fader)->setObjectForKey(1, "value");
    }
    addStrip(*patches[0]);
    // A keyed archive is a flat table: objects lie side by side in "$objects" and refer to each
    // other by index. Changing one index is therefore enough to make an object contain itself or
    // belong to two owners.
    auto archive = readPropertyList(plain(set)).toMap();
    const auto objects = archive["$objects"].toList();
    // Follows the reference to its object and from there to the record of its class. Strings and
    // numbers have no "$class", and classes with the prefix NS are plain containers, so both are
    // left out.
    const auto isShared = [&](const QVariant& reference) {
        const auto fields = objects[reference.value<ArchiveUid>().index].toMap();
        const auto ofClass = objects[fields["$class"].value<ArchiveUid>().index].toMap();
        return fields.contains("$class") && !ofClass["$classname"].toString().startsWith("NS");
    };
    // Does what would run forever if a loop had been read: walking down the tree, looking up
    // inherited mappings and settings, and writing it all. The results do not matter, only that
    // the calls return. The set is taken out again so that the next one meets the same concert.
    const auto use = [&](const std::shared_ptr<WsAbstractNode>& top) {
        concert->addSet(top);
        for (const auto& node : top->allNodes()) {
            (void)node->description();
            (void)node->effectiveParameterMappingsForPluginIdentity(fader);
            (void)node->engineNode()->dictForIdentity(fader)->effectiveObjectForKey("value");
        }
        (void)written(*concert);
        concert->removeChild(top);
    };
    // Objects that hold themselves through a shared_ptr never reach a count of zero and so are not
    // freed.
    const ExpectedLeaks selfOwned;
    int numRead = 0;
    int numRefused = 0;
    // Reads the archive with another object at this place.
    const auto tryOut = [&](qsizetype place, const QVariant& object) {
        // Starts from the intact table, so each archive that is tried differs from the good one in
        // a single entry.
        auto changed = objects;
        changed[place] = object;
        archive["$objects"] = changed;
        // An ArchiveError is the one failure that is accepted; another exception would leave the
        // lambda and fail the test.
        try {
            // A swapped reference can put another object at the top, and then there is no set to
            // use. It still counts as read.
            if (const auto top = readPlain(writePropertyList(archive, PropertyListFormat::Binary)); top && top->isSet())
                use(top);
            ++numRead;
        } catch (const ArchiveError&) {
            ++numRefused;
        }
    };
    const LogCapture quiet;
    // Takes each object that passes isShared as the target and turns the references to such
    // objects towards it, one at a time. The work is the number of targets times the number of
    // references, with a whole read for each pair, which is why the tree is small.
    for (qsizetype other = 0; other < objects.size(); ++other) {
        const auto reference = QVariant::fromValue(ArchiveUid {quint32(other)});
        // The first condition does not change during the loop; it skips all places when the target
        // is a string, a container or a class record.
        for (qsizetype place = 0; isShared(reference) && place < objects.size(); ++place) {
            const auto fields = objects[place].toMap();
            for (const auto& [key, field] : fields.asKeyValueRange()) {
                auto changed = fields;
                if (field.metaType() == QMetaType::fromType<ArchiveUid>() && isShared(field)) {
                    changed[key] = reference;
                    tryOut(place, changed);
                }
                // Containers keep their references in a list, so their members are replaced singly
                // too. A field is either a reference or a list, so this and the case above never
                // act on the same one.
                const auto members = field.typeId() == QMetaType::QVariantList ? field.toList() : QVariantList();
                for (qsizetype i = 0; i < members.size(); ++i) {
                    if (members[i].metaType() != QMetaType::fromType<ArchiveUid>() || !isShared(members[i]))
                        continue;
                    auto list = members;
                    list[i] = reference;
                    changed[key] = list;
                    tryOut(place, changed);
                }
            }
        }
    }
    // Both outcomes must occur often. If the table were laid out in another way, the loops might
    // find nothing to change, and the test would pass without having tried anything.
    EXPECT_GT(numRead, 100);
    EXPECT_GT(numRefused, 100);
}

// They hold in the node what its twin holds now.
TEST_F(NodeArchives, readOlderNodesUnlessTheyShareTheirSettings)
{
    addPatch("Lead", *addSet("Songs"));
    for (const auto& node : concert->allNodes()) {
        node->engineNode()->dictForIdentity(fader)->setObjectForKey("Volume", "label");
        node->engineNode()->setName(QString(largest::name + 1, 'x'));
    }
    // The first pass gives each node its own settings and must be read; the second lets all nodes
    // refer to one dictionary and must be refused.
    for (const bool areShared : {false, true}) {
        auto archive = readPropertyList(plain(concert)).toMap();
        auto objects = archive["$objects"].toList();
        QVariant settings;
        for (qsizetype i = 0; i < objects.size(); ++i) {
            auto fields = objects[i].toMap();
            // Takes the twin out of the node and copies its fields into the node. They can be
            // copied as they are, since the references in them are indexes into the same table.
            // Objects without a twin stay untouched.
            const auto twin = fields.take("engineNode");
            if (!twin.isValid())
                continue;
            const auto ofTwin = objects[twin.value<ArchiveUid>().index].toMap();
            for (const auto* key : {"name", "uiPluginDataDict", "parameterMappingMap"})
                fields[key] = ofTwin[key];
            // The settings of the first node found become those of all nodes in the second pass.
            if (!settings.isValid())
                settings = fields["uiPluginDataDict"];
            if (areShared)
                fields["uiPluginDataDict"] = settings;
            objects[i] = fields;
        }
        archive["$objects"] = objects;
        const auto data = writePropertyList(archive, PropertyListFormat::Binary);
        if (areShared) {
            EXPECT_THROW(readPlain(data), ArchiveError) << "each would inherit from itself";
            continue;
        }
        const auto copy = readPlain(data);
        ASSERT_TRUE(copy);
        // The concert, its set and the patch.
        ASSERT_EQ(copy->allNodes().size(), 3);
        for (const auto& node : copy->allNodes()) {
            EXPECT_EQ(node->engineNode()->dictForIdentity(fader)->objectForKey("label"), "Volume");
            EXPECT_EQ(node->name().size(), largest::name);
        }
    }
}

TEST_F(NodeArchives, readAChannelOnceHoweverOftenItIsNamed)
{
    const auto strip = variantOf(mixer->strip(WsChannelType::Audio));
    KeyedArchiver archiver;
    // The same object three times in the list. Two readers then take it from the same key, the
    // channel list and the mixer, and each must end up with one channel.
    archiver.encodeObjectForKey(QVariantList {strip, strip, strip}, "channels");
    KeyedUnarchiver unarchiver(archiver.finishEncoding());
    const auto list = std::make_shared<WsChannelList>();
    const auto read = make<Mixer>();
    ASSERT_TRUE(list->initWithCoder(unarchiver) && read->initWithCoder(unarchiver));
    EXPECT_EQ(list->channels().size(), 1);
    EXPECT_EQ(read->valueForPath("channels").toList().size(), 1);
}

TEST_F(NodeArchives, pastedNodesForgetWhatDroveOtherChannels)
{
    const auto patch = addPatch("Patch", *concert);
    const auto strip = addStrip(*patch);
    // One mapping drives a channel and the other sends MIDI, so the count below tells whether the
    // one tied to a channel was dropped.
    patch->setMappingAtIndexForPluginIdentity(std::make_shared<ChannelMapping>(*strip, 7), 0, fader);
    patch->setMappingAtIndexForPluginIdentity(midi(7), 1, fader);
    const auto package = written(*patch);
    using enum WsUnarchiverDelegate::Type;
    for (const auto type : {Concert, PatchFile, CopyChannels, CopyNodes, AliasChannels, AliasNodes}) {
        const auto copy = read(*package, type);
        endAction();
        concert->addPatch(copy);
        // These types keep one mapping of the two. The set differs from the copying types below:
        // PatchFile loses a mapping without being a copy, and CopyChannels is a copy that keeps
        // both.
        const bool isFromElsewhere = type == PatchFile || type == CopyNodes || type == AliasNodes;
        EXPECT_EQ(copy->parameterMappingsForPluginIdentity(fader).size(), isFromElsewhere ? 1 : 2) << type;
        const WsUnarchiverDelegate delegate(&document, type);
        EXPECT_EQ(delegate.isCopying(), type == CopyChannels || type == CopyNodes || type == AliasNodes);
    }
}

TEST_F(NodeArchives, readWhatOlderProgramsWrote)
{
    KeyedArchiver archiver;
    // All values lie in the patch itself and under some older keys, while "disabled" is looked for
    // in the engine node after reading.
    archiver.encodeObjectForKey(QVariantList(), "Mixer_channels");
    archiver.encodeObjectForKey("Old", "name");
    archiver.encodeBoolForKey(true, "disabled");
    archiver.encodeFloatForKey(97, "tempo");
    archiver.encodeBoolForKey(true, "hasTempo");
    // The number must be read even though the flag says that it is not in use.
    archiver.encodeBoolForKey(false, "hasProgramChange");
    archiver.encodeIntForKey(12, "patchChangeNum");
    archiver.encodeObjectForKey("/gone/7.png", "imagePath");
    KeyedUnarchiver unarchiver(archiver.finishEncoding());
    WsUnarchiverDelegate delegate(&document, WsUnarchiverDelegate::Concert);
    unarchiver.setDelegate(&delegate);
    const auto patch = std::static_pointer_cast<WsPatch>(construct<WsPatch>()->initWithCoder(unarchiver));
    EXPECT_EQ(patch->name(), "Old");
    EXPECT_TRUE(patch->engineNode()->disabled());
    EXPECT_EQ(patch->tempo(), 97);
    EXPECT_FALSE(patch->hasProgramChange());
    EXPECT_EQ(patch->patchChangeNumber(), 12);
    EXPECT_TRUE(patch->imagePath().endsWith("/Images/7.png")) << "the picture of that name is the program's";
}

TEST_F(NodeArchives, referToNodesAndChannels)
{
    const auto set = addSet("Set");
    const auto patch = addPatch("Patch", *set);
    const auto strip = addStrip(*patch), loose = mixer->strip(WsChannelType::Audio);
    WsArchiverDelegate delegate(&document, WsArchiverDelegate::Concert);
    // A node is named by its indexes from the concert down, here the first set and its first
    // patch. A path such as 3, which leads to no child, gives an invalid variant.
    const auto way = delegate.identityForExternalObject(variantOf(patch));
    EXPECT_EQ(way, (QVariantList {0, 0}));
    EXPECT_EQ(delegate.externalObjectForIdentityClassName(way, "WsPatch"), variantOf(patch));
    EXPECT_FALSE(delegate.externalObjectForIdentityClassName(QVariantList {3}, "WsPatch").isValid());
    EXPECT_EQ(delegate.identityForExternalObject(variantOf(loose)), variantOf(loose)) << "it is written in full";
    // A channel that belongs to a node is named by an identity, which can be resolved once that
    // channel has been decoded. Before that the lookup logs its failure and gives nothing, and a
    // class name that does not fit gives nothing even afterwards.
    const auto identity = delegate.identityForExternalObject(variantOf(strip));
    LogCapture log;
    EXPECT_FALSE(delegate.externalObjectForIdentityClassName(identity, "Strip").isValid());
    EXPECT_TRUE(QString::fromStdString(log.take()).startsWith("Cannot find channel with channelID"));
    delegate.didDecodeObject(variantOf(strip));
    EXPECT_EQ(delegate.externalObjectForIdentityClassName(identity, "Strip"), variantOf(strip));
    EXPECT_FALSE(delegate.externalObjectForIdentityClassName(identity, "WsSet2").isValid());
}

TEST_F(NodeArchives, holdHundredsOfPatchesWithoutDelay)
{
    // The clock covers building the tree as well as writing and reading it. There are 30 sets of
    // 10 patches, thus 300 patches, with 3 channels each, thus 900, and 4 mappings for each
    // channel, thus 3600.
    const auto start = std::chrono::steady_clock::now();
    for (int s = 0; s < 30; ++s) {
        const auto set = addSet(QStringLiteral("Set %1").arg(s));
        for (int p = 0; p < 10; ++p) {
            const auto patch = addPatch(QStringLiteral("Patch %1").arg(p), *set);
            for (int c = 0; c < 3; ++c) {
                const auto strip = addStrip(*patch);
                // Within a patch the controls are numbered from 0 to 11, as channel 2 and mapping
                // 3 give 4 * 2 + 3 = 11, so no mapping meets another at index 0.
                for (int m = 0; m < 4; ++m)
                    patch->setMappingAtIndexForPluginIdentity(
                        std::make_shared<ChannelMapping>(*strip, m), 0, control(QString::number(4 * c + m)));
            }
        }
    }
    concert->resetCurrentPatchNumbers();
    concert->reorderPatchChangeNumbers();
    const auto package = written(*concert);
    const auto copy = std::static_pointer_cast<WsConcert>(read(*package));
    document.setConcert(copy);
    EXPECT_EQ(copy->patchCount(), 300);
    reportTime("Making, writing and reading 300 patches", std::chrono::steady_clock::now() - start, Milliseconds(3000));
}
