/*
 * Checks in which order texts are spoken and which ones are dropped on the way. The fixture gives
 * SpokenTexts a callback that collects what is said, the tests add patches and messages in quick
 * succession, and ends waits until the expected text is the latest. The full list is then
 * compared.
 */
#include "corvina/Source/Controllers/Window/SpokenTexts.h"

#include <gtest/gtest.h>

#include <QCoreApplication>
#include <QKeyEvent>

#include "platform/testing/Eventually.h"

namespace {

struct SpokenTextsTest : testing::Test {
    QStringList said;
    SpokenTexts texts {[this](const QString& text) { said << text; }};
    bool ends(const QString& last)
    {
        return eventually([&] { return said.value(said.size() - 1) == last; });
    }
};

TEST_F(SpokenTextsTest, ofPatchesSteppedThroughByPedalTheLastOneIsSaid)
{
    // Organ is said at once. Piano and Strings are replaced while they wait, so Lead is what
    // follows.
    for (const char* name : {"Organ", "Piano", "Strings", "Lead"})
        texts.addPatch(name);
    EXPECT_EQ(said, QStringList("Organ"));
    EXPECT_TRUE(ends("Lead"));
    EXPECT_EQ(said, (QStringList {"Organ", "Lead"}));
}

TEST_F(SpokenTextsTest, aPatchComesBeforeTheAdviceOfAMessage)
{
    texts.add("Input lost.", "Check all cables.");
    texts.add("Recording");
    texts.addPatch("Lead");
    EXPECT_TRUE(ends("Check all cables."));
    EXPECT_EQ(said, (QStringList {"Input lost.", "Recording", "Lead", "Check all cables."}));
}

TEST_F(SpokenTextsTest, aKeySilencesTheScreenReaderSoThatThePatchIsSaidAtOnce)
{
    // A text this long would keep Organ waiting; the key press cuts it short and drops its advice,
    // hence two texts.
    texts.add(QString(10000, 'x'), "Check all cables.");
    texts.addPatch("Organ");
    QKeyEvent key(QEvent::KeyPress, Qt::Key_Down, Qt::NoModifier);
    QCoreApplication::sendEvent(QCoreApplication::instance(), &key);
    EXPECT_TRUE(ends("Organ"));
    EXPECT_EQ(said.size(), 2);
}

}  // namespace
