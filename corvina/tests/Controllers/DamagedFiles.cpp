// Whatever has happened to a file of the user's, opening it neither crashes nor stops what is played, and a file that
// is refused is named. An ordinary run tries some damages. More, or others:
//
//     CORVINA_DAMAGES=1000 CORVINA_SEED=7 corvina_source_tests --file=tests/Controllers/DamagedFiles.cpp
#include <gtest/gtest.h>
#include <sys/stat.h>

#include <QAbstractButton>
#include <QDir>
#include <QMessageBox>
#include <QTimer>
#include <cstdlib>
#include <fstream>
#include <random>

#include "corvina/Source/Controllers/Document/WsDocument.h"
#include "corvina/Source/Controllers/Document/presentError.h"
#include "corvina/Source/Controllers/Exchange/ExchangeCommands.h"
#include "corvina/Source/Controllers/WsAppDelegate.h"
#include "corvina/Source/Controllers/WsMainWindowController.h"
#include "corvina/Source/Mixer/Graph/WsGraphPanelController.h"
#include "corvina/Source/Mixer/Models/WsAbstractChannel.h"
#include "corvina/Source/Patchlist/Models/WsConcert.h"
#include "corvina/Source/Patchlist/Models/WsPatch.h"
#include "corvina/Source/Patchlist/Models/WsSet.h"
#include "corvina/Source/Workspace/Palette/GroupedControl.h"
#include "corvina/Source/Workspace/Palette/WsPaletteController.h"
#include "corvina/Source/Workspace/Standard/Window/WsPerformanceView.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsStandardWorkspace.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsWorkspaceManager.h"
#include "corvina/Source/registerClasses.h"
#include "corvina/tests/Controllers/ChooseTemplate.h"
#include "corvina/tests/Program/RunningProgram.h"
#include "platform/model/application/EngineServices.h"
#include "platform/model/fuzz/DamagedPropertyList.h"
#include "platform/testing/EnvironmentVariable.h"

namespace {

namespace fs = std::filesystem;

// Damages one file, as disks, transfers and other programs do.
class Vandal {
public:
    // The standard fixes the sequence of std::mt19937, and below() takes a plain remainder instead
    // of a library distribution. The same seed thus leads to the same choices here, as long as the
    // files are the same.
    explicit Vandal(unsigned seed) : m_random(seed) {}

    // In the folder or file at `path`. Returns what it has done.
    std::string damage(const fs::path& path)
    {
        std::vector<fs::path> members;
        if (fs::is_directory(path)) {
            for (const auto& item : fs::recursive_directory_iterator(path))
                if (item.is_regular_file())
                    members.push_back(item.path());
        } else {
            members.push_back(path);
        }
        // The order in which a directory is listed is unspecified. Without sorting, one seed could
        // hit different files on different machines.
        std::ranges::sort(members);
        const auto member = members[below(members.size())];
        std::ifstream in(member, std::ios::binary);
        QByteArray bytes(qsizetype(fs::file_size(member)), 0);
        in.read(bytes.data(), bytes.size());
        // A file may go missing only if others remain. A lone file would leave nothing to open.
        const auto what = damage(bytes, members.size() > 1);
        // A null array means that the file goes. One that is merely empty is still written, as a
        // file without bytes.
        if (bytes.isNull())
            fs::remove(member);
        else
            std::ofstream(member, std::ios::binary).write(bytes.constData(), bytes.size());
        // Relative to the parent, so the text begins with the copy's own name, such as "Damaged
        // 0.concert/mixer.plist: cut".
        return member.lexically_relative(path.parent_path()).string() + ": " + what;
    }

private:
    // Returns a number from 0 to end - 1, or 0 if `end` is 0, which would otherwise be a division
    // by zero.
    size_t below(size_t end) { return size_t(m_random()) % std::max<size_t>(end, 1); }

    std::string damage(QByteArray& bytes, bool mayGo)
    {
        // Of the eight kinds, 0 removes the file, 1 cuts it, 2 flips bits and 3 to 7 change a
        // property list. Five in eight thus go to the content of lists. A kind that does not
        // apply, such as 0 for a lone file or 5 for one that is no list, falls through to the
        // flips.
        const auto kind = below(8);
        if (kind == 0 && mayGo)
            return bytes = {}, "missing";
        // An empty file has no bits to flip, so it ends here whatever its kind. Otherwise the new
        // length is shorter than the old one by at least a byte.
        if (kind == 1 || bytes.isEmpty())
            return bytes.truncate(qsizetype(below(size_t(bytes.size())))), bytes.detach(), "cut";
        // The list is parsed, changed and written again, so the file stays well formed and the
        // damage gets past the parser to the code that uses the values. The result is binary,
        // whatever the format was before.
        if (const auto list = readPropertyList(bytes); kind > 2 && list.isValid()) {
            std::string what;
            if (const auto changed = writePropertyList(withDamage(list, m_random, what), PropertyListFormat::Binary);
                !changed.isEmpty())
                return bytes = changed, what;
        }
        // One to four single bits change, and the length stays. If below(8) gives 3, the mask is 8
        // and the fourth bit of the byte turns over.
        for (size_t flips = 1 + below(4); flips > 0; --flips)
            bytes[qsizetype(below(size_t(bytes.size())))] ^= char(1 << below(8));
        return "flipped";
    }

    std::mt19937 m_random;
};

// Closes all messages with their default button, and keeps their texts.
class Reader : public QObject {
public:
    // A filter on the application sees the events of the objects in its thread, so no message box
    // has to be known beforehand. The application must exist by then.
    Reader() { qApp->installEventFilter(this); }
    // Hands the texts over and forgets them, so each text is seen by one caller only.
    QString take() { return std::exchange(m_texts, {}); }

protected:
    bool eventFilter(QObject* receiver, QEvent* event) override
    {
        if (auto* box = qobject_cast<QMessageBox*>(receiver); box && event->type() == QEvent::Show) {
            m_texts += box->text() + ' ' + box->informativeText() + '\n';
            // The box is still being shown at this moment, so the click waits until the event loop
            // runs again. With the box as context, the timer does nothing if the box is gone by
            // then.
            QTimer::singleShot(0, box, [box] { box->buttons().first()->click(); });
        }
        // The event goes on to its receiver, so the boxes appear as they would for the user.
        return false;
    }

private:
    QString m_texts;
};

// The program while a concert plays, and what the user can open then.
class PlayingProgram {
public:
    // One sort of file that the user can open. `whole` is the intact original, a file or a folder.
    // The tests copy it and damage the copy, so it serves for any number of attempts.
    struct Kind {
        fs::path whole;
        std::function<bool(const QString& path)> open;  // returns whether it has taken the file
        bool isNamed = true;                            // in the message that refuses it
    };

    // Makes the files that do not come with the program in `folder`.
    explicit PlayingProgram(const fs::path& folder)
    {
        delegate.launch({});
        chooseTemplate(documents);
        playing = documents.currentDocument();
        playing->selectPatchWithProgramChange(1);
        // Remembered as the patch that plays, because tryToOpen() goes back to it after every
        // attempt.
        m_patch = playing->currentNode();
        m_strip = playing->concert()->getPatchAtIndex(0)->channels().first();
        const auto resources = resourceFolder();
        const auto concert = resources / "Corvina Concerts/Keyboards/Stage Keys.concert";
        const auto patch = playing->concert()->getPatchAtIndex(0);
        // Writes through the command that the user has for this, so the originals are files as the
        // program itself makes them.
        const auto exported = [&](const char* name, const std::shared_ptr<WsAbstractNode>& node) {
            EXPECT_TRUE(commands().saveNodesToURL({node}, QString::fromStdString((folder / name).string())));
            return folder / name;
        };
        // The set is made just to be exported, with one patch in it. Nothing here adds it to the
        // concert that plays.
        const auto set = make<WsSet>(playing);
        set->addPatch(WsPatch::patchWithNameAndDocument("Solo", playing));
        kinds = {
            {concert, [this](const QString& path) { return openConcert(path); }},
            {exported("Whole.patch", patch), [this](const QString& path) { return addPatch(path); }},
            {exported("Whole Set.patch", set), [this](const QString& path) { return addPatch(path); }},
            {concert / "workspace.layout", [this](const QString& path) { return openLayout(path); }},
            {resources / "Corvina Grouped Controls/Eight Knobs.mob", [this](const QString& path) { return addGroup(path); }},
            {resources / "Channel Strip Settings/Instrument/Electric Piano.cst",
                [this](const QString& path) { return loadStrip(path); }, false},  // by who calls this
            {resources / "Graphs/Graph2.corvinaGraph",
                [](const QString& path) { return WsGraphPanelController::sharedInstance().setCurrentGraphPreset(path); }},
        };
    }

    std::vector<Kind> kinds;

    // Opens the file or folder at that path, which must be refused with its name if at all, and undoes that. Returns
    // whether it was taken.
    bool tryToOpen(const Kind& kind, const fs::path& path)
    {
        // Drops texts of earlier attempts, which could otherwise be taken for an answer to this
        // one.
        messages.take();
        const bool isOpen = kind.open(QString::fromStdString(path.string()));
        QString told;
        const auto name = QString::fromStdString(path.filename().string());
        // take() empties the reader, so the texts are gathered in `told` until the name turns up,
        // possibly after several messages.
        const auto isTold = [&] { return (told += messages.take()).contains(name); };
        EXPECT_TRUE(isOpen || !kind.isNamed || eventually(isTold)) << told.toStdString();
        // Takes back whatever the file has added, so that the concert does not grow from one
        // attempt to the next. Opening and undoing may both change the selection, hence the return
        // to m_patch below.
        while (playing->undoManager()->canUndo())
            playing->undoManager()->undo();
        EXPECT_TRUE(playing->isActive());
        playing->setCurrentNode(m_patch);
        return isOpen;
    }

    WsDocumentController documents;
    // Built from `documents`, which therefore has to be declared first and is destroyed later.
    WsAppDelegate delegate {documents};
    WsDocument* playing = nullptr;
    Reader messages;

private:
    std::shared_ptr<WsAbstractNode> m_patch;
    std::shared_ptr<WsAbstractChannel> m_strip;

    WsMainWindowController& window() { return *playing->mainWindowController(); }
    ExchangeCommands& commands() { return *window().findChild<ExchangeCommands*>(); }

    bool openConcert(const QString& path)
    {
        DocumentError error;
        auto* opened = documents.openDocumentWithContentsOfURLDisplay(path, false, &error);
        // A concert that was taken is closed at once, and the playing one is made current again by
        // hand. A refusal is presented as a message, where the reader finds the name.
        if (opened) {
            opened->close();
            documents.setCurrentDocument(playing);
        } else {
            presentError(error);
        }
        return opened != nullptr;
    }
    bool openLayout(const QString& path)
    {
        DocumentError error;
        const bool isOpen = playing->openLayoutWithURL(path, &error);
        if (!isOpen)
            presentError(error);
        return isOpen;
    }
    bool addPatch(const QString& path)
    {
        // Success is read from the concert, which has more nodes than before if the file was
        // taken. tryToOpen() removes them later by undoing.
        const auto before = playing->concert()->allNodes().size();
        commands().addPatchSetWithURL(path);
        return playing->concert()->allNodes().size() > before;
    }
    bool addGroup(const QString& path)
    {
        // Grouped controls are found in the user's folder, so the copy moves there and no longer
        // exists at `path`.
        const auto ownPath = GroupedControl::userFolder() + '/' + QFileInfo(path).fileName();
        EXPECT_TRUE(QDir().mkpath(GroupedControl::userFolder()) && QDir().rename(path, ownPath));
        window().setWindowMode(WsWindowMode::Layout);
        auto& palette = *window().paletteController();
        palette.update();
        const auto& controls = *playing->workspaceManager()->standardWorkspace();
        const auto before = controls.viewObjects().size();
        // The attempt puts every group of that folder into the workspace. This one is alone there,
        // provided that each call cleans up behind itself, as it does below.
        for (const auto& group : GroupedControl::inFolder(GroupedControl::userFolder(), false))
            window().window()->findChild<WsPerformanceView*>()->createObject(group.creation);
        const bool isAdded = controls.viewObjects().size() > before;
        EXPECT_TRUE(QDir(ownPath).removeRecursively());
        palette.update();
        // The layout mode is silent, so the edit mode has to be back before playsOn() listens.
        window().setWindowMode(WsWindowMode::Edit);
        return isAdded;
    }
    bool loadStrip(const QString& path)
    {
        return m_strip->loadChannelStripWithContentsOfFileRestoreInputMonitoring(path, false);
    }
};

// Joins the program to a sound server with a keyboard that plays and a listener that hears. The
// base class is built before the members, so `server` can already give its name to the environment
// variable.
struct DamagedFiles : testing::Test, stage::SoundSystem {
    DamagedFiles()
    {
        registerClasses();
        installEngineServices();
    }

    // Whether a note is heard that has been held all the time or begins now.
    bool playsOn()
    {
        const auto sounds = [&] { return sound.left() > 0.002; };
        if (sounds())
            return true;
        // The note off comes first, so that the note on is a new key press even if note 60 is
        // still held. 0x80 and 0x90 are the MIDI status bytes for these on the first channel.
        keyboard.play({0x80, 60, 0});
        keyboard.play({0x90, 60, 100});
        return eventually(sounds);
    }

    // Once the keyboard is heard in the program.
    void startPlaying()
    {
        // Both ways are needed: from the keyboard into the program and from there to the listener.
        ASSERT_TRUE(eventually([&] {
            return server.areConnected("Keyboard:out", "Corvina:") && server.areConnected("Listener:left", "Corvina:");
        }));
        sound.record(0.1);  // a connection carries data from a later period on
        ASSERT_TRUE(playsOn());
    }

    const TemporaryFolder folder;
    const EnvironmentVariable dataHome {"XDG_DATA_HOME", folder.path()};
    const EnvironmentVariable defaultServer {"JACK_DEFAULT_SERVER", server.name()};
};

TEST_F(DamagedFiles, neitherCrashNorStopWhatIsPlayed)
{
    // Text that is no number counts as 0. The test then tries nothing and fails at the end,
    // because no file was refused.
    const int count = qEnvironmentVariable("CORVINA_DAMAGES", "30").toInt();
    const auto seed = qEnvironmentVariable("CORVINA_SEED", "1").toUInt();
    std::printf("%d damages, seed %u\n", count, seed);

    PlayingProgram program(folder.path());
    startPlaying();
    Vandal vandal(seed);
    int numRefused = 0;
    for (int i = 0; i < count; ++i) {
        // The kinds take turns. With 30 damages and seven kinds, the first two are tried five
        // times and the others four times.
        const auto& kind = program.kinds[size_t(i) % program.kinds.size()];
        // The copy keeps the extension of its kind: number 8 has kind 8 % 7 = 1, a patch, and is
        // called "Damaged 8.patch".
        const auto path = folder.path() / ("Damaged " + std::to_string(i) + kind.whole.extension().string());
        fs::copy(kind.whole, path, fs::copy_options::recursive);
        const auto what = std::to_string(i) + " " + vandal.damage(path);
        SCOPED_TRACE(what);
        std::printf("%s\n", what.c_str());
        // Flushed before the file is opened, so that after a crash the last line tells which
        // damage caused it.
        std::fflush(stdout);
        numRefused += !program.tryToOpen(kind, path);
        ASSERT_TRUE(playsOn());
        fs::remove_all(path);
    }
    std::printf("%d files were refused\n", numRefused);
    // Some damages do no harm, and those files may be taken. If none at all was refused, the
    // damages have not reached anything that matters.
    EXPECT_GT(numRefused, 0);
}

// A malicious concert can contain files that never end or would fill the memory.
TEST_F(DamagedFiles, thatAreNoFilesAreRefusedAtOnce)
{
    // Reading the link never comes to an end, opening the pipe waits for a writer, and the sparse
    // file claims 2^40 bytes, a tebibyte, while it takes up hardly any space on the disk.
    const std::pair<const char*, std::function<void(const fs::path&)>> traps[] = {
        {"link", [](const fs::path& path) { fs::create_symlink("/dev/zero", path); }},
        {"pipe", [](const fs::path& path) { ASSERT_EQ(mkfifo(path.c_str(), 0600), 0); }},
        {"sparse file",
            [](const fs::path& path) {
                std::ofstream(path).close();
                fs::resize_file(path, uintmax_t(1) << 40);
            }},
    };
    PlayingProgram program(folder.path());
    startPlaying();
    int number = 0;
    for (const auto& kind : program.kinds) {
        std::vector<fs::path> victims;
        if (fs::is_directory(kind.whole)) {
            // Depth 0 is the folder itself and 1 its direct subfolders. Nodes/base.plist is thus
            // replaced, but a file in a folder within Nodes is not. The loop needs the iterator
            // itself, since depth() is not known to the entries.
            for (fs::recursive_directory_iterator item(kind.whole), end; item != end; ++item)
                if (item->is_regular_file() && item.depth() < 2)
                    victims.push_back(item->path().lexically_relative(kind.whole));
        } else {
            // An empty path stands for the item itself when that is a single file.
            victims.emplace_back();
        }
        for (const auto& victim : victims) {
            for (const auto& [name, set] : traps) {
                const auto what = kind.whole.filename().string() + ": a " + name + " in place of \"" + victim.string() + '"';
                SCOPED_TRACE(what);
                std::printf("%s\n", what.c_str());
                std::fflush(stdout);
                const auto path = folder.path() / ("Trap " + std::to_string(++number) + kind.whole.extension().string());
                fs::copy(kind.whole, path, fs::copy_options::recursive);
                const auto place = victim.empty() ? path : path / victim;
                // Neither a link nor a pipe can be created where a file already exists.
                fs::remove(place);
                set(place);
                // The result does not count here, since a concert may do without some of its
                // members. What matters is that the call returns and that the sound goes on.
                program.tryToOpen(kind, path);
                ASSERT_TRUE(playsOn());
                fs::remove_all(path);
            }
        }
    }
}

}  // namespace
