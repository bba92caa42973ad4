// What support staff and developers can see of a running concert.
#include <gmock/gmock.h>

#include <QAction>
#include <QMenu>
#include <QStandardItemModel>
#include <QTreeView>

#include "corvina/Source/Controllers/Document/WsDocument.h"
#include "corvina/Source/Controllers/Support/DebugCommands.h"
#include "corvina/Source/Controllers/Support/DebugWindowController.h"
#include "corvina/Source/Controllers/Support/NotificationTracer.h"
#include "corvina/Source/Controllers/WsAppDelegate.h"
#include "corvina/Source/Controllers/WsMainWindowController.h"
#include "corvina/Source/Foundation/WsPluginIdentity.h"
#include "corvina/Source/Mappings/Actions/WsActionParameterMapping.h"
#include "corvina/Source/Mixer/Models/WsMixerModel.h"
#include "corvina/Source/Patchlist/Models/WsConcert.h"
#include "corvina/Source/registerClasses.h"
#include "corvina/tests/Controllers/ChooseTemplate.h"
#include "platform/base/Log.h"
#include "platform/base/ReadFile.h"
#include "platform/model/observing/NotificationCenter.h"
#include "platform/testing/TemporaryFolder.h"

namespace {

using testing::HasSubstr;
using testing::Not;

// Runs the commands for support staff against an open concert and compares what they log, show in
// tables or write to files. The fixture switches the debug menu on, launches the program, opens
// the template and selects its first patch. choose() then works through the menus of the window,
// while commands that need a path are called on DebugCommands directly. The last two tests do
// without the fixture: one checks the names that the tracer gives to notifications, the other the
// formats of table columns, which it reads with table().
struct DebugMenu : testing::Test {
    DebugMenu()
    {
        registerClasses();
        // Set before the concert's window exists, whose menus choose() searches.
        UserSettings::standard().setValue(true, "debugMenu");
        delegate.launch({});  // plug-ins are loaded only where there is sound
        chooseTemplate(documents);
        concert = documents.currentDocument();
        concert->setCurrentNode(concert->concert()->getPatchAtIndex(0));
    }
    ~DebugMenu() override
    {
        // The program is told of its end while the delegate and the documents still exist, since
        // members are destroyed after this body.
        delegate.applicationWillTerminate();
        // "undoForChannels" is set by one test only. It is removed here so that it also goes when
        // that test stops early.
        for (const char* key : {"debugMenu", "undoForChannels"})
            UserSettings::standard().remove(key);
    }

    QWidget* window() const { return concert->mainWindowController()->window(); }
    DebugCommands& commands() const { return *concert->mainWindowController()->findChild<DebugCommands*>(); }
    // Chooses the item, and returns what it logs.
    std::string choose(const QString& title) const
    {
        // Captures from here on, so the result holds only what the item itself logs. A title that
        // matches no item triggers nothing, and the text expected from it is then missing.
        LogCapture log;
        for (auto* menu : window()->findChildren<QMenu*>())
            for (auto* item : menu->actions())
                if (item->text() == title)
                    item->trigger();
        return log.take();
    }
    // The rows of the table that was opened last.
    static QList<QStringList> table(const QString& title)
    {
        QList<QStringList> rows;
        for (const auto* window : QApplication::topLevelWidgets()) {
            const auto* view = window->findChild<QTreeView*>();
            // A window counts only if it is visible, has this title and contains a tree view. Rows
            // of several such windows would follow one another in the result.
            if (window->windowTitle() != title || !window->isVisible() || !view)
                continue;
            for (int row = 0; row < view->model()->rowCount(); ++row) {
                rows.append(QStringList());
                for (int column = 0; column < view->model()->columnCount(); ++column)
                    rows.last().append(view->model()->index(row, column).data().toString());
            }
        }
        return rows;
    }

    TemporaryFolder folder;
    WsDocumentController documents;
    WsAppDelegate delegate {documents};
    WsDocument* concert = nullptr;
};

TEST_F(DebugMenu, printsWhatTheConcertIsMadeOf)
{
    // The names are read from the concert, so the cases below hold for whatever the template calls
    // its patch and channel.
    const auto patch = concert->currentNode()->name().toStdString();
    const auto channel = concert->currentNode()->channels().first()->name().toStdString();
    const Key knob = std::make_shared<WsPluginIdentity>("knob");
    // Gives the mapping items something to print: an action for the next patch, under an identity
    // whose name the cases look for.
    concert->currentNode()->setMappingAtIndexForPluginIdentity(
        WsActionParameterMapping::actionMappingWithIndexReferenceDocument(int32_t(WsAction::NextPatch), {}, concert), 0,
        knob);
    const struct {
        const char* item;
        std::string text;
    } cases[] = {
        {"Print Concert Hierarchy", patch},
        {"Print Mixer State", channel},
        {"Print Tracks", "Slot 0 : "},
        {"Print Signal Flow Channels", "\"Master 1\""},
        {"Print Keyboard Layers Map", channel},
        {"Print Effective Keyboard Layers Map", channel},
        {"Print Unused Keyboard Ranges", "0: "},
        {"Print Hardware Mappings", "Keyboard Range"},
        {"Print Hardware Controllers", "Keyboard Range"},
        {"Print Keyboard Identities", "Identity: "},
        {"Print Parameter Mappings", "Identity: knob"},
        {"Print Effective Parameter Mappings", "Identity: knob"},
        {"Print Plug-in Mappings", "Action: Next Patch = Identity: knob"},
        {"Print OpenGL Extensions", "GL_"},
    };
    for (const auto& [item, text] : cases)
        EXPECT_THAT(choose(item), HasSubstr(text)) << item;
}

TEST_F(DebugMenu, showsTablesOfPlugInsAndControls)
{
    choose("Show Plug-in Usage");
    int count = 0;
    // The first column holds a number for each row, and the sum of these is compared.
    for (const auto& row : table("Plug-in Usage"))
        count += row[0].toInt();
    EXPECT_GE(count, 2);

    choose("Print Positions of View Items");
    const auto controls = table("Object positions in the workspace");
    // Stops here if the table is empty, because first() on an empty list is not allowed.
    ASSERT_FALSE(controls.isEmpty());
    EXPECT_FALSE(controls.first()[2].isEmpty());
}

// The concert stays unchanged, with and without the preference for undo.
TEST_F(DebugMenu, exportsPlugInsWithoutATraceInTheConcert)
{
    for (const bool hasUndo : {true, false}) {
        UserSettings::standard().setValue(hasUndo, "undoForChannels");
        // The new name leaves a step to undo, and clearing the change count then makes the concert
        // count as saved. Anything that the export changes would show as an edit, and a lost undo
        // history in canUndo().
        concert->currentNode()->setName("Edited");
        concert->updateChangeCount(Document::ChangeKind::Cleared);
        const auto channels = concert->mixerModel()->channels();
        ASSERT_TRUE(commands().savePlugInInfoToURL(folder.path().c_str() + QString("/info.txt")));
        const auto data = readFile(folder.path() / "info.txt").value();
        const std::string info(data.begin(), data.end());
        EXPECT_THAT(info, HasSubstr("*** Instrument Plug-ins ***\n\n  "));
        // Looks only at the part from the effects on. If that heading is missing, find() gives
        // npos and substr() throws, which fails the test too.
        EXPECT_THAT(info.substr(info.find("*** Effect")), HasSubstr(" Parameters:\n      0: "));
        // The space in front matters: without it, "10 Parameters" would match as well.
        EXPECT_THAT(info, Not(HasSubstr(" 0 Parameters")));
        EXPECT_EQ(concert->mixerModel()->channels(), channels);
        EXPECT_FALSE(concert->isDocumentEdited());
        EXPECT_EQ(concert->currentNode()->name(), "Edited");
        EXPECT_TRUE(concert->undoManager()->canUndo());
    }
}

TEST_F(DebugMenu, tellsWhatCannotBePlayedOrWritten)
{
    folder.write("noise.mid", "no MIDI");
    // One file exists but holds no MIDI, the other does not exist. Either way the error has to
    // name the file.
    for (const char* name : {"noise.mid", "missing.mid"}) {
        DocumentError error;
        EXPECT_FALSE(commands().playMIDIFile(folder.path().c_str() + QString("/") + name, &error));
        EXPECT_TRUE(error.message.contains(name));
    }
    // The three commands share one signature, so a pointer to member can stand for each. The
    // folder /nowhere does not exist, so none of them can create its file.
    for (const auto save :
        {&DebugCommands::saveMIDIFileToURL, &DebugCommands::savePlugInInfoToURL, &DebugCommands::savePelionSongToURL}) {
        DocumentError error;
        EXPECT_FALSE((commands().*save)("/nowhere/file", &error));
        EXPECT_EQ(error.message, "Error Writing File");
    }
}

// The switches are the program's: the window in whose menu they were set can close.
TEST_F(DebugMenu, tracesNotificationsBeyondTheEndOfItsWindow)
{
    constexpr NotificationName<> happened {"Something Happened"};
    choose("All Notifications");
    LogCapture log;
    concert->close();
    // Throws away what closing the window has logged, so that the next text comes from the posted
    // notification alone.
    log.take();
    NotificationCenter::defaultCenter().post(happened, &documents);
    EXPECT_THAT(log.take(), HasSubstr("Something Happened - WsDocumentController\n"));
    // The switch outlives the window and would go on tracing in later tests. Turning it off is
    // checked as well, since the same notification must now log nothing.
    setTracing(NotificationTrace::All, false);
    NotificationCenter::defaultCenter().post(happened, &documents);
    EXPECT_EQ(log.take(), "");
}

TEST(NotificationTracer, namesMessagesByTheirNumbersAndSkipsTheFrequentOnes)
{
    LogCapture log;
    EXPECT_EQ(tracedName(NotificationName<>("UM_177"), true), "");
    // The number carries flags: 1175 is 151 + 1024, the tempo message with UINTERIM. In the next
    // line, 3223 is 151 + 1024 + 2048, which adds UFINAL.
    EXPECT_EQ(tracedName(NotificationName<>("UM_1175"), false), "UM_TEMPO UINTERIM");
    EXPECT_EQ(tracedName(NotificationName<>("UM_3223"), false), "UM_TEMPO UINTERIM UFINAL");
    EXPECT_EQ(tracedName(NotificationName<>("UM_304"), false), "UM_MEM_LAST");
    EXPECT_EQ(log.take(), "");
    // A number without a known name comes back as it is and is also logged, whereas the known ones
    // above have logged nothing.
    EXPECT_EQ(tracedName(NotificationName<>("UM_50"), false), "UM_50");
    EXPECT_EQ(log.take(), "Baskel message: 50\n");
    // This name is passed on only if the second argument is true. The idle call below is left out
    // even then.
    EXPECT_EQ(tracedName(NotificationName<>("NSWindowDidMove"), false), "");
    EXPECT_EQ(tracedName(NotificationName<>("NSWindowDidMove"), true), "NSWindowDidMove");
    EXPECT_EQ(tracedName(NotificationName<>("Idle Call Notification"), true), "");
}

TEST(DebugWindow, showsEachColumnAsItIsDescribed)
{
    // The window is first filled with other columns and then given new ones, so this also checks
    // that title, headers and cells are all replaced.
    const std::unique_ptr<DebugWindowController> controller(
        DebugWindowController::debugWindowTitleCellsContent("Old", {"a", "b", "c", "d"}, {{1, 2, 3, 4}}));
    // What follows the bar describes the column: "cb" shows yes or no in the centre, "lh"
    // hexadecimal on the left and "rn%" a percentage, so 0.25 becomes 25%. In hexadecimal, -1
    // appears as 64 set bits, and 4294967296, which is 2^32, as 0x100000000. Text in a flag column
    // and cells missing at the end of a row stay empty.
    controller->setTableInfoAndCellsAndContent("Numbers", {"Plain", "Flag|cb", "Hex|lh", "Part|rn%"},
        {{1, 0, 255, 0.25}, {"text", "text", -1}, {2.5, true, 4294967296LL}});
    EXPECT_EQ(DebugMenu::table("Numbers"),
        (QList<QStringList> {
            {"1", "no", "0xFF", "25%"}, {"text", "", "0xFFFFFFFFFFFFFFFF", ""}, {"2.5", "yes", "0x100000000", ""}}));
    const auto& table = *controller->window()->findChild<QTreeView*>()->model();
    // The header shows the name without the description behind the bar.
    EXPECT_EQ(table.headerData(2, Qt::Horizontal), "Hex");
    const auto alignment = [&](int column) {
        return Qt::Alignment(table.index(0, column).data(Qt::TextAlignmentRole).toInt());
    };
    EXPECT_TRUE(alignment(0) & Qt::AlignRight);
    EXPECT_TRUE(alignment(1) & Qt::AlignHCenter);
    EXPECT_TRUE(alignment(2) & Qt::AlignLeft);
}

}  // namespace
