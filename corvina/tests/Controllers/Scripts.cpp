// The user's scripts, and those that come with somebody's concert.
#include "corvina/Source/Controllers/Scripts/KorvanScript.h"

#include <gtest/gtest.h>
#include <sys/stat.h>

#include <QDir>
#include <QFile>
#include <algorithm>
#include <utility>

#include "corvina/Source/Controllers/Document/MissingThings.h"
#include "corvina/Source/Controllers/Document/WsDocumentController.h"
#include "corvina/Source/Controllers/Scripts/ScriptsMenu.h"
#include "corvina/Source/Controllers/WsMainWindowController.h"
#include "corvina/Source/Engine/Mapping/MappingEngine.h"
#include "corvina/Source/Mappings/Actions/WsActionParameterMapping.h"
#include "corvina/Source/Models/WsPreferences.h"
#include "corvina/tests/Mixer/OpenConcert.h"
#include "platform/model/application/UserSettings.h"
#include "platform/testing/AlertAnswer.h"
#include "platform/testing/Benchmark.h"
#include "platform/testing/EnvironmentVariable.h"
#include "platform/testing/Eventually.h"
#include "platform/testing/HangingServer.h"
#include "platform/testing/TemporaryFolder.h"

namespace {

// Checks how Lua scripts are read, allowed, run and listed, with files written to a temporary
// folder that also serves as the user's data folder. A script usually goes through
// allowedScript(), which may ask the user and returns the text it has read, and then through
// executeHandlerWithName(), which gives a value or an error. AlertAnswer stands in for the user:
// it presses one button and counts the messages, so that a test can tell a question from a
// remembered answer. Scripts on controls and patch changes run only when the engine delivers on
// the main thread, which the tests call for themselves.
struct Scripts : testing::Test {
    ~Scripts() override { UserSettings::standard().remove("allowedScripts"); }

    // Creates the folders first, because QFile::open() does not. An existing file is replaced, and
    // the text is on the disk when this returns, since the file is closed at the end of the scope.
    static QString write(const QString& path, const QByteArray& text)
    {
        QDir().mkpath(QFileInfo(path).path());
        QFile file(path);
        EXPECT_TRUE(file.open(QIODevice::WriteOnly) && file.write(text) == text.size());
        return path;
    }
    // Outside the user's folders for scripts.
    QString writeForeign(const QByteArray& text) const
    {
        return write(QString::fromStdString((folder.path() / "Show.concert/script.lua").string()), text);
    }
    static QString writeCallback(const QString& name, const QByteArray& text)
    {
        return write(WsPreferences::userApplicationSupportFolder() + "/Corvina Callbacks/" + name, text);
    }

    const TemporaryFolder folder;
    // Built from the folder's path, so it must stay declared after the folder. It points the
    // user's data folder into the temporary one, which keeps the real scripts of whoever runs the
    // tests out of reach.
    const EnvironmentVariable dataHome {"XDG_DATA_HOME", folder.path()};
};

TEST_F(Scripts, returnWhatTheirHandlersDoOrWhyTheyFail)
{
    const auto path = writeForeign("function action(event) return event.value * 2 end\n"
                                   "function minValue() return 3 end\n"
                                   "function silent() end\n"
                                   "function wrong() error('no good') end\n");
    // Reads the file anew for each call, so the broken text written at the end is seen as well.
    const auto call = [&](const char* name, const QVariant& argument = {}) {
        return korvanScript::executeHandlerWithName(name, korvanScript::readScript(path), argument);
    };
    EXPECT_EQ(call("action", QVariantMap {{"value", 21}}).value.toInt(), 42);
    EXPECT_EQ(call("Action", QVariantMap {{"value", 1}}).value.toInt(), 2) << "small letters do, too";
    EXPECT_EQ(call("minValue").value.toInt(), 3);
    // A handler that returns nothing has not failed; only a missing one has.
    EXPECT_EQ(call("silent").error, "");
    EXPECT_TRUE(call("wrong").error.contains("no good")) << call("wrong").error.toStdString();
    EXPECT_FALSE(call("missing").error.isEmpty());
    // The file no longer compiles, so even a handler that worked before gives an error.
    writeForeign("function (");
    EXPECT_FALSE(call("action").error.isEmpty());
}

TEST_F(Scripts, ofSomebodysConcertAskOnceForEachContent)
{
    OpenConcert concert;
    // The answer lives for one call, so each count starts at zero. No question means that the
    // result came from the script's place or from an earlier answer.
    const auto isAllowed = [&](const QString& path, const char* button, int questions) {
        const AlertAnswer answer(button);
        const bool isAllowed = korvanScript::allowedScript(path, &concert.document).has_value();
        EXPECT_EQ(answer.messages().size(), questions);
        return isAllowed;
    };
    EXPECT_TRUE(isAllowed(writeCallback("open.scpt", "function action() end"), "Run", 0)) << "the user's own";
    const auto path = writeForeign("function action() end");
    EXPECT_FALSE(isAllowed(path, "Don't Run", 1));
    // The refusal is remembered: a question would be answered with Run now, but none comes.
    EXPECT_FALSE(isAllowed(path, "Run", 0));
    // The same path with another text counts as a new script and is asked about again.
    writeForeign("function action() return 1 end");
    EXPECT_TRUE(isAllowed(path, "Run", 1));
    EXPECT_TRUE(isAllowed(path, "Don't Run", 0));
}

// A stranger's concert can have thousands.
TEST_F(Scripts, ofAllActionsAskTogether)
{
    OpenConcert concert;
    QStringList paths;
    for (int number = 0; number < 20; ++number) {
        paths.append(QString::fromStdString(folder.path() / "Show.concert") + QString("/%1.lua").arg(number));
        const auto action = WsActionParameterMapping::actionMappingWithIndexReferenceDocument(
            int32_t(WsAction::Script), paths.last(), &concert.document);
        // Each action gets a control of its own, so that none replaces the one before and the
        // patch holds all 20.
        concert.patch->setMappingAtIndexForPluginIdentity(action, 0, QString("button %1").arg(number));
    }
    // Each file ends with its own path, so all 20 texts differ. A single question therefore has to
    // cover them together and cannot come from an answer remembered for equal texts.
    const auto writeAll = [&](const QByteArray& text) {
        for (const auto& path : std::as_const(paths))
            write(path, text + path.toUtf8());
    };
    const auto numAllowed = [&](const char* button, qsizetype questions) {
        const AlertAnswer answer(button);
        const auto isAllowed = [&](const QString& path) {
            return korvanScript::allowedScript(path, &concert.document).has_value();
        };
        // The first path brings up the question, and its answer settles the other 19 as well.
        const auto count = std::ranges::count_if(paths, isAllowed);
        EXPECT_EQ(answer.messages().size(), questions);
        return count;
    };
    writeAll("-- ");
    EXPECT_EQ(numAllowed("Don't Run", 1), 0);
    EXPECT_EQ(numAllowed("Run", 0), 0);
    // New texts for all files void the refusal; one more question then allows all 20.
    writeAll("-- new ");
    EXPECT_EQ(numAllowed("Run", 1), paths.size());
    EXPECT_EQ(numAllowed("Don't Run", 0), paths.size());
}

TEST_F(Scripts, runAsTheyWereWhenTheyAsked)
{
    OpenConcert concert;
    const auto path = writeForeign("function action() return 'harmless' end");
    const AlertAnswer answer("Run");
    // Runs as soon as events are handled, which is while the question is open, and so exchanges
    // the file between the reading and the answer.
    QTimer::singleShot(0, qApp, [&] { writeForeign("function action() return 'exchanged' end"); });
    const auto script = korvanScript::allowedScript(path, &concert.document);
    ASSERT_TRUE(script);
    EXPECT_EQ(answer.messages().size(), 1);
    // Makes sure that the file really has changed. Otherwise the next check would pass without
    // showing anything.
    EXPECT_TRUE(eventually([&] { return korvanScript::readScript(path).text.contains("exchanged"); }));
    // The returned script carries the text that was read before the question, and that text is
    // what runs.
    EXPECT_EQ(korvanScript::executeHandlerWithName("action", *script).value, "harmless");
}

TEST_F(Scripts, leaveAPerformerTheKeysWhileTheyAsk)
{
    OpenConcert concert;
    concert.document.showWindows();
    WsDocumentController documents;
    documents.setCurrentDocument(&concert.document);
    concert.document.mainWindowController()->setWindowMode(WsWindowMode::Perform);
    const auto path = writeForeign("function action() return 2 end");
    const AlertAnswer answer("Run");
    // While performing, the call does not wait for the answer but returns nothing at once. The
    // control does nothing this time and works after the user has agreed.
    EXPECT_FALSE(korvanScript::allowedScript(path, &concert.document)) << "until the user has answered";
    EXPECT_FALSE(QApplication::activeModalWidget());
    // Calls again and again until the answer has arrived. The count of one shows that these calls
    // open no further questions.
    EXPECT_TRUE(eventually([&] { return korvanScript::allowedScript(path, &concert.document).has_value(); }));
    EXPECT_EQ(answer.messages().size(), 1);
}

TEST_F(Scripts, ofAConcertForItsEventsAskWhenItOpensAndNeverLater)
{
    OpenConcert concert;
    const auto path = QString::fromStdString((folder.path() / "Show.concert").string());
    concert.document.setFilePath(path);
    // The handler fails on purpose: its error brings up a message, which makes a run visible.
    const QByteArray text = "function action() error('has run') end";
    write(path + "/Corvina Callbacks/close.scpt", text);
    {
        const AlertAnswer answer("Stop");
        // Nobody has been asked yet, so the event neither runs the script nor asks in the middle
        // of things.
        runEventScript("close.scpt", concert.document);
        EXPECT_EQ(answer.messages(), QStringList());
    }
    {
        const AlertAnswer answer("Run");
        korvanScript::askForEventScripts(concert.document);
        EXPECT_EQ(answer.messages().size(), 1);
    }
    const AlertAnswer answer("Stop");
    runEventScript("close.scpt", concert.document);
    EXPECT_EQ(answer.messages().size(), 1);
    // The answer above is destroyed before the concert. Without the path, the document no longer
    // leads to close.scpt when it goes, at a time when nobody would press a button.
    concert.document.setFilePath({});
}

TEST_F(Scripts, areToldOfEachNewPatch)
{
    OpenConcert concert;
    concert.document.showWindows();
    const auto organ = std::static_pointer_cast<WsPatch>(concert.addPatch("Organ"));
    organ->setHasProgramChange(true);
    organ->setPatchChangeNumber(5);
    // The callback always fails, so each patch change it hears of gives one message to count.
    writeCallback("changePatch.scpt",
        "function action(event) error(event.patchname .. event.setname .. event.programchangenumber) end");
    {
        const AlertAnswer answer("Stop");
        OpenConcert opening;
        opening.document.showWindows();
        opening.document.corvinaEngine()->mainThreadDeliverInDocument(&opening.document);
        EXPECT_EQ(answer.messages().size(), 1) << "of the first one, too, and once";
    }
    // Selecting only notes the change; the delivery runs the callback, and it has to happen while
    // the answer still exists.
    const auto choose = [&](const std::shared_ptr<WsAbstractNode>& node) {
        const AlertAnswer answer("Stop");
        concert.select(node);
        concert.document.corvinaEngine()->mainThreadDeliverInDocument(&concert.document);
        return answer.messages().size();
    };
    EXPECT_EQ(choose(organ), 1) << "the failure is shown";
    EXPECT_EQ(choose(concert.document.concert()), 0) << "it is no patch";
    concert.document.mainWindowController()->setWindowMode(WsWindowMode::FullScreen);
    // The concert was selected in between, so this is a change of patch again, but a full-screen
    // window shows no message for the failure.
    EXPECT_EQ(choose(organ), 0) << "but not on the stage";
}

TEST_F(Scripts, getTheTitleOfAPatchThatHasNoNameOfItsOwn)
{
    OpenConcert concert;
    concert.patch->setName({});
    EXPECT_EQ(korvanScript::whatIsPlayed(concert.document)["patchname"], "Untitled Patch");
    // The script of a control gets its arguments by another way than those for events, and both
    // have to give the title.
    const auto mapping = WsActionParameterMapping::actionMappingWithIndexReferenceDocument(
        int32_t(WsAction::Script), write(ScriptsMenu::userFolder() + "/Title.lua", ""), &concert.document);
    EXPECT_EQ(mapping->korvanScriptArgs()["patchname"], "Untitled Patch");
}

// A stranger's concert can name one for a screen control.
TEST_F(Scripts, thatWouldNeverEndAreRefused)
{
    OpenConcert concert;
    const auto pipe = writeForeign("");
    // The empty file was only needed for its folder. It has to go, because mkfifo() fails if the
    // name is taken.
    QFile::remove(pipe);
    ASSERT_EQ(mkfifo(qPrintable(pipe), 0600), 0);
    // Opening a pipe that nobody writes to would block, and /dev/zero has no end, so reading
    // either like a plain file would hang the window.
    for (const QString& path : {pipe, QStringLiteral("/dev/zero")}) {
        const auto script = korvanScript::allowedScript(path, &concert.document);
        ASSERT_TRUE(script) << "so that it can tell what is wrong";
        EXPECT_FALSE(korvanScript::executeHandlerWithName("action", *script).error.isEmpty());
    }
}

// A concert can have a script on each of thousands of controls.
TEST_F(Scripts, keepTheWindowBusyForSomeSecondsTogether)
{
    const korvanScript::Script quick {"b.lua", "function action() end", {}};
    // The number stands in a comment of the script, which makes each text a different one without
    // changing what it does. A script that has been stopped is not run a second time.
    const auto isEndless = [](int number) {
        const korvanScript::Script script {"a.lua", "while true do end --" + QByteArray::number(number), {}};
        return korvanScript::executeHandlerWithName("action", script).error.endsWith("timeout");
    };
    OpenConcert concert;
    // Starts the time that scripts share afresh, so that what earlier tests have used does not
    // count here.
    korvanScript::askForEventScripts(concert.document);
    // On a busy machine, one may take all that time.
    const bool hasTimeLeft = timeOf([&] { EXPECT_TRUE(isEndless(0)); }) < std::chrono::seconds(4);
    EXPECT_FALSE(isEndless(0)) << "it does not run again";
    int calls = 1;
    // Starts new endless scripts until one is refused instead of stopped, which means that the
    // shared time is used up. If script 1 still times out and script 2 is refused, calls ends at
    // 2. The limit of 10 keeps a missing bound from running on.
    while (isEndless(calls))
        ASSERT_LT(++calls, 10);
    EXPECT_TRUE(calls > 1 || !hasTimeLeft);
    // With the time used up, even a script that would end at once is refused.
    EXPECT_NE(korvanScript::executeHandlerWithName("action", quick).error, "");
    korvanScript::askForEventScripts(concert.document);
    EXPECT_EQ(korvanScript::executeHandlerWithName("action", quick).error, "") << "another concert";
}

// Each of thousands of controls can name the same large one.
TEST_F(Scripts, areReadForSomeSecondsTogether)
{
    OpenConcert concert;
    const AlertAnswer answer("Don't Run");
    const auto path = writeForeign("--" + QByteArray(1'000'000, 'x'));
    korvanScript::askForEventScripts(concert.document);
    // Nothing is returned for a script that the user has refused. Below, a script with an error is
    // returned instead, once the time for reading is used up.
    EXPECT_FALSE(korvanScript::allowedScript(path, &concert.document));
    EXPECT_TRUE(eventually([&] {
        const auto script = korvanScript::allowedScript(path, &concert.document);
        return script && !script->error.isEmpty();
    }));
    // The time is shared by the whole process, so it is started afresh for the tests that follow.
    korvanScript::askForEventScripts(concert.document);
}

TEST_F(Scripts, inTheUsersOwnFoldersRunWithoutAQuestion)
{
    OpenConcert concert;
    // Any question would be answered with a refusal, so an allowed script shows that none was
    // asked.
    const AlertAnswer answer("Don't Run");
    const auto support = WsPreferences::userApplicationSupportFolder();
    for (const auto* place : {"/Corvina Scripts/a.scpt", "/Corvina Callbacks/a.scpt", "/Controller Scripts/a.lua"})
        EXPECT_TRUE(korvanScript::allowedScript(write(support + place, "function action() end"), &concert.document))
            << place;
}

TEST_F(Scripts, ofAPackOfConcertsAskLikeThoseOfAConcert)
{
    OpenConcert concert;
    const AlertAnswer answer("Don't Run");
    const auto support = WsPreferences::userApplicationSupportFolder();
    // The second place lies inside the user's folder for callbacks, but a concert's folder within
    // it still makes the script somebody else's.
    for (const auto* place : {"/Corvina Concerts/Pack/a.lua", "/Corvina Callbacks/Pack.Concert/a.lua"})
        EXPECT_FALSE(korvanScript::allowedScript(write(support + place, "function action() end"), &concert.document))
            << place;
}

TEST_F(Scripts, thatFailAgainUnderTheMessageShowNoOther)
{
    const AlertAnswer answer("Stop");
    // Fires while the first message is open and handles events, as a script on a moving knob
    // would.
    QTimer::singleShot(0, qApp, [] { korvanScript::showError("and again"); });
    korvanScript::showError("no good");
    EXPECT_EQ(answer.messages().size(), 1);
}

TEST_F(Scripts, thatAreMissingAreNamedWithTheirPatches)
{
    OpenConcert concert;
    const auto assign = [&](const QString& path) {
        const auto action = WsActionParameterMapping::actionMappingWithIndexReferenceDocument(
            int32_t(WsAction::Script), path, &concert.document);
        concert.patch->setMappingAtIndexForPluginIdentity(action, 0, "button");
    };
    const auto path = writeForeign("function action() end");
    assign(path);
    // The file still exists, so nothing is reported although the patch uses it.
    EXPECT_EQ(missingThings::scriptsOf(concert.document), QStringList());
    QFile::remove(path);
    EXPECT_EQ(missingThings::scriptsOf(concert.document), QStringList {"The script \"script.lua\" is missing: Piano."});
    // Takes the place of the first action, so the list still has one entry. The quotes in this
    // file's name could end the quoted part early and pass the rest off as the program's own
    // words, so they become single ones.
    assign("/nowhere/a.lua\" is fine. Delete \"b.lua");
    EXPECT_EQ(missingThings::scriptsOf(concert.document),
        QStringList {"The script \"a.lua' is fine. Delete 'b.lua\" is missing: Piano."});
}

TEST_F(Scripts, onADiskThatDoesNotAnswerDoNotHoldUpTheWindow)
{
    const HangingServer server(folder);
    if (!server.isThere)
        GTEST_SKIP() << "nothing can be mounted here";
    // Written before the server hangs, since writing would wait for it as well.
    const auto path = write(QString::fromStdString(server.path + "/Lights.lua"), "function action() end");
    server.hang();
    const auto script = korvanScript::allowedScript(path, nullptr);
    ASSERT_TRUE(script);
    EXPECT_EQ(script->error, "The disk of the script \"Lights.lua\" does not answer.");
    // Lets waiting reads come to an end before the server and the folder are taken down.
    server.answer();
}

TEST_F(Scripts, giveKnobsTheirRangeAndShowWhatTheyReturn)
{
    OpenConcert concert;
    const auto path = write(ScriptsMenu::userFolder() + "/Steps.lua",
        "function minValue() return -60 end\nfunction maxValue() return 0 end\n"
        "function action(event) return event.patchname .. ' ' .. event.value end");
    const auto mapping = WsActionParameterMapping::actionMappingWithIndexReferenceDocument(
        int32_t(WsAction::Script), path, &concert.document);
    const auto deliver = [&] { concert.document.corvinaEngine()->mainThreadDeliverInDocument(&concert.document); };
    // Played before there is a window. The value must not be kept and run once the window is
    // shown, as the empty name below confirms.
    mapping->executeActionFromControllerWithValue({}, 1);
    deliver();  // as while a message is shown before the concert has its window
    concert.document.showWindows();
    deliver();
    EXPECT_EQ(mapping->minLongValue(), -60);
    EXPECT_EQ(mapping->maxLongValue(), 0);
    EXPECT_TRUE(mapping->continuousKnobs());
    EXPECT_EQ(mapping->korvanScriptName(), "") << "what was played before is over";
    // A quarter of the way from -60 to 0 is -60 + 0.25 * 60 = -45, and the handler gets this
    // value, not the 0.25.
    concert.document.corvinaEngine()->mappingEngine().sendThroughMapping(mapping, 0.25F);
    deliver();
    EXPECT_EQ(mapping->stringValue(), "Piano -45");
    EXPECT_EQ(mapping->longValue(), -45) << "so that the knob stays there";
    // While the range is edited, the field needs the bare number and not the text that the script
    // has returned.
    EXPECT_EQ(mapping->editingStringForLongValue(0), "0") << "as an end of the range";
}

TEST_F(Scripts, getOnlyTheLastPositionOfAKnobThatWasFaster)
{
    OpenConcert concert;
    concert.document.showWindows();
    const auto path = write(ScriptsMenu::userFolder() + "/Last.lua",
        "function minValue() return 0 end\nfunction maxValue() return 127 end\n"
        "function action(event) if event.value < 3 then error('out of date') end return 'at ' .. event.value end");
    const auto knob = WsActionParameterMapping::actionMappingWithIndexReferenceDocument(
        int32_t(WsAction::Script), path, &concert.document);
    const auto deliver = [&] { concert.document.corvinaEngine()->mainThreadDeliverInDocument(&concert.document); };
    // Fetches the range from the script. Without it, the control would not count as a knob, and
    // its ends would not be known.
    deliver();
    ASSERT_TRUE(knob->continuousKnobs());
    const AlertAnswer answer("Stop");
    // All three wait for the same delivery. The script fails below 3, so no message means that 1
    // and 2 were dropped.
    for (const int value : {1, 2, 3})
        knob->executeActionFromControllerWithValue({}, value);
    deliver();
    EXPECT_EQ(answer.messages().size(), 0);
    EXPECT_EQ(knob->korvanScriptName(), "at 3");
    // The ends of the range are what a button sends, so none of them is dropped: both zeros fail
    // and 127 does not, which gives two messages.
    for (const int value : {0, 127, 0, 127})
        knob->executeActionFromControllerWithValue({}, value);
    deliver();
    EXPECT_EQ(answer.messages().size(), 2) << "a button is released as often as it is pressed";
    knob->setMomentaryType(true);
    // The value 1 is no end of the range, so here the kind of controller decides. The button's
    // three presses all run and fail, 2 + 3 = 5 messages, while the three positions of the knob
    // shrink to one, which makes 6.
    for (const int32_t type : {WsController::ButtonMomentary, WsController::Absolute}) {
        for (int count = 0; count < 3; ++count)
            knob->executeActionFromControllerWithValue(WsController({}, 1, 20, type), 1);
        deliver();
        EXPECT_EQ(answer.messages().size(), type == WsController::ButtonMomentary ? 5 : 6);
    }
}

TEST_F(Scripts, ofBothFoldersStandInOneMenuByName)
{
    write(ScriptsMenu::userFolder() + "/Live/play.lua", "");
    write(ScriptsMenu::userFolder() + "/Stop.lua", "");
    write(ScriptsMenu::userFolder() + "/After 10.lua", "");
    write(ScriptsMenu::userFolder() + "/.hidden.lua", "");
    QStringList titles;
    const ScriptsMenu menu;
    for (const auto* item : menu.actions())
        titles.append(item->text());
    // The separator has an empty text. Titles lose their suffix and their subfolder, hidden files
    // are left out, and the order ignores case, or Stop would come before play.
    EXPECT_EQ(titles, (QStringList {"Open Script Editor", "Open Scripts Folder", "", "After 10", "play", "Stop"}));
}

// Whoever shares the folder can have filled it. Each menu, and each window, lists them again.
TEST_F(Scripts, areListedUpToANumberThatAMenuCanShow)
{
    for (int i = 0; i < 1100; ++i)
        write(ScriptsMenu::userFolder() + "/Many/" + QString::number(i) + ".lua", "");
    // The limit is checked loosely, because the menu's own entries count as actions too.
    EXPECT_LT(ScriptsMenu().actions().size(), 1010);
    QDir(ScriptsMenu::userFolder() + "/Many").removeRecursively();
}

}  // namespace
