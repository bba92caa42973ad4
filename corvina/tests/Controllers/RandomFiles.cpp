// Songs that concerts share are renamed, moved, deleted and taken into projects at random, while the concerts are open
// or closed. What each strip plays is held against a plain model. A failure prints the steps that it needs.
//
// To look for faults, run more than the usual rounds. Round N begins with the seed CORVINA_SEED + N:
//
//     CORVINA_ROUNDS=1000 CORVINA_SEED=7000 corvina_source_tests --file=tests/Controllers/RandomFiles.cpp
#include <gtest/gtest.h>

#include <array>
#include <deque>
#include <random>
#include <set>

#include "corvina/Source/Controllers/Document/UnreportedChanges.h"
#include "corvina/Source/Controllers/Document/WsDocument.h"
#include "corvina/Source/Controllers/Document/WsDocumentController.h"
#include "corvina/Source/registerClasses.h"
#include "corvina/tests/Controllers/ChooseTemplate.h"
#include "corvina/tests/Controllers/RandomConcert.h"
#include "kxaudioengine/tests/Sampler/SamplerHost.h"
#include "pelionpro/core/Files/PnProjectFiles.h"
#include "pelionpro/core/Files/ProjectFolder.h"
#include "pelionpro/core/PlugIns/PnPlugInEditor.h"
#include "pelionpro/core/PnApplication.h"
#include "pelionpro/core/Strips/PnStrip.h"
#include "pelionpro/core/tests/Catalogue.h"
#include "platform/audio/AudioDevices.h"
#include "platform/base/MovedFiles.h"
#include "platform/model/application/UserSettings.h"
#include "platform/testing/EnvironmentVariable.h"
#include "platform/testing/TemporaryFolder.h"

namespace {

namespace fs = std::filesystem;
using SaveOperation = WsDocument::SaveOperation;
using pelion::isWithin;

// The order counts: the songs begin in the first two folders. Some folders lie within others, so
// moving "Show" takes "Show/Songs" along.
const std::vector<std::string> folders {"Songs", "Stick", "Show", "Tour", "Show/Songs", "Old/Songs", "Gig"};
// Five songs in two folders use the first three names, so "New.wav" is free at the start.
const std::vector<std::string> names {"Intro.wav", "Solo.wav", "End.wav", "New.wav"};

struct Song {
    fs::path path;
    uintmax_t size = 0;  // by which it is known again
    bool isInTrash = false;
};

// What the strip should play now, and what the saved concert should bring back. The two differ
// from when a song is chosen until the concert is saved.
struct Strip {
    int32_t instance = 0;
    Song* song = nullptr;
    bool isMissing = false;  // as the song was moved or deleted while the concert was closed
    Song* savedSong = nullptr;
    // Where the song was at the last save. It changes with a move only if the concert moves along,
    // so open() can tell a song that stayed in place from one that was moved.
    fs::path savedPath;
};

struct Concert {
    fs::path path;
    WsDocument* document = nullptr;  // null while it is closed
    std::array<Strip, 2> strips;
};

class Tour {
public:
    explicit Tour(WsDocumentController& documents) : m_documents(documents)
    {
        fs::create_directories(m_trash);
        // Song 0 is "Songs/Intro.wav", 1 is "Stick/Intro.wav", and 4 is "Songs/End.wav". The same
        // name in both folders shows whether a strip gets the wrong one of two. Each song is one
        // sample longer than the one before, which makes the sizes differ.
        for (size_t i = 0; i < m_songs.size(); ++i) {
            auto& song = m_songs[i];
            song.path = m_root / folders[i % 2] / names[i / 2];
            writeSound(song.path, std::vector<float>(1000 + i, 0.5F));
            song.size = fs::file_size(song.path);
        }
        for (const bool isProject : {true, false}) {
            auto& concert = m_concerts.emplace_back();
            concert.document = m_documents.openUntitledDocumentAndDisplay(false);
            auto* pelion = concert.document->pelionDocument();
            // The strips get the numbers 90 and 91. Slot 0 holds the plug-in into which choose()
            // loads songs and from which pathIn() reads them.
            for (int32_t number = 90; auto& strip : concert.strips) {
                strip.instance = PnStripCreate(pelion, kPnInstStrip, number++);
                EXPECT_TRUE(PnInsertSet(pelion, strip.instance, 0, plugInWithID(kPnPlayback)));
            }
            saveAs(concert, m_root / (isProject ? "Show" : "Tour") / "Gig.concert", isProject);
        }
    }
    ~Tour()
    {
        for (const auto& concert : m_concerts) {
            if (concert.document)
                concert.document->close();
        }
    }

    // What the user does next, in the file manager or the program.
    void act(Dice dice)
    {
        auto& song = m_songs[size_t(dice.below(m_songs.size()))];
        auto& concert = m_concerts[size_t(dice.below(m_concerts.size()))];
        auto& strip = concert.strips[size_t(dice.below(concert.strips.size()))];
        const auto folder = m_root / dice.anyOf(folders);
        // Of twelve numbers, 0 to 3 are for the file manager, whether the concert is open or not.
        // The others open a closed concert. In an open one, 4 to 7 have one action each, and 8 to
        // 11 all choose a song.
        const int action = dice.below(12);
        if (action < 4) {
            switch (action) {
            case 0: return move(song.path, song.path.parent_path() / dice.anyOf(names));
            case 1: return move(song.path, folder / song.path.filename());
            case 2: return move(m_root / dice.anyOf(folders), folder);
            default: return song.isInTrash ? putBack(song) : throwAway(song);
            }
        }
        if (!concert.document)
            return open(concert);
        // The document hears of the moves in the file manager before anything is done with it.
        comeBackTo(concert);
        switch (action) {
        case 4: return close(concert);
        case 5: return save(concert);
        case 6: return saveAs(concert, folder / "Encore.concert", dice.below(2));
        case 7: return consolidate(concert, dice.below(2) ? kPnMoveFiles : kPnCopyFiles);
        default: return choose(concert, strip, song);
        }
    }
    // Open concerts are saved and closed first. Then the program's memory of moved files is
    // dropped, so that the concerts have to find their songs without it. Those that were closed
    // before are opened as well.
    void restartProgram()
    {
        for (auto& concert : m_concerts) {
            if (concert.document) {
                comeBackTo(concert);
                close(concert);
            }
        }
        forgetMovedFiles();
        for (auto& concert : m_concerts)
            open(concert);
    }

    // Returns the steps and what is wrong, or "".
    std::string fault()
    {
        PnApplicationIdle(nullptr);
        for (const auto& concert : m_concerts) {
            for (const auto& strip : concert.strips) {
                // A closed concert plays nothing that could be asked for, so it counts as right.
                const auto* played = concert.document ? playedBy(strip, concert) : strip.song;
                // A strip may be silent if its song is in the trash or was not found on opening.
                // Another song in its place is a fault even then.
                const bool canMiss = strip.song && (strip.isMissing || strip.song->isInTrash);
                if (played != strip.song && (played || !canMiss))
                    fail(concert.path, " plays ", played ? played->path : "nothing", " in place of ",
                        strip.song ? strip.song->path : "nothing");
            }
        }
        // The root is cut out of the log, so that steps read as "Songs/Intro.wav" and not as a
        // path in a temporary folder.
        return m_hasFailed
            ? QString::fromStdString(m_log.str()).remove(QString::fromStdString(m_root) + '/').toStdString()
            : "";
    }

private:
    void note(const auto&... parts) { ((m_log << ... << parts) << '\n'); }
    // Goes on after a fault. The flag stays set, so the next call of fault() returns the whole
    // log.
    void fail(const auto&... parts)
    {
        m_hasFailed = true;
        note(parts...);
    }

    // ---- In the file manager

    bool isFormerPlace(const fs::path& path) const
    {
        return std::ranges::any_of(m_formerPlaces, [&](const auto& former) { return isWithin(path, former); });
    }
    // Does nothing if the source is gone, the target is taken or lies within the source, or a song
    // in the trash would come back there. A folder with a concert in it may only be renamed where
    // it is: "Show" may become "Gig", but not "Old/Songs".
    void move(const fs::path from, const fs::path& to)  // a copy, as song.path changes
    {
        // Works for songs and concerts, as both have a path. The returned test keeps a reference
        // to the place, which must outlive it.
        const auto isAt = [](const fs::path& place) {
            return [&](const auto& item) { return isWithin(item.path, place); };
        };
        // A new song of an old name counts as a new mix. Concerts are only looked for nearby, and look for songs there.
        if (!fs::exists(from) || fs::exists(to) || isWithin(to, from) || isFormerPlace(to)
            || std::ranges::any_of(m_songs, isAt(to))
            || (from.parent_path() != to.parent_path() && std::ranges::any_of(m_concerts, isAt(from))))
            return;
        note("move ", from, " to ", to);
        // A target such as "Old/Songs" needs "Old" first.
        fs::create_directories(to.parent_path());
        fs::rename(from, to);
        // When "Show" becomes "Gig", "Show/Songs/Intro.wav" becomes "Gig/Songs/Intro.wav". The
        // moved path itself is handled apart, as its relative path is ".", which would be added to
        // the end.
        const auto follow = [&](fs::path& path) {
            if (isWithin(path, from))
                path = path == from ? to : to / path.lexically_relative(from);
        };
        // The saved paths come before the concert's own path. Once that has changed, the concert
        // no longer lies in the old place, and its strips would be passed over.
        for (auto& concert : m_concerts) {
            for (auto& strip : concert.strips) {
                if (isAt(from)(concert))
                    follow(strip.savedPath);
            }
            follow(concert.path);
        }
        for (auto& song : m_songs) {
            // A song in the trash keeps the path to which putBack() returns it.
            if (!song.isInTrash)
                follow(song.path);
        }
        // Former places in a moved folder count in its new place too: if "Show/Solo.wav" was one,
        // so is "Gig/Solo.wav" after the move. The loop runs over a copy, as it would otherwise
        // meet the places that it adds.
        for (auto place : std::set(m_formerPlaces)) {
            follow(place);
            m_formerPlaces.insert(place);
        }
        m_formerPlaces.insert(from);
    }
    // Named by size, as two songs called "Intro.wav" would collide in the trash.
    fs::path placeInTrash(const Song& song) const { return m_trash / std::to_string(song.size); }
    void throwAway(Song& song)
    {
        note("delete ", song.path);
        fs::rename(song.path, placeInTrash(song));
        m_formerPlaces.insert(song.path);
        song.isInTrash = true;
    }
    void putBack(Song& song)
    {
        // The folder may have been moved in the meantime. Then the song stays in the trash.
        if (!fs::exists(song.path.parent_path()))
            return;
        note("put back ", song.path);
        fs::rename(placeInTrash(song), song.path);
        song.isInTrash = false;
    }

    // ---- In the program

    static void comeBackTo(const Concert& concert)
    {
        concert.document->followMove(concert.document->filePath());
        lookForUnreportedChanges(*concert.document);
    }
    void choose(Concert& concert, Strip& strip, Song& song)
    {
        // If a song was missing, the program looks for the others of its folder where this one is.
        const bool wasMissing = strip.song && (strip.isMissing || strip.song->isInTrash);
        // Another project can give a file that was renamed in its folder a successor.
        const bool isOfOther = song.path.parent_path().filename() == "Audio Files"
            && song.path.parent_path() != pelion::ProjectFolder(concert.path).sounds();
        // A strip whose song is missing takes only that same song again, from wherever it is now.
        if (song.isInTrash || isOfOther || (wasMissing && strip.song != &song))
            return;
        note(concert.path, ": play ", song.path, " in strip ", strip.instance);
        EXPECT_EQ(PnPlugInLoadFile(concert.document->pelionDocument(), strip.instance, 0, song.path), 0);
        // The saved song stays the old one until didSave(). The document is marked as changed so
        // that closing it saves the choice.
        concert.document->setDirty(true);
        strip.song = &song;
        strip.isMissing = false;
    }
    void didSave(Concert& concert)
    {
        concert.path = concert.document->filePath().toStdString();
        for (auto& strip : concert.strips) {
            strip.savedSong = strip.song;
            // A missing song keeps the path of the earlier save, as its present place isn't known
            // to the concert.
            if (strip.song && !strip.isMissing)
                strip.savedPath = strip.song->path;
        }
    }
    void save(Concert& concert, SaveOperation operation = SaveOperation::Save)
    {
        note("save ", concert.path);
        if (!concert.document->saveToURLForSaveOperation(QString::fromStdString(concert.path), operation))
            fail("it could not be saved");
        didSave(concert);
    }
    void saveAs(Concert& concert, const fs::path& path, bool isProject)
    {
        constexpr size_t mostConcerts = 5;
        // Also true for the concert itself, so it can't be saved a second time into its own
        // folder.
        const auto isBeside = [&](const auto& other) { return other.path.parent_path() == path.parent_path(); };
        if (std::ranges::any_of(m_concerts, isBeside) || isFormerPlace(path) || m_concerts.size() == mostConcerts)
            return;
        note(concert.path, isProject ? " becomes a project elsewhere" : " is saved elsewhere");
        // The file at the old path stays behind as a closed concert of its own. Its copy in the
        // model still has choices that weren't saved there, but open() replaces them with the
        // saved songs. The new concert has no old file, so nothing is added.
        if (!concert.path.empty())
            m_concerts.emplace_back(concert).document = nullptr;
        concert.path = path;
        concert.document->setProject(isProject);
        concert.document->setShouldCopyLoopPlaybackFiles(isProject);
        fs::create_directories(path.parent_path());
        save(concert, SaveOperation::SaveAs);
    }
    // The mode is for the songs alone; the three other kinds of files are left where they are.
    void consolidate(Concert& concert, int mode)
    {
        note("consolidate ", concert.path, mode == kPnMoveFiles ? ", moving songs" : ", copying songs");
        if (!concert.document->consolidateProjectWithOVTModeHalvernModeDrumwellModeDeleteUnusedFolders(
                kPnLeaveFiles, kPnLeaveFiles, kPnLeaveFiles, mode, false))
            fail("it could not be consolidated");
        const pelion::ProjectFolder project(concert.document->filePath().toStdString());
        for (auto& song : m_songs) {
            // A song that was copied is still in its place, so its path stays. Only for one that
            // was moved is the new path looked up, by size, whatever its name is now.
            if (song.isInTrash || fs::exists(song.path))
                continue;
            m_formerPlaces.insert(song.path);
            for (const auto& copy : fs::directory_iterator(project.sounds())) {
                if (songAt(copy.path()) == &song)
                    song.path = copy.path();
            }
        }
        didSave(concert);
    }
    void close(Concert& concert)
    {
        note("close ", concert.path);
        if (!concert.document->canClose())  // saves it if there is something to save
            fail("it could not be saved");
        // Has to come before close(), as it reads the path from the document.
        didSave(concert);
        concert.document->close();
        concert.document = nullptr;
    }
    void open(Concert& concert)
    {
        note("open ", concert.path);
        concert.document =
            m_documents.openDocumentWithContentsOfURLDisplay(QString::fromStdString(concert.path), false);
        // On failure this leaves only open(), with the document null, so the concert counts as
        // closed.
        ASSERT_TRUE(concert.document);
        for (auto& strip : concert.strips) {
            // Choices that weren't saved are gone, as in the program.
            strip.song = strip.savedSong;
            strip.isMissing = strip.song && !songAt(presentPath(pathIn(strip, concert)));
            // A song that was renamed or moved while the concert was closed may be missing. One
            // that still lies where it was saved must be found.
            if (strip.isMissing && !strip.song->isInTrash && strip.song->path == strip.savedPath)
                fail(strip.song->path, " is missing");
        }
    }

    // ---- What is played

    static std::string pathIn(const Strip& strip, const Concert& concert)
    {
        const auto files = PnPlugInUsedFiles(concert.document->pelionDocument(), strip.instance, 0);
        return files.empty() ? std::string() : files.front();
    }
    const Song* playedBy(const Strip& strip, const Concert& concert) const
    {
        // Tries the present place of the path first, and a copy of it only if no song is found
        // there.
        const auto path = pathIn(strip, concert);
        const auto* song = songAt(presentPath(path));
        return song ? song : songAt(copyOf(path));
    }
    // A song is known by its size, so a copy in a project counts as the song itself. A path that
    // is empty or leads to no file gives size 0, which no song has, and so null.
    const Song* songAt(const fs::path& path) const
    {
        std::error_code error;
        const auto size = fs::is_regular_file(path, error) ? fs::file_size(path, error) : 0;
        const auto found = std::ranges::find(m_songs, size, &Song::size);
        return found == m_songs.end() ? nullptr : &*found;
    }

    WsDocumentController& m_documents;
    const TemporaryFolder m_folder;
    // The folder has to be declared before this and the paths below, which are made from it.
    const EnvironmentVariable m_dataHome {"XDG_DATA_HOME", m_folder.path()};
    const fs::path m_root = m_folder.path() / "Music", m_trash = m_folder.path() / "Trash/files";
    // The strips point into this array, so the songs must not change places.
    std::array<Song, 5> m_songs;
    // A deque, as saveAs() adds a concert while it and its callers hold a reference to another
    // one. Adding at the end of a vector could move them all.
    std::deque<Concert> m_concerts;
    // Places are only added. Nothing is moved or saved to one of them or below it; only putBack()
    // returns a song to its own.
    std::set<fs::path> m_formerPlaces;
    std::ostringstream m_log;
    bool m_hasFailed = false;
};

struct RandomFiles : testing::Test {
    RandomFiles()
    {
        registerClasses();
        EXPECT_EQ(PnApplicationInit(PnStartup()), 0);
        documents.setTemplatePath(keyboardTemplate());
    }
    ~RandomFiles() override
    {
        PnApplicationExit();
        // Takes these out of the standard settings, which would otherwise carry them into later
        // tests.
        for (const char* key : {"RecentConcerts", "project_isProject", "project_copyLoopPlaybackFiles"})
            UserSettings::standard().remove(key);
    }

    // Returns what is wrong, or "".
    std::string play(const std::vector<Dice>& steps)
    {
        // A new tour for each call begins with the same songs and concerts, so the result depends
        // on the steps alone.
        Tour tour(documents);
        for (const auto& dice : steps) {
            tour.act(dice);
            if (auto fault = tour.fault(); !fault.empty())
                return fault;
        }
        // Songs that were found while the program ran must also be found after a restart, so this
        // comes at the end of each round that had no fault.
        tour.restartProgram();
        return tour.fault();
    }

    WsDocumentController documents;
    AudioDevices devices {nullptr};
    const Answers answers;
};

}  // namespace

TEST_F(RandomFiles, arePlayedWhereverTheUserMovesThem)
{
    playRounds<Dice>(5, 30, [this](unsigned, const auto& steps) { return play(steps); });
}
