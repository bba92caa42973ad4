/*
 * Checks that property lists survive writing and reading in XML and in binary form, that Python's
 * plistlib and plistutil understand them, and that values and files without a proper meaning are
 * refused with a message. One map of varied values feeds the round trip, the outside tools and the
 * test that damages bytes, so an entry added there reaches all three. Broken binary files are put
 * together object by object with a small builder, which can make references that no sensible list
 * has. Tests with a format as their parameter run once for each; the others name the format they
 * need.
 */
#include "platform/model/archives/PropertyList.h"
#include "platform/model/files/PropertyListFile.h"

#include <gtest/gtest.h>
#include <sys/stat.h>

#include <QDateTime>
#include <QFile>
#include <QProcess>
#include <limits>

#include "platform/base/Bytes.h"
#include "platform/base/LargestSizes.h"
#include "platform/model/values/Key.h"
#include "platform/testing/TemporaryFolder.h"

namespace {

QVariantMap everyKindOfValue()
{
    // Many entries sit at an edge. An XML parser turns a plain carriage return into a line feed,
    // so "lines" only survives if it is written escaped. The piano needs two UTF-16 units, the
    // data contains a zero byte and therefore gives its length, and 300 entries are too many for a
    // length of one byte.
    return {
        { "text", "plain & <marked>" },
        { "other letters", QString::fromUtf8("Größe 🎹 ") },
        { "lines", "one\r\n\ttwo\r" },
        { "empty", "" },
        { "data", QByteArray("\0\1\xff", 3) },
        { "yes", true },
        { "no", false },
        { "negative", -5 },
        { "smallest", std::numeric_limits<qint64>::min() },
        { "largest", std::numeric_limits<quint64>::max() },
        { "float", 0.1F },
        { "double", 1.0 / 3 },
        { "tiny", 5e-324 },
        { "infinite", -std::numeric_limits<double>::infinity() },
        { "date", QDateTime(QDate(1999, 12, 31), QTime(23, 59, 58), Qt::UTC) },
        { "list", QVariantList { 1, "two", QVariantList {}, QVariantMap {} } },
        { "many", QVariantList(300, "the same") },
    };
}

// What an outside program prints for the file that it gets as its last argument.
QByteArray outputOf(const QString& program, QStringList arguments, const QByteArray& file)
{
    const TemporaryFolder folder;
    const auto path = folder.write("file.plist", std::string_view(file.constData(), size_t(file.size())));
    QProcess process;
    process.start(program, arguments << QString::fromStdString(path));
    // The output and the exit code are complete only after this wait. The checks do not end the
    // function, so a program that fails still hands its output to the caller, whose comparison
    // then fails as well.
    EXPECT_TRUE(process.waitForFinished()) << program.toStdString();
    EXPECT_EQ(process.exitCode(), 0) << process.readAllStandardError().toStdString();
    return process.readAllStandardOutput();
}

// Lays out a binary property list: eight bytes of header, the objects, the table of their offsets,
// and a trailer that says how to read the table. Nothing is checked, so objects may refer to
// themselves or to an index that does not exist.
class BinaryFile {
public:
    // Each object as its bytes; references take two bytes, and the first object is the root.
    explicit BinaryFile(const std::vector<QByteArray>& objects)
    {
        m_data = "bplist00";
        QByteArray offsets;
        for (const auto& object : objects) {
            char offset[4];
            // Taken before the object is appended, so that it is the place of its first byte: 8
            // for the first object, and 10 for the second if the first has two bytes.
            bytes::storeBig<quint32>(offset, quint32(m_data.size()));
            offsets.append(offset, 4);
            m_data += object;
        }
        // Byte 6 is the width of an offset and byte 7 that of a reference. The number of objects
        // starts at 8, the index of the root at 16, which stays zero, and the place of the offset
        // table at 24. That place is the size of the data before the table is appended.
        char trailer[32] = {};
        trailer[6] = 4;
        trailer[7] = 2;
        bytes::storeBig<quint64>(trailer + 8, objects.size());
        bytes::storeBig<quint64>(trailer + 24, quint64(m_data.size()));
        m_data += offsets + QByteArray(trailer, 32);
    }
    QByteArray data() const { return m_data; }

private:
    QByteArray m_data;
};

// A list whose two entries are the same object: 0xA2 marks an array of two, and each reference has
// its high byte first. pairOf(7) gives A2 00 07 00 07.
QByteArray pairOf(int index)
{
    const char bytes[] = { char(0xA2), char(index >> 8), char(index), char(index >> 8), char(index) };
    return QByteArray(bytes, sizeof bytes);
}

class BothFormats : public testing::TestWithParam<PropertyListFormat> {};
INSTANTIATE_TEST_SUITE_P(PropertyLists, BothFormats,
    testing::Values(PropertyListFormat::Xml, PropertyListFormat::Binary),
    [](const auto& test) { return test.param == PropertyListFormat::Xml ? "Xml" : "Binary"; });

}  // namespace

TEST_P(BothFormats, everyValueReadsBackEqual)
{
    const auto values = everyKindOfValue();
    QString problem;
    const auto data = writePropertyList(values, GetParam(), &problem);
    const auto read = readPropertyList(data, &problem).toMap();
    EXPECT_EQ(problem, QString());
    for (auto value = values.begin(); value != values.end(); ++value)
        EXPECT_EQ(read.value(value.key()), value.value()) << value.key().toStdString();
    // The loop asks only for keys that were written and would miss one that reading has added.
    EXPECT_EQ(read.size(), values.size());
    // A binary float has four bytes, and the double that it becomes has eight.
    const int growth = GetParam() == PropertyListFormat::Binary ? 4 : 0;
    EXPECT_EQ(writePropertyList(read, GetParam()).size(), data.size() + growth)
        << "only the float takes more room, as it reads as a double";
}

TEST_P(BothFormats, otherToolsReadTheSame)
{
    const auto data = writePropertyList(everyKindOfValue(), GetParam());
    // The first assertion that fails ends Python with an exit code other than 0, which outputOf
    // reports with the error output. The float needs a tolerance, as 0.1F is about 0.1000000015.
    const QString script = R"(
import datetime, plistlib, sys
values = plistlib.load(open(sys.argv[1], 'rb'))
assert values['text'] == 'plain & <marked>'
assert values['other letters'] == 'Gr\u00f6\u00dfe \U0001f3b9 '
assert values['lines'] == 'one\r\n\ttwo\r'
assert values['data'] == b'\0\1\xff'
assert values['yes'] is True and values['no'] is False
assert values['negative'] == -5 and values['smallest'] == -2**63 and values['largest'] == 2**64 - 1
assert abs(values['float'] - 0.1) < 1e-7 and values['double'] == 1 / 3 and values['tiny'] == 5e-324
assert values['infinite'] == float('-inf')
assert values['date'] == datetime.datetime(1999, 12, 31, 23, 59, 58)
assert values['list'] == [1, 'two', [], {}]
print('read'))";
    EXPECT_EQ(outputOf("python3", { "-c", script }, data), "read\n");

    const auto* otherFormat = GetParam() == PropertyListFormat::Xml ? "bin" : "xml";
    // The path that outputOf appends becomes the value of -i. Converting to the other format also
    // gives our reader a file that a foreign program wrote.
    const auto converted = outputOf("plistutil", { "-f", otherFormat, "-i" }, data);
    const auto read = readPropertyList(converted).toMap();
    for (const auto* key : { "text", "other letters", "data", "negative", "largest", "double", "date", "list", "many" })
        EXPECT_EQ(read.value(key), everyKindOfValue().value(key)) << key;
}

TEST_P(BothFormats, whatHasNoFormIsRefused)
{
    QVariant deep;
    // The first round puts 1 into a list and each later one wraps the result, which ends two lists
    // deeper than largest::nestedValues.
    for (int i = 0; i < largest::nestedValues + 2; ++i)
        deep = QVariantList { deep.isValid() ? deep : QVariant(1) };
    const QVariant bad[] = { QVariant(), QVariantList { QVariant() }, QVariant::fromValue(Key("key")),
        QVariant::fromValue(Dictionary { { Key(std::make_shared<Object>()), 1 } }), deep };
    for (const auto& value : bad) {
        QString problem;
        EXPECT_EQ(writePropertyList(value, GetParam(), &problem), QByteArray());
        EXPECT_FALSE(problem.isEmpty());
    }
}

TEST(PropertyLists, lettersThatXmlCannotHoldAreLeftOut)
{
    // XML 1.0 allows none of these four characters between a and b. The last literal is split
    // because "\x1bb" would be read as one longer escape.
    const QString text = QStringLiteral("a\x01") + QChar(0) + QChar(0xFFFF) + QStringLiteral("\x1b" "b");
    const auto data = writePropertyList(text, PropertyListFormat::Xml);
    EXPECT_EQ(readPropertyList(data), QVariant("ab"));
    EXPECT_EQ(readPropertyList(writePropertyList(text, PropertyListFormat::Binary)), QVariant(text));
}

TEST(PropertyLists, damagedAndMaliciousFilesAreRefused)
{
    const auto xml = [](const QByteArray& content) { return "<?xml version=\"1.0\"?><plist>" + content + "</plist>"; };
    std::vector<QByteArray> doubling;
    // Object i refers twice to object i + 1, and object 40 is the number 1. About 400 bytes would
    // thus unfold to 2 to the power of 40 values.
    for (int i = 1; i <= 40; ++i)
        doubling.push_back(pairOf(i));
    doubling.push_back(QByteArray("\x10\x01"));

    // Asked for from the innermost on, so that no single look goes deep.
    const int count = 20'000;
    QByteArray root("\xAF\x11");
    root.append(char(count >> 8)).append(char(count & 255));
    for (int i = count; i > 0; --i)
        root.append(char(i >> 8)).append(char(i & 255));
    // Object i is a list that holds only object i + 1, down to the number in object 20,000. Object
    // 1 alone therefore stands for 19,999 nested lists, although the root asks for it last, when
    // its content may be known already.
    std::vector<QByteArray> chain { root };
    for (int i = 1; i < count; ++i)
        chain.push_back(QByteArray("\xA1") + char((i + 1) >> 8) + char((i + 1) & 255));
    chain.push_back(QByteArray("\x10\x01"));

    const std::pair<const char*, QByteArray> files[] = {
        { "empty", "" },
        { "other text", "Hello" },
        { "no value", xml("") },
        { "cut off", xml("<array>").chopped(8) },
        { "key without value", xml("<dict><key>a</key></dict>") },
        { "bad number", xml("<integer>12x</integer>") },
        { "bad data", xml("<data>a!b</data>") },
        { "entities", "<!DOCTYPE a [<!ENTITY b \"bbbb\">]><plist><string>&b;</string></plist>" },
        { "200,000 nested lists", xml(QByteArray("<array>").repeated(200'000)) },
        { "binary without trailer", "bplist00" },
        { "more objects than bytes",
            BinaryFile({ "\x10\x01" }).data().replace(QByteArray("\0\0\0\0\0\0\0\1", 8), QByteArray(8, '\x7f')) },
        { "list that contains itself", BinaryFile({ pairOf(0) }).data() },
        { "reference to nothing", BinaryFile({ pairOf(7) }).data() },
        { "list that is cut off", BinaryFile({ "\xAF\x12\x7f\x7f\x7f\x7f" }).data() },
        { "doubled references", BinaryFile(doubling).data() },
        { "nesting that builds up from the inside", BinaryFile(chain).data() },
    };
    for (const auto& [name, data] : files) {
        QString problem;
        EXPECT_FALSE(readPropertyList(data, &problem).isValid()) << name;
        EXPECT_FALSE(problem.isEmpty()) << name;
    }
}

TEST(PropertyLists, noCutOrChangedByteDoesHarm)
{
    const auto data = writePropertyList(everyKindOfValue(), PropertyListFormat::Binary);
    // Each shorter beginning must be refused. A changed byte may still leave a valid file, so
    // there the result is ignored and reading only has to return. The three masks flip the lowest
    // bit, the highest, and all eight.
    for (qsizetype i = 0; i < data.size(); ++i) {
        EXPECT_FALSE(readPropertyList(data.first(i)).isValid()) << "cut after " << i << " bytes";
        for (const char change : { '\x01', '\x80', '\xff' }) {
            auto changed = data;
            changed[i] = char(changed[i] ^ change);
            readPropertyList(changed);
        }
    }
}

TEST(PropertyLists, fileThatCannotBeReadSaysWhy)
{
    const TemporaryFolder folder;
    const auto at = [&](const char* name) { return folder.path() / name; };
    const auto write = [&](const char* name, const QByteArray& data) {
        QFile file(at(name));
        return file.open(QFile::WriteOnly) && file.write(data) == data.size();
    };
    ASSERT_TRUE(write("whole", writePropertyList("text", PropertyListFormat::Binary)) && write("damaged", "bplist00"));
    // Nobody writes to this pipe, so opening it for reading in the usual way would block the test
    // for ever.
    ASSERT_EQ(::mkfifo(at("pipe").c_str(), 0600), 0);
    EXPECT_EQ(readPropertyListFile(at("whole")), QVariant("text"));
    for (const char* name : {"missing", "damaged", "pipe", "."}) {
        QString problem;
        EXPECT_FALSE(readPropertyListFile(at(name), &problem).isValid()) << name;
        EXPECT_FALSE(problem.isEmpty()) << name;
    }
}
