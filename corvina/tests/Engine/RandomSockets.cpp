// Equal keyboards come and go at random, in other USB sockets and on other days. Each has to play its own port, and so
// its own sound, whenever a musician could tell them apart, too. FewestSteps.h tells how to run many rounds.
#include <optional>

#include "corvina/tests/Controllers/FewestSteps.h"
#include "platform/midi/tests/EqualKeyboards.h"
#include "platform/testing/Eventually.h"
#include "platform/testing/JackServer.h"

namespace {

// Each step has a seed of its own, so that leaving out a step does not change the numbers that the
// others draw in take().
struct Step {
    enum Kind { Cable, Socket, Hub, NextDay, NextHall } kind;
    unsigned seed;
};

class RandomSockets : public EqualKeyboards {
protected:
    // The port is what this keyboard is expected to play, as noteWhoPlaysWhat() last saw it.
    // Sockets count up from 1 in a round and are not used twice.
    struct Keyboard {
        std::string port;
        std::string number;
        int socket = 0;
        int card = 0;  // 0: it is off
    };

    // Returns "" if isRight() holds after each step; otherwise the steps up to the first breach,
    // and what the sockets play then.
    std::string play(unsigned seed, const std::vector<Step>& steps)
    {
        begin(seed);
        std::string played = "numbers " + m_keyboards[0].number + "\n";
        for (const auto& step : steps) {
            played += take(step) + "\n";
            if (!isRight())
                return played + "Now these sockets play: " + testing::PrintToString(places(*m_midi));
        }
        return {};
    }

private:
    void begin(unsigned seed)
    {
        // Only a remainder of 1 gives numbers that tell the keyboards apart: seed 7 gives A, B and
        // C, but seed 8 gives "0001" three times, which counts as not numbered.
        constexpr const char* numbers[][3] {{"", "", ""}, {"A", "B", "C"}, {"0001", "0001", "0001"}};
        end();
        m_lastSocket = 0;
        m_areNumbered = seed % 3 == 1;
        for (const char* number : numbers[seed % 3])
            m_keyboards.push_back({.port = {}, .number = number, .socket = ++m_lastSocket});
        // All have to be on before start(), since noteWhoPlaysWhat() gives a port only to those
        // that are found, and these ports are the measure for the whole round.
        turnAllOn();
        start();
        noteWhoPlaysWhat();
        open(m_midi->ports());
    }
    std::string take(const Step& step)
    {
        std::mt19937 random(step.seed);
        // This picks the keyboard in front, and also the order in which turnAllOn() hands out
        // cards and the next hall hands out sockets.
        std::ranges::shuffle(m_keyboards, random);
        auto& keyboard = m_keyboards.front();
        if (step.kind == Step::Cable) {
            keyboard.card ? turnOff(keyboard) : turnOn(keyboard);
            return (keyboard.card ? "on: " : "off: ") + keyboard.port;
        }
        turnAllOn();  // else nobody could tell which is which
        if (!isRight())
            return "all on";
        // The ports are kept while all are on, as a concert would save them; after a restart,
        // open() asks for just these.
        const auto concert = m_midi->ports();
        for (auto& each : m_keyboards)
            if (step.kind != Step::Socket || &each == &keyboard)
                turnOff(each);
        if (!isRight())
            return "off";
        if (step.kind == Step::Socket)
            keyboard.socket = ++m_lastSocket;
        if (step.kind == Step::NextHall)
            for (auto& each : m_keyboards)
                each.socket = ++m_lastSocket;
        // On the next day only one keyboard is there when the program starts. The others come
        // later, by a cable or by the next step that turns all on.
        if (step.kind == Step::NextDay)
            turnOn(keyboard);
        else
            turnAllOn();
        if (step.kind == Step::Socket || step.kind == Step::Hub)
            return step.kind == Step::Hub ? "hub" : keyboard.port + " in another socket";
        start();
        open(concert);
        const auto found = places(*m_midi);
        const auto isHeard = [&](const Keyboard& each) { return found.contains(each.port); };
        // In a new hall, nothing tells keyboards without numbers of their own apart, so any
        // exchange among the known ports is right and becomes the new measure. If a port is
        // missing, the old one stays, and isRight() fails.
        if (step.kind == Step::NextHall && !m_areNumbered && std::ranges::all_of(m_keyboards, isHeard))
            noteWhoPlaysWhat();
        return step.kind == Step::NextHall ? "next hall" : "next day, with " + keyboard.port;
    }

    void turnAllOn()
    {
        for (auto& keyboard : m_keyboards)
            if (!keyboard.card)
                turnOn(keyboard);
    }
    void turnOn(Keyboard& keyboard)
    {
        // Takes the lowest free card: with 1 and 3 in use, it is 2. So a keyboard may come back
        // with the card that another one had. It has to be off before.
        int card = 1;
        while (std::ranges::find(m_keyboards, card, &Keyboard::card) != m_keyboards.end())
            ++card;
        keyboard.card = card;
        plug(card, std::to_string(keyboard.socket), keyboard.number);
    }
    void turnOff(Keyboard& keyboard) { unplug(std::exchange(keyboard.card, 0)); }

    void end()
    {
        // Unplugging needs the card numbers, so it comes before the list is cleared.
        for (auto& keyboard : m_keyboards)
            if (keyboard.card)
                turnOff(keyboard);
        m_keyboards.clear();
        m_midi.reset();
        m_jack.reset();
        std::filesystem::remove_all(sys / "devices");
    }
    void start()
    {
        // The ports were made with the old client, so they have to go before emplace() replaces
        // it.
        m_midi.reset();
        m_jack.emplace("Corvina", server.name());
        m_midi.emplace(*m_jack, sys);
        const auto numOn = std::ranges::count_if(m_keyboards, [](const auto& each) { return each.card > 0; });
        EXPECT_TRUE(eventually([&] { return std::ssize(places(*m_midi)) == numOn; }));
    }
    void open(const std::vector<MidiPort>& concert)
    {
        for (const auto& port : concert)
            if (port.device == "Keys MIDI 1")
                m_midi->add(port);
    }
    void noteWhoPlaysWhat()
    {
        for (const auto& [port, socket] : places(*m_midi))
            std::ranges::find(m_keyboards, std::stoi(socket), &Keyboard::socket)->port = port;
    }
    bool isRight() const
    {
        // The maps have to be equal, so a keyboard that is off must not have a place either.
        std::map<std::string, std::string> expected;
        for (const auto& keyboard : m_keyboards)
            if (keyboard.card)
                expected[keyboard.port] = std::to_string(keyboard.socket);
        return within(patience / 4, [&] { return places(*m_midi) == expected; });
    }

    std::vector<Keyboard> m_keyboards;
    bool m_areNumbered = false;  // each with a number of its own
    int m_lastSocket = 0;
    std::optional<JackClient> m_jack;
    std::optional<MidiPorts> m_midi;
};

TEST_F(RandomSockets, eachKeyboardKeepsItsOwnSound)
{
    const auto makeSteps = [](std::mt19937& random) {
        std::vector<Step> steps(10);
        // The 5 is the number of kinds in Step::Kind, and has to grow with them.
        for (auto& step : steps)
            step = {Step::Kind(random() % 5), unsigned(random())};
        return steps;
    };
    playRounds<Step>(6, makeSteps, [this](unsigned seed, const auto& steps) { return play(seed, steps); });
}

}  // namespace
