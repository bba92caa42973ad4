/*
 * Tests that keyed archives read back as the values and objects they were made from, that other
 * tools can read them, and that damaged ones are refused with an ArchiveError. The fixture
 * registers a few small classes, whose encodeWithCoder() and initWithCoder() are called on the way
 * into an archive and out of it. Most tests build data with exampleGraph() or everyKindOfValue(),
 * archive it with KeyedArchiver and compare what KeyedUnarchiver returns. The last tests feed the
 * reader with malformed and altered archives.
 */
#include <gtest/gtest.h>

#include <QColor>
#include <QDateTime>
#include <QPointF>
#include <QProcess>
#include <QRectF>

#include "platform/base/LargestSizes.h"
#include "platform/model/archives/ArchiveLayout.h"
#include "platform/model/archives/KeyedArchiver.h"
#include "platform/model/archives/KeyedUnarchiver.h"
#include "platform/testing/ExpectedLeaks.h"
#include "platform/testing/TemporaryFolder.h"

namespace {

// A node of a graph. It owns its parts but refers to its owner weakly, as two shared pointers
// would keep each other alive.
class Part : public Object {
public:
    QString name;
    std::vector<std::shared_ptr<Part>> parts;
    std::weak_ptr<Part> owner;
    QVariant value;
    // Tells whether the reader has called init() as well as initWithCoder().
    bool initialised = false;

    Part() = default;
    explicit Part(const QString& text) : name(text) {}
    void init() override { initialised = true; }

    void encodeWithCoder(Coder& coder) const override
    {
        coder.encodeObjectForKey(name, "name");
        coder.encodeObjectForKey(listOf(parts), "parts");
        // A conditional reference does not itself put the owner into the archive: it reads back as
        // null unless something else has written the owner.
        coder.encodeConditionalObjectForKey(owner.lock(), "owner");
        // The archive uses names with a dollar sign itself, such as $class, so this key is stored
        // with one more, as $$value. The Python script below looks for it there.
        coder.encodeObjectForKey(value, "$value");
    }
    std::shared_ptr<Object> initWithCoder(Coder& coder) override
    {
        name = coder.decodeObjectForKey("name").toString();
        parts = objectsIn<Part>(coder.decodeObjectForKey("parts"));
        // In a song, this runs while the owner's own initWithCoder() is still decoding its parts.
        // The reference must lead to that unfinished object, not to a second one.
        owner = coder.decodeObjectForKey<Part>("owner");
        value = coder.decodeObjectForKey("$value");
        return self(this);
    }
};

// Differs from Part by its type alone, to show that the class and its base are recorded.
class SpecialPart : public Part {
public:
    using Part::Part;
};

// An identity: equal by its text, and its own replacement when it was met before.
class Name : public Object {
public:
    Name() = default;
    explicit Name(const QString& name) : text(name) {}
    QString text;

    bool isEqual(const Object& other) const override
    {
        const auto* name = dynamic_cast<const Name*>(&other);
        return name && name->text == text;
    }
    // Agrees with isEqual(), as it must for a key: a Name that was read back finds the entry of
    // another with the same text.
    size_t hash() const override { return qHash(text); }
    QString description() const override { return text; }
    void encodeWithCoder(Coder& coder) const override { coder.encodeObjectForKey(text, "text"); }
    std::shared_ptr<Object> initWithCoder(Coder& coder) override
    {
        // Lives until the program ends and owns its names, so later tests and archives meet the
        // same objects.
        static QHash<QString, std::shared_ptr<Name>> known;
        text = coder.decodeObjectForKey("text").toString();
        // The reference is to the entry in the table, which is created empty for a new text;
        // assigning to it below fills the table.
        auto& first = known[text];
        if (!first)
            first = std::make_shared<Name>(text);
        return first;
    }
};

// A plain value without the base Object, kept in a QVariant. Its initWithCoder() fills it in
// place, so unlike an object it cannot answer another.
struct Signature {
    int beats = 4;
    QVariantList accents;
    friend bool operator==(const Signature&, const Signature&) = default;

    void encodeWithCoder(Coder& coder) const
    {
        coder.encodeIntForKey(beats, "beats");
        coder.encodeObjectForKey(accents, "accents");
    }
    void initWithCoder(Coder& coder)
    {
        beats = coder.decodeIntForKey("beats");
        accents = coder.decodeObjectForKey("accents").toList();
    }
};

// Deliberately not registered, for the test of what the archiver refuses.
class Unknown : public Object {};

class Archives : public testing::Test {
protected:
    Archives()
    {
        // The 3 is the version of the class, which a test below reads back. SpecialPart gives none
        // and gets 0.
        registerClass<Part>("Part", 3);
        // The second type names the base class, from which the chain of classes in the archive is
        // made.
        registerClass<SpecialPart, Part>("SpecialPart");
        registerClass<Name>("Name");
        registerValueClass<Signature>("Signature");
    }
};

class ArchivesInBothFormats : public Archives, public testing::WithParamInterface<PropertyListFormat> {};
INSTANTIATE_TEST_SUITE_P(Archives, ArchivesInBothFormats,
    testing::Values(PropertyListFormat::Xml, PropertyListFormat::Binary),
    [](const auto& test) { return test.param == PropertyListFormat::Xml ? "Xml" : "Binary"; });

// Includes values that are easily mixed up or cut short: the text "$null" beside no value, bytes
// with a zero among them, the largest unsigned number, a date with milliseconds, and a dictionary
// with "$class" as a key. The bytes need their length of 3, as the literal would otherwise end at
// its first zero.
Dictionary everyKindOfValue()
{
    return {
        { "text", "Ä & <b>" },
        { "text that looks like none", "$null" },
        { "none", QVariant() },
        { "bytes", QByteArray("\0\1\xff", 3) },
        { "numbers", QVariantList { true, -7, 1.0 / 3, 0.1F, std::numeric_limits<quint64>::max() } },
        { "date", QDateTime(QDate(2020, 2, 29), QTime(1, 2, 3, 456), Qt::UTC) },
        { "point", QPointF(-0.1, 1e9) },
        { "size", QSizeF(1.0 / 3, 0) },
        { "rect", QRectF(1, 2, 3.25, -4) },
        { "colour", QColor::fromRgb(1, 127, 255, 64) },
        { "no colour", QColor() },
        { "set", QVariant::fromValue(KeySet { "a", "b", "c", Key(std::make_shared<Name>("d")) }) },
        { "registered value", QVariant::fromValue(Signature { 7, { 1, "x" } }) },
        { "dictionary",
            QVariant::fromValue(Dictionary { { "$class", 1 }, { std::make_shared<Name>("key"), "value" } }) },
    };
}

// A song with two parts that share a third; the parts know the song, and the shared one knows something absent.
std::shared_ptr<Part> exampleGraph(const std::shared_ptr<Part>& absent)
{
    auto song = std::make_shared<Part>("song");
    auto shared = std::make_shared<SpecialPart>("shared");
    // The caller must hold the absent part for as long as the reference is to be alive; null
    // leaves the shared part without an owner.
    shared->owner = absent;
    for (const auto* name : { "intro", "verse" }) {
        auto part = std::make_shared<Part>(name);
        part->parts = { shared };
        // As this is weak, the returned pointer alone keeps the song and its parts alive.
        part->owner = song;
        song->parts.push_back(part);
    }
    song->value = QVariant::fromValue(everyKindOfValue());
    return song;
}

QByteArray changed(QByteArray data, const QByteArray& before, const QByteArray& after)
{
    // Without this check, a test could pass on data in which nothing was replaced.
    EXPECT_TRUE(data.contains(before));
    return data.replace(before, after);
}

}  // namespace

TEST_P(ArchivesInBothFormats, aGraphReadsBackEqual)
{
    // Held until the end of the test, so the weak reference is alive while archiving. That it
    // reads back as null is then due to the conditional encoding.
    const auto absent = std::make_shared<Part>("absent");
    const auto data = KeyedArchiver::archivedData(variantOf(exampleGraph(absent)), GetParam());
    const auto song = objectIn<Part>(KeyedUnarchiver::unarchivedObject(data));

    ASSERT_TRUE(song);
    EXPECT_FALSE(song->initialised) << "init() is left to initWithCoder()";
    ASSERT_EQ(song->parts.size(), 2U);
    EXPECT_EQ(song->parts[1]->name, "verse");
    EXPECT_EQ(song->parts[1]->owner.lock(), song);
    const auto shared = song->parts[0]->parts.at(0);
    EXPECT_TRUE(std::dynamic_pointer_cast<SpecialPart>(shared));
    EXPECT_EQ(shared, song->parts[1]->parts.at(0)) << "one object";
    EXPECT_FALSE(shared->owner.lock()) << "nothing but a conditional reference led to it";

    const auto values = song->value.value<Dictionary>();
    // Built anew, so the comparison is by content. The Name among the keys is found by its text.
    const auto expected = everyKindOfValue();
    EXPECT_EQ(values.size(), expected.size());
    for (auto value = expected.begin(); value != expected.end(); ++value)
        EXPECT_EQ(values.value(value.key()), value.value()) << value.key().text().toStdString();
}

TEST_P(ArchivesInBothFormats, otherToolsFollowTheReferences)
{
    const auto data = KeyedArchiver::archivedData(variantOf(exampleGraph(nullptr)), GetParam());
    const TemporaryFolder folder;
    // The length is passed along, since a binary archive contains zero bytes.
    const auto path = folder.write("a.plist", std::string_view(data.constData(), size_t(data.size())));
    // The function follow() accepts both forms of a reference: a UID object, and a dictionary with
    // CF$UID as in XML. The checks run on the file itself and on its conversion by plistutil. The
    // raw string leaves the backslashes in b'\0\1\xff' for Python to interpret.
    const QString script = R"(
import plistlib, subprocess, sys
def check(archive):
    def follow(uid):
        value = archive['$objects'][uid.data if isinstance(uid, plistlib.UID) else uid['CF$UID']]
        return None if value == '$null' else value
    def name_of_class(value):
        return follow(value['$class'])['$classname']
    assert archive['$archiver'] == 'NSKeyedArchiver' and archive['$version'] == 100000
    song = follow(archive['$top']['root'])
    assert name_of_class(song) == 'Part' and follow(song['name']) == 'song'
    parts = [follow(part) for part in follow(song['parts'])['NS.objects']]
    assert [follow(part['name']) for part in parts] == ['intro', 'verse']
    shared = follow(follow(parts[0]['parts'])['NS.objects'][0])
    assert follow(shared['$class'])['$classes'] == ['SpecialPart', 'Part', 'NSObject']
    values = follow(song['$$value'])
    values = dict(zip([follow(key) for key in values['NS.keys']], [follow(value) for value in values['NS.objects']]))
    assert values['bytes'] == b'\0\1\xff'
    assert [follow(number) for number in values['numbers']['NS.objects']][:2] == [True, -7]
    assert follow(values['rect']['NS.rectval']) == '{{1, 2}, {3.25, -4}}'
check(plistlib.load(open(sys.argv[1], 'rb')))
check(plistlib.loads(subprocess.run(['plistutil', '-i', sys.argv[1]], check=True, capture_output=True).stdout))
)";
    QProcess process;
    // After -c and the script, the path becomes sys.argv[1]. A failed assert ends Python with a
    // nonzero exit code and a traceback, which the last line here shows.
    process.start("python3", { "-c", script, QString::fromStdString(path) });
    EXPECT_TRUE(process.waitForFinished());
    EXPECT_EQ(process.exitCode(), 0) << process.readAllStandardError().toStdString();
}

TEST_F(Archives, equalContentGivesEqualBytes)
{
    // Each call builds a new graph, so the bytes must not depend on the addresses of the objects.
    const auto archive = [] { return KeyedArchiver::archivedData(variantOf(exampleGraph(nullptr))); };
    const auto first = archive();
    for (int i = 0; i < 5; ++i)
        EXPECT_EQ(archive(), first);
    // The 0.1F takes 4 bytes as a float and 8 as a double, hence the difference. Only the sizes
    // are compared, as those bytes differ.
    EXPECT_EQ(KeyedArchiver::archivedData(KeyedUnarchiver::unarchivedObject(first)).size(), first.size() + 4)
        << "but for one float, which reads as a double";
}

// Such lists are small in memory and in a stranger's archive, and what could be opened can be saved.
TEST_F(Archives, aListThatIsRepeatedIsWrittenOnce)
{
    QVariant value = QVariantList {1, "text"};
    for (int i = 0; i < 10; ++i)
        value = QVariantList {value, QVariant::fromValue(Dictionary {{"a", value}, {"b", value}})};
    const auto data = KeyedArchiver::archivedData(value);
    EXPECT_LT(data.size(), 3000);
    const auto read = KeyedUnarchiver::unarchivedObject(data);
    EXPECT_EQ(read, value);
    // Equal bytes require that the repetition is recognised in the value that was read, too.
    EXPECT_EQ(KeyedArchiver::archivedData(read), data);
}

TEST_F(Archives, numbersReadAsEachOther)
{
    KeyedArchiver archiver;
    archiver.encodeIntForKey(-1, "int");
    archiver.encodeInt64ForKey(1LL << 40, "large");
    archiver.encodeDoubleForKey(1e300, "huge");
    archiver.encodeFloatForKey(2.5F, "float");
    archiver.encodeBoolForKey(true, "bool");
    archiver.encodeBytesForKey("abc", "bytes");
    archiver.encodeObjectForKey(300, "object");
    KeyedUnarchiver archive(archiver.finishEncoding());

    EXPECT_EQ(archive.decodeInt64ForKey("int"), -1);
    // Numbers that do not fit are limited, not wrapped: 2^40 gives the largest qint32, and below
    // 1e300 gives the largest qint64. Fractions are cut off, so 2.5 gives 2.
    EXPECT_EQ(archive.decodeIntForKey("large"), std::numeric_limits<qint32>::max());
    EXPECT_EQ(archive.decodeInt64ForKey("huge"), std::numeric_limits<qint64>::max());
    EXPECT_EQ(archive.decodeIntForKey("float"), 2);
    EXPECT_EQ(archive.decodeFloatForKey("float"), 2.5F);
    EXPECT_EQ(archive.decodeDoubleForKey("bool"), 1);
    EXPECT_EQ(archive.decodeBytesForKey("bytes"), "abc");
    // A number stored as an object can be read as a plain int, but not the reverse: asking for an
    // object where a plain int is stored throws.
    EXPECT_EQ(archive.decodeIntForKey("object"), 300);
    EXPECT_EQ(archive.decodeObjectForKey("object"), QVariant(300));
    EXPECT_THROW(archive.decodeObjectForKey("int"), ArchiveError);

    // A missing key is no error. It reads as zero, empty or invalid, and containsValueForKey()
    // tells the difference.
    EXPECT_FALSE(archive.containsValueForKey("absent"));
    EXPECT_FALSE(archive.decodeObjectForKey("absent").isValid());
    EXPECT_EQ(archive.decodeIntForKey("absent"), 0);
    EXPECT_EQ(archive.decodeBytesForKey("absent"), QByteArray());
}

TEST_F(Archives, classesAreRenamedForOneReaderAndForAll)
{
    // XML, because the new name is longer. In a binary file, three more letters would shift all
    // that follows and make its offsets wrong.
    const auto data = KeyedArchiver::archivedData(variantOf(std::make_shared<Part>("a")), PropertyListFormat::Xml);
    const auto old = changed(data, "<string>Part</string>", "<string>OldPart</string>");
    // Must come before addFormerName(), which changes the registry for all readers, including
    // those of later tests in the same run.
    EXPECT_THROW(KeyedUnarchiver::unarchivedObject(old), ArchiveError);

    KeyedUnarchiver archive(old);
    // Applies to this reader alone, and may choose another class than the one that wrote the
    // object.
    archive.setClassForClassName(ClassRegistry::infoOf<SpecialPart>(), "OldPart");
    EXPECT_TRUE(archive.decodeObjectForKey<SpecialPart>("root"));

    ClassRegistry::addFormerName("OldPart", "Part");
    EXPECT_TRUE(objectIn<Part>(KeyedUnarchiver::unarchivedObject(old)));
}

TEST_F(Archives, versionsOfAllClassesInTheChainAreRecorded)
{
    KeyedUnarchiver archive(KeyedArchiver::archivedData(variantOf(std::make_shared<SpecialPart>())));
    EXPECT_EQ(archive.versionForClassName("Part"), 3);
    EXPECT_EQ(archive.versionForClassName("SpecialPart"), 0);
    // An archive without objects of registered classes has no table of versions.
    KeyedUnarchiver plain(KeyedArchiver::archivedData("text"));
    EXPECT_FALSE(plain.containsValueForKey("_classVersions"));
}

TEST_F(Archives, anObjectMayAnswerAnother)
{
    const auto data = KeyedArchiver::archivedData(variantOf(std::make_shared<Name>("one")));
    // The two reads are separate, yet give one object, since Name::initWithCoder() answers from
    // its table. The reader must therefore use the returned object and not the one it has created.
    EXPECT_EQ(objectIn(KeyedUnarchiver::unarchivedObject(data)), objectIn(KeyedUnarchiver::unarchivedObject(data)));
}

TEST_F(Archives, theDelegateSeesAndReplacesEachObjectOnce)
{
    struct Delegate : CoderDelegate {
        QStringList seen;
        QVariant willEncodeObject(const QVariant& object) override
        {
            const auto part = objectIn<Part>(object);
            seen.append(part->name);
            // Replaces a part by a text. On reading, objectsIn<Part>() leaves the text out, which
            // is why verse has no parts at the end.
            return part->name == "shared" ? QVariant("a text") : object;
        }
        QVariant didDecodeObject(const QVariant& object) override
        {
            const auto part = objectIn<Part>(object);
            seen.append(part->name);
            // An invalid value removes the object, so of the song's two parts only verse remains.
            return part->name == "intro" ? QVariant() : object;
        }
    } delegate;
    auto song = exampleGraph(nullptr);
    // Leaves nothing but parts in the graph, as both methods of the delegate take every object for
    // a Part.
    song->value.clear();
    const auto data = KeyedArchiver::archivedData(variantOf(song), PropertyListFormat::Binary, &delegate);
    // On writing, an object is seen before its parts, and the shared one once although two parts
    // hold it.
    EXPECT_EQ(delegate.seen, QStringList({ "song", "intro", "shared", "verse" }));

    delegate.seen.clear();
    const auto read = objectIn<Part>(KeyedUnarchiver::unarchivedObject(data, &delegate));
    // On reading, an object is seen after its parts, when it is complete. The shared one is
    // missing, having been stored as a text.
    EXPECT_EQ(delegate.seen, QStringList({ "intro", "verse", "song" }));
    ASSERT_EQ(read->parts.size(), 1U);
    EXPECT_TRUE(read->parts[0]->parts.empty());
}

TEST_F(Archives, whatCannotBeReadBackIsNotWritten)
{
    EXPECT_THROW(KeyedArchiver::archivedData(variantOf(std::make_shared<Unknown>())), ArchiveError);
    EXPECT_THROW(KeyedArchiver::archivedData(QVariant::fromValue(Key("k"))), ArchiveError);
    auto chain = std::make_shared<Part>("last");
    // Adds one part around the chain in each round, so it ends up nestedObjects + 1 deep, one more
    // than the limit's number.
    for (int i = 0; i < largest::nestedObjects; ++i) {
        auto next = std::make_shared<Part>("next");
        next->parts = { chain };
        chain = next;
    }
    EXPECT_THROW(KeyedArchiver::archivedData(variantOf(chain)), ArchiveError);
}

TEST_F(Archives, damageIsReportedNotFollowed)
{
    // Builds an archive by hand. "$null" takes index 0, so the first of the given objects has
    // index 1, where the root refers to.
    const auto archive = [](const QVariantList& objects) {
        const QVariantMap top { { "root", QVariant::fromValue(ArchiveUid { 1 }) } };
        return writePropertyList(QVariantMap { { "$top", top }, { "$objects", QVariantList { "$null" } + objects } },
            PropertyListFormat::Binary);
    };
    const auto reference = [](quint32 index) { return QVariant::fromValue(ArchiveUid { index }); };
    // Its class is always expected at index 2, so callers put listClass second.
    const auto list = [&](const QVariantList& members) {
        return QVariantMap { { "$class", reference(2) }, { "NS.objects", members } };
    };
    const QVariantMap listClass { { "$classname", "NSArray" } };

    // The root list refers twice to item 3, and each list from 3 to 39 twice to the next.
    // Following every reference would reach item 40 in 2^38 ways, from a file of moderate size.
    QVariantList doubling { list({ reference(3), reference(3) }), listClass };
    // Starts with the same two items, but then each list holds only the next, from 3 to 4999, with
    // the text at 5000. This tests the depth of the recursion, not the number of references.
    QVariantList nested = doubling;
    for (quint32 i = 3; i < 5000; ++i) {
        doubling.append(i < 40 ? list({ reference(i + 1), reference(i + 1) }) : listClass);
        nested.append(list({ reference(i + 1) }));
    }
    nested.append("innermost");

    // Each name says what is wrong and is shown if that file is accepted. An exception of another
    // type fails the test as well.
    const std::pair<const char*, QByteArray> files[] = {
        { "no archive", writePropertyList(QVariantMap { { "a", 1 } }, PropertyListFormat::Binary) },
        { "no property list", "abc" },
        { "text in place of the objects", writePropertyList(QVariantMap { { "$objects", "$null" },
            { "$top", QVariantMap { { "root", reference(1) } } } }, PropertyListFormat::Binary) },
        { "reference past the end", archive({}) },
        { "reference to a reference", archive({ reference(1) }) },
        { "no class", archive({ QVariantMap() }) },
        { "class past the end", archive({ QVariantMap { { "$class", reference(9) } } }) },
        { "unknown class", archive({ list({}), QVariantMap { { "$classname", "QFile" } } }) },
        { "list that contains itself", archive({ list({ reference(1) }), listClass }) },
        { "doubled references", archive(doubling) },
        { "lists in lists", archive(nested) },
    };
    for (const auto& [name, data] : files)
        EXPECT_THROW(KeyedUnarchiver::unarchivedObject(data), ArchiveError) << name;
}

// In a damaged archive, one kind of value can take the place of another.
TEST_F(Archives, whatIsTakenForAnotherKindOfValueCanBeSavedAgain)
{
    for (const auto& value : everyKindOfValue()) {
        // Makes eleven conversions of each value. Where Qt cannot convert, the result is an empty
        // or invalid value of the new type, such as an invalid date made from a point, and this
        // must be archivable too.
        for (const QVariant& taken : {QVariant(value.toList()), QVariant(value.toMap()), QVariant(value.toStringList()),
                 QVariant(value.toString()), QVariant(value.toByteArray()), QVariant(value.toDateTime()),
                 QVariant::fromValue(value.value<Dictionary>()), QVariant::fromValue(value.value<KeySet>()),
                 QVariant(value.toPointF()), QVariant(value.value<QColor>()), QVariant(value.toDouble())})
            EXPECT_NO_THROW(KeyedArchiver::archivedData(taken)) << value.typeName() << " as " << taken.typeName();
    }
}

TEST_F(Archives, noChangedByteDoesHarm)
{
    // A changed reference can make a part contain itself, and such a ring of shared pointers is
    // never freed. Declared first, so that it covers the whole loop.
    const ExpectedLeaks selfOwned;
    const auto data = KeyedArchiver::archivedData(variantOf(exampleGraph(nullptr)));
    int refused = 0;
    // One round for each bit of the archive.
    const int changes = 8 * int(data.size());
    for (int i = 0; i < changes; ++i) {
        auto damaged = data;
        // Flips a single bit: i = 13 changes bit 5 of byte 1, by the mask 32. Each round starts
        // from an intact copy, so changes do not add up.
        damaged[i / 8] = char(damaged[i / 8] ^ (1 << (i % 8)));
        QVariant read;
        try {
            read = KeyedUnarchiver::unarchivedObject(damaged);
        } catch (const ArchiveError&) {
            // A refusal is a correct result. Any other exception leaves the loop and fails the
            // test.
            ++refused;
            continue;
        }
        EXPECT_NO_THROW(KeyedArchiver::archivedData(read)) << "what was read can be saved again: bit " << i;
    }
    // Both outcomes must occur, or the loop would have tested only one of them. Flipping the
    // lowest bit of the s in "song", for instance, gives "rong".
    EXPECT_GT(refused, 0);
    EXPECT_LT(refused, changes) << "a changed letter is only another text";
}
