/*
 * Checks that numbers and identities come back from a keyed archive. The numbers are written by
 * one function for each C type and then read as the other types too, and plistutil, a separate
 * program, reads the same bytes from a file. The identities pass through an archive as objects,
 * after registerClasses has run.
 */
#include <gtest/gtest.h>

#include <QFile>
#include <QProcess>
#include <QTemporaryDir>
#include <limits>

#include "corvina/Source/Foundation/WsPluginIdentity.h"
#include "corvina/Source/Foundation/WsTypeAdditions.h"
#include "corvina/Source/registerClasses.h"
#include "platform/model/archives/KeyedArchiver.h"
#include "platform/model/archives/KeyedUnarchiver.h"

namespace {

// The value under one key, read as each type.
struct Read {
    quint8 asUnsignedChar;
    quint32 asUnsignedInt;
    qint32 asLong;
    qint64 asLongLong;
    quint64 asUnsignedLongLong;
    bool operator==(const Read&) const = default;
};

// An unsigned long has no field in Read, since it must read the same as an unsigned int: it is
// limited to 32 bits here.
Read readAll(Coder& coder, const QString& key)
{
    EXPECT_EQ(decodeUnsignedLongForKey(coder, key), decodeUnsignedIntForKey(coder, key));
    return {decodeUnsignedCharForKey(coder, key), decodeUnsignedIntForKey(coder, key), decodeLongForKey(coder, key),
        decodeLongLongForKey(coder, key), decodeUnsignedLongLongForKey(coder, key)};
}

TEST(Coding, numbersReadAlikeHoweverTheyWereWritten)
{
    constexpr auto least = std::numeric_limits<qint64>::min();
    constexpr auto greatest = std::numeric_limits<quint64>::max();
    KeyedArchiver archiver;
    archiver.encodeIntForKey(300, "plain 300");
    archiver.encodeIntForKey(-1, "plain -1");
    encodeUnsignedCharForKey(archiver, 255, "unsigned char");
    encodeUnsignedIntForKey(archiver, 4000000000, "unsigned int");
    encodeLongForKey(archiver, -2, "long");
    encodeLongLongForKey(archiver, least, "long long");
    encodeUnsignedLongForKey(archiver, 4000000000, "unsigned long");
    encodeUnsignedLongLongForKey(archiver, greatest, "unsigned long long");
    archiver.encodeObjectForKey(QVariant(2.9), "real");
    const auto data = archiver.finishEncoding();

    KeyedUnarchiver unarchiver(data);
    // A narrower type keeps the low bits: 300 as unsigned char is 300 - 256 = 44, and 4000000000
    // as long is 4000000000 - 4294967296 = -294967296. Read as unsigned long long, a negative
    // number depends on how it was written: the plain -1 gives 4294967295, but the long -2 is
    // widened with its sign to greatest - 1. A real loses its fraction, and an absent key reads as
    // 0.
    const std::pair<const char*, Read> cases[] = {
        {"absent", {0, 0, 0, 0, 0}},
        {"plain 300", {44, 300, 300, 300, 300}},
        {"plain -1", {255, 4294967295, -1, -1, 4294967295}},
        {"unsigned char", {255, 255, 255, 255, 255}},
        {"unsigned int", {0, 4000000000, -294967296, 4000000000, 4000000000}},
        {"long", {254, 4294967294, -2, -2, greatest - 1}},
        {"long long", {0, 0, 0, least, quint64(least)}},
        {"unsigned long", {0, 4000000000, -294967296, 4000000000, 4000000000}},
        {"unsigned long long", {255, 4294967295, -1, -1, greatest}},
        {"real", {2, 2, 2, 2, 2}},
    };
    for (const auto& [key, expected] : cases)
        EXPECT_EQ(readAll(unarchiver, key), expected) << key;

    // Another program reads the archive, too.
    const QTemporaryDir folder;
    QFile file(folder.filePath("archive.plist"));
    ASSERT_TRUE(file.open(QFile::WriteOnly));
    file.write(data);
    // Closing writes out what QFile still buffers, before the other process opens the file.
    file.close();
    QProcess plistutil;
    plistutil.start("plistutil", {"-i", file.fileName()});
    // This also fails if plistutil is not installed, as the process then never starts.
    ASSERT_TRUE(plistutil.waitForFinished());
    EXPECT_EQ(plistutil.exitCode(), 0);
    const auto text = plistutil.readAllStandardOutput();
    for (const auto* number : {"-9223372036854775808", "18446744073709551615", "4000000000"})
        EXPECT_TRUE(text.contains(number)) << number;
}

TEST(Coding, identitiesKeepTextAndClass)
{
    registerClasses();
    const std::shared_ptr<WsIdentity> identities[] = {
        std::make_shared<WsIdentity>(), std::make_shared<WsPluginIdentity>("a"), std::make_shared<WsIdentity>("")};
    for (const auto& identity : identities) {
        const auto read =
            objectIn<WsIdentity>(KeyedUnarchiver::unarchivedObject(KeyedArchiver::archivedData(variantOf(identity))));
        ASSERT_TRUE(read);
        EXPECT_TRUE(read->isEqual(*identity));
        // typeid looks at the object and not at the type of the pointer, so a WsPluginIdentity
        // that came back as a plain WsIdentity would fail here.
        EXPECT_EQ(typeid(*read), typeid(*identity));
    }

    // One that was stored without its text is like no other.
    KeyedArchiver empty;
    KeyedUnarchiver unarchiver(empty.finishEncoding());
    const auto a = std::make_shared<WsIdentity>(), b = std::make_shared<WsIdentity>();
    // Both read from an archive without entries. The missing text must not make them equal, or two
    // unrelated objects would pass for the same one.
    a->initWithCoder(unarchiver);
    b->initWithCoder(unarchiver);
    EXPECT_TRUE(a->isEqual(*a));
    EXPECT_FALSE(a->isEqual(*b));
    EXPECT_FALSE(a->isEqual(WsIdentity("")));
}

}  // namespace
