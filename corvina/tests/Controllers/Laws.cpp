// Does one operation after another to a concert, and listens to all of its patches. Whatever the operation was:
//
// 1. Undo brings the sound and the concert back, and redo brings back the change.
// 2. A patch sounds the same when it is left and entered again, and when the concert is saved and opened again.
// 3. Patches that the operation was not meant for sound as before.
// 4. Only mute, solo, levels, routing and deleting can make a patch silent, and nothing makes it louder than they do.
//
// ConcertOperations.h has the operations, of which a round does ten. To look for faults, run more than the usual round,
// as RandomConcert.h tells:
//
//     CORVINA_ROUNDS=100 CORVINA_SEED=7000 corvina_source_tests --file=tests/Controllers/Laws.cpp
//
// CORVINA_OPERATIONS='patch|strip$' does only the operations whose names match.
#include "corvina/tests/Controllers/ConcertOperations.h"
#include "corvina/tests/Controllers/PhraseListener.h"

namespace {

class Laws : public ConcertOperations {
protected:
    struct Step {
        const Operation* operation;
        Dice dice;
    };
    struct Heard {
        Node node;
        Levels levels;
    };
    using Sound = std::vector<Heard>;  // in the order of the concert

    static constexpr int stepsPerRound = 10;
    static constexpr double tolerance = 1;  // in dB; the same phrase differs by 0.1

    // ---- Listening ----

    // The current node.
    Levels hear()
    {
        document->panicWithExternalInstrumentsAllNotesOff(false, false);  // ends the echoes of the last node
        return m_listener.listen([this](uint8_t key, bool isDown) {
            receive({WsMIDIPortReference::Hardware, 1},
                eventFromMessage(isDown ? midi::NoteOn : midi::NoteOff, key, isDown ? 100 : 64));
        });
    }
    // When instruments are loaded and echoes have gone.
    Levels hearSettled()
    {
        PnApplicationWaitForInstruments();
        Levels levels = hear();
        lasting([&] {
            const auto before = std::exchange(levels, hear());
            return difference(levels, before, tolerance / 2);
        });
        return levels;
    }
    // All nodes, and comes back to the current one.
    Sound hearAll()
    {
        const auto start = current();
        Sound sound;
        for (const auto& node : nodes()) {
            enter(node);
            sound.push_back({node, hear()});
        }
        enter(start);
        return sound;
    }
    static std::string soundDifferences(const Sound& sound, const Sound& expected)
    {
        if (sound.size() != expected.size())
            return std::to_string(sound.size()) + " nodes in place of " + std::to_string(expected.size());
        std::string lines;
        for (size_t i = 0; i < sound.size(); ++i)
            if (const auto change = difference(sound[i].levels, expected[i].levels, tolerance); !change.empty())
                lines += sound[i].node->name().toStdString() + ", " + change + '\n';
        return lines;
    }
    std::string changeSince(const Sound& before)
    {
        return lasting([&] { return soundDifferences(hearAll(), before); });
    }

    // ---- The laws. Each returns how it is broken, or "" ----

    // The concert before and after an operation, seen from the same node.
    struct Moment {
        Node node;
        ConcertState state;
        Sound sound;
    };
    Moment now() { return {current(), edited(), hearAll()}; }
    // What strips play is heard. Patches that share a strip have their own values for it, so it depends on the last
    // one.
    ConcertState edited()
    {
        static const QRegularExpression ofStrips(R"(^strip |\.cst$)");
        auto state = stateOf(*document);
        state.removeIf([](const auto& entry) { return entry.key().contains(ofStrips); });
        return state;
    }
    std::string changeSince(const Moment& before)
    {
        go(before.node);
        const auto change = lasting([&] { return differences(edited(), before.state); });
        return change.empty() ? changeSince(before.sound) : change;
    }

    std::string changeOfOthers(const Operation& operation, const Sound& after, const Sound& before) const
    {
        std::string lines;
        for (const auto& [node, levels] : before) {
            const auto found = std::ranges::find(after, node, &Heard::node);
            if (found == after.end())
                continue;
            const double gain = loudest(found->levels) - loudest(levels);
            const auto change = isReached(node) ? "" : difference(found->levels, levels, tolerance);
            if (!change.empty())
                lines += node->name().toStdString() + " has changed: " + change + '\n';
            else if (loudest(found->levels) <= silentLevel && gain < -tolerance && !operation.maySilence)
                lines += node->name().toStdString() + " is silent\n";
            else if (gain > operation.mostGain + tolerance)
                lines += node->name().toStdString() + " is " + std::to_string(gain) + " dB louder\n";
        }
        return lines;
    }
    std::string changeByComingBack(const Sound& sound, const Levels& atOnce) const
    {
        const auto here = std::ranges::find(sound, current(), &Heard::node);
        if (here == sound.end())
            return "The current node is not in the concert";
        const auto change = difference(here->levels, atOnce, tolerance);
        return change.empty() ? "" : "Entered again: " + change;
    }
    std::string changeByUndoAndRedo(qint64 start, const Moment& before, const Moment& after)
    {
        while (undo().state() != start && undo().canUndo())
            act([this] { undo().undo(); });
        if (const auto change = changeSince(before); !change.empty())
            return "Undone: " + change;
        while (undo().canRedo())
            act([this] { undo().redo(); });
        const auto change = changeSince(after);
        return change.empty() ? "" : "Done again: " + change;
    }
    std::string changeByReopening(const Sound& before)
    {
        const auto path = QString::fromStdString((folder.path() / "Live.concert").string());
        act([&] { EXPECT_TRUE(document->saveToURLForSaveOperation(path, WsDocument::SaveOperation::SaveAs)); });
        closeConcert();
        show(documents->openDocumentWithContentsOfURLDisplay(path, true));
        const auto change = changeSince(before);
        return change.empty() ? "" : "Opened again: " + change;
    }

    std::string breachBy(const std::vector<Step>& steps)
    {
        newConcert();
        auto before = now();
        for (const auto& [node, levels] : before.sound)
            EXPECT_GT(loudest(levels), silentLevel) << node->name().toStdString();
        for (auto [operation, dice] : steps) {
            const auto start = undo().state();
            perform(*operation, dice);
            const auto atOnce = hearSettled();
            Moment after;
            auto breach = lasting([&, operation = operation] {
                after = now();
                return changeOfOthers(*operation, after.sound, before.sound) + changeByComingBack(after.sound, atOnce);
            });
            if (breach.empty())
                breach = changeByUndoAndRedo(start, before, after);
            if (!breach.empty())
                return breach;
            before = after;
        }
        return changeByReopening(before.sound);
    }

private:
    PhraseListener m_listener {devices.nullDevice()};
};

TEST_F(Laws, holdForEachOperation)
{
    const int rounds = qEnvironmentVariable("CORVINA_ROUNDS", "1").toInt();
    const QRegularExpression wanted(qEnvironmentVariable("CORVINA_OPERATIONS"));
    for (int round = 0; round < rounds; ++round) {
        const auto seed = qEnvironmentVariable("CORVINA_SEED", "1").toUInt() + unsigned(round);
        std::mt19937 random(seed);
        std::vector<Step> steps;
        for (const auto& operation : operations)
            if (wanted.match(operation.name).hasMatch())
                steps.push_back({&operation, Dice(random)});
        std::ranges::shuffle(steps, random);
        steps.erase(steps.begin() + std::min<qsizetype>(stepsPerRound, std::ssize(steps)), steps.end());
        tryOut<Step>(seed, steps, [this](const auto& tried) { return breachBy(tried); });
    }
}

}  // namespace
