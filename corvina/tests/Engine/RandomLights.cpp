// Plays a controller that lights its buttons and moves its faders, and may send back what it gets. Each touch counts
// once, the lights show what is heard, and nothing else that the controller sends is heard. A failure prints the steps
// that it needs.
//
// To look for faults, play more than the usual rounds. Round N begins with the seed CORVINA_SEED + N:
//
//     CORVINA_ROUNDS=10000 CORVINA_SEED=7000 corvina_source_tests --file=tests/Engine/RandomLights.cpp
#include <dlfcn.h>

#include <QString>
#include <map>
#include <random>

#include "corvina/Source/Engine/Mapping/ControllerInput.h"
#include "corvina/Source/Mappings/Actions/WsActionParameterMapping.h"
#include "corvina/Source/Models/Dictionaries/WsReversingHierarchicalDictionary.h"
#include "corvina/tests/Controllers/Dice.h"
#include "corvina/tests/Controllers/FewestSteps.h"
#include "corvina/tests/Engine/MappedConcert.h"

namespace {

// Other threads keep the real time, as they have their own 0.
thread_local uint64_t t_now = 0;  // what microsecondsNow() returns on this thread; 0 for the real time

}  // namespace

// Takes the place of the system's function in this program.
extern "C" int clock_gettime(clockid_t clock, timespec* time) noexcept
{
    // Looked up once. RTLD_NEXT finds the definition that comes after this one, since a plain call
    // would end up here again.
    static const auto ofSystem = reinterpret_cast<decltype(&clock_gettime)>(dlsym(RTLD_NEXT, "clock_gettime"));
    // Other clocks stay real even while the time is made up. A t_now of 1'000'033'000 gives 1000
    // seconds and 33'000'000 nanoseconds.
    if (t_now == 0 || clock != CLOCK_MONOTONIC)
        return ofSystem(clock, time);
    *time = {time_t(t_now / 1'000'000), long(t_now % 1'000'000 * 1000)};
    return 0;
}

namespace {

using namespace mapping;
using enum WsController::Type;

// The index in this table is the number of a control in m_controls, m_lights, m_sentAt and the
// model, so they all keep this order.
constexpr struct {
    const char* name;
    int number;
    int32_t type;
    bool lightsItself = false;  // while it is down
} hardware[] = {{"button", 20, ButtonMomentary}, {"button with its own light", 21, ButtonMomentary, true},
    {"latching button", 22, ButtonAlternate}, {"foot switch", 23, ButtonSingle}, {"motor fader", 24, Absolute},
    {"endless knob", 25, Relative2C}};
constexpr int hardwareCount = std::size(hardware);
constexpr int stripsOfPatch = 3;  // the last one is only muted while a button is held

// ---- The model

enum class Task { Volume, Mute, MuteWhileHeld, TapTempo };

struct Drive {
    Task task {};
    int strip = 0;
    bool isInverted = false;
};

struct Model {
    // The constructor of Show fills in all pairs, so drivenBy() finds an entry and does not add an
    // empty one.
    std::map<std::pair<int, int>, Drive> drives;  // by patch and control
    // Patch 0 has the strips 0 to 2 and patch 1 has 3 to 5. Volumes are from 0 to 127, and mutes
    // are 0 or 1.
    std::array<int, 2 * stripsOfPatch> volumes {}, mutes {};
    int patch = 0, taps = 0;

    const Drive& drivenBy(int control) { return drives[{patch, control}]; }
    void press(int control)
    {
        const auto& [task, strip, isInverted] = drivenBy(control);
        // Adds 1 for a Tap Tempo and 0 for the rest.
        taps += task == Task::TapTempo;
        // For a button that mutes while it is held, this turns 0 into 1, and release() sets it
        // back. A plain mute stays as the press has left it.
        if (task == Task::Mute || task == Task::MuteWhileHeld)
            mutes[size_t(strip)] ^= 1;
    }
    void release(int control)
    {
        if (drivenBy(control).task == Task::MuteWhileHeld)
            mutes[size_t(drivenBy(control).strip)] = 0;
    }
    int& volume(int control) { return volumes[size_t(drivenBy(control).strip)]; }
    int light(int control)
    {
        const auto& [task, strip, isInverted] = drivenBy(control);
        // A fader or knob gets its position instead of on or off.
        if (task == Task::Volume)
            return volume(control);
        // Inverted, the light is on while the strip is not muted. Tap Tempo has no light.
        return task != Task::TapTempo && mutes[size_t(strip)] != isInverted ? 127 : 0;
    }
};

// ---- The program and its controller

struct NotedTap : WsActionParameterMapping {
    using WsActionParameterMapping::WsActionParameterMapping;
    // Counts the tap and does not carry out the action. The count is shared by the mappings of
    // both patches, so a new Show has to set it to 0.
    void executeActionFromControllerWithValue(const std::optional<WsController>&, int32_t) override { ++count; }
    static inline int count = 0;
};

class Show {
public:
    explicit Show(unsigned seed) : m_random(seed)
    {
        // Any start but 0 would do, as 0 stands for the real time.
        t_now = 1'000'000'000;
        NotedTap::count = 0;
        // Patch by patch, so that a strip has the number patch * stripsOfPatch + i, on which map()
        // and the model rely.
        for (const auto& patch : m_patches)
            for (int i = 0; i < stripsOfPatch; ++i)
                m_strips.push_back(m_program.add(WsChannelType::Instrument, patch));
        const auto setup = m_program.document.hardwareSetup();
        for (const auto& [name, number, type, lightsItself] : hardware) {
            m_controls.push_back(m_program.addControl(number, type));
            // The lights go out under the same number as the control comes in, to the port that
            // restart() ends.
            setup->setPluginIdentityForOutputController(
                m_controls.back(), WsController({WsMIDIPortReference::Hardware, 1}, 1, number, Absolute));
            setup->setGlobalSettingKeyWithValueAndIdentity(
                WsHardwareSetup::outputEnabledSetting, true, m_controls.back());
            for (const int patch : {0, 1})
                map(patch, int(m_controls.size()) - 1);
        }
        // Thrown after the mappings, from the same seed, so a seed gives the same show again.
        m_echoes = m_random() % 2;
        m_log += m_echoes ? "It echoes.\n" : "";
        enter(0);
        wait(1000);
    }
    // Gives the thread its real time back, for the tests that follow.
    ~Show() { t_now = 0; }

    void act(Dice dice)
    {
        const int control = dice.below(hardwareCount);
        // Six steps in ten touch the hardware, and the others are one in ten each.
        switch (dice.below(10)) {
        case 0:
            m_log += "another patch, ";
            enter(1 - m_model.patch);
            break;
        case 1: editStrip(dice); break;
        case 2: restart(); break;
        case 3: moveOnScreen(control, dice); break;
        default:
            // Staying at the same control takes no extra time, so quick touches of one button do
            // occur.
            if (std::exchange(m_last, control) != control)
                wait(300);  // the hand goes there
            touch(control, dice);
            // Chooses its own pause and so leaves out the one below. The shortest is 60 ms.
            return wait(dice.anyOf(std::array {60, 100, 270, 700, 2000}));
        }
        wait(300);
    }

    // Some time after the last step, returns what is not as in the model, or "".
    QString fault()
    {
        // Lets the last reports and echoes arrive before anything is compared.
        wait(600);
        QString fault;
        const auto compare = [&](const QString& what, int now, int expected) {
            if (now != expected)
                fault += QStringLiteral("%1 is %2, not %3\n").arg(what).arg(now).arg(expected);
        };
        // A copy, because readStrips() overwrites the volumes and mutes of m_model with those of
        // the program. From there on m_model is what is heard, and expected is what should be.
        const auto expected = m_model;
        readStrips();
        for (size_t strip = 0; strip < m_strips.size(); ++strip) {
            compare(
                QStringLiteral("the volume of strip %1").arg(strip), m_model.volumes[strip], expected.volumes[strip]);
            compare(QStringLiteral("the mute of strip %1").arg(strip), m_model.mutes[strip], expected.mutes[strip]);
        }
        compare("Tap Tempo", NotedTap::count, m_model.taps);
        // The lights are held against what is heard, not against what was expected, so a wrong
        // mute is not reported a second time as a wrong light.
        for (int control = 0; control < hardwareCount; ++control)
            compare(QStringLiteral("the light of the %1").arg(hardware[control].name), m_lights[size_t(control)],
                m_model.light(control));
        // Nobody touches anything for a second, so no light may be sent. An echo that the program
        // answers with a new light would go round without end.
        const auto sent = m_sentAt;
        wait(1000);
        if (m_sentAt != sent)
            fault += "the lights are sent for ever\n";
        return fault;
    }
    const QString& log() const { return m_log; }

private:
    void map(int patch, int control)
    {
        const auto& [name, number, type, lightsItself] = hardware[control];
        // One of the first two strips of the patch.
        Drive drive {.strip = patch * stripsOfPatch + int(m_random() % (stripsOfPatch - 1))};
        if (type != Absolute && type != Relative2C)
            drive.task = std::array {Task::Mute, Task::Mute, Task::MuteWhileHeld, Task::TapTempo}[m_random() % 4];
        // Muting while held stays with the momentary buttons and goes to the last strip: 5 in
        // patch 1. On other buttons it becomes a plain mute, and so does Tap Tempo on the latching
        // button.
        if (drive.task == Task::MuteWhileHeld && type == ButtonMomentary)
            drive.strip = (patch + 1) * stripsOfPatch - 1;
        else if (drive.task != Task::Volume && (drive.task != Task::TapTempo || type == ButtonAlternate))
            drive.task = Task::Mute;
        drive.isInverted = drive.task == Task::Mute && m_random() % 4 == 0;

        std::shared_ptr<WsMapping> mapping;
        if (drive.task == Task::TapTempo)
            mapping = ::make<NotedTap>(int32_t(WsAction::TapTempo), QString(), &m_program.document);
        else
            mapping = valueOf(m_strips[size_t(drive.strip)], drive.task == Task::Volume ? kPnVolume : kPnMute);
        const auto made = addMapping(*m_patches[size_t(patch)], m_controls[size_t(control)], mapping);
        // Without this, the mapping would not tell a held mute from one that flips, as both lead
        // to the same parameter.
        made->setMomentaryType(drive.task == Task::MuteWhileHeld);
        made->setRangeIsFlipped(drive.isInverted);
        // The model does not know of it. The fader stands where the program has moved it and goes
        // on from there step by step, so its moves are to be heard either way.
        const bool picksUp = type == Absolute && m_random() % 2;
        if (picksUp)
            MappedConcert::choose(*m_patches[size_t(patch)], m_controls[size_t(control)], "controllerBehavior",
                ControllerBehavior::PickUp);
        m_model.drives[{patch, control}] = drive;
        // In the order of Task, whose number is the index.
        constexpr const char* tasks[] = {"volume", "mute", "mute while held", "Tap Tempo"};
        m_log += QStringLiteral("%1 in patch %2: %3 of strip %4%5\n")
                     .arg(name)
                     .arg(patch)
                     .arg(tasks[int(drive.task)])
                     .arg(drive.strip)
                     .arg(drive.isInverted ? ", inverted"
                             : picksUp     ? ", picks up"
                                           : "");
    }
    void readStrips()
    {
        for (size_t strip = 0; strip < m_strips.size(); ++strip) {
            // The volume's step is in the upper bits: 64 << 24 gives 64, and a fraction below it
            // is dropped.
            m_model.volumes[strip] = m_strips[strip]->parameter(kPnVolume) >> 24;
            m_model.mutes[strip] = m_strips[strip]->parameter(kPnMute);
        }
    }

    // ---- What the musician does

    void enter(int patch)
    {
        m_program.changeTo(m_patches[size_t(patch)]);
        // Has to be set before readings or touches that follow, as drivenBy() looks up the
        // mappings by patch.
        m_model.patch = patch;
        readStrips();  // another test holds them against the saved values
    }
    void touch(int control, Dice& dice)
    {
        const auto& [name, number, type, lightsItself] = hardware[control];
        // The controller's own state: the place of the motor fader, or whether a button is lit.
        // The hand changes it here, and hear() when the program sends something.
        auto& light = m_lights[size_t(control)];
        const int time = dice.anyOf(std::array {60, 150, 400, 3000});
        if (type == Absolute) {
            const int longest = dice.anyOf(std::array {2, 127});
            // From a fader at 64 and a longest way of 2, the target is from 62 to 66. At the ends
            // it stays within 0 to 127.
            const int target = std::clamp(light - longest + dice.below(2 * longest + 1), 0, 127);
            m_log += QStringLiteral("%1 from %2 to %3, ").arg(name).arg(light).arg(target);
            // If the program moves the fader in the meantime, hear() changes light too, and the
            // hand goes on from there until the target is reached.
            while (light != target) {
                light += light < target ? 1 : -1;
                send(control, light);
                wait(2);
            }
            m_model.volume(control) = target;
        } else if (type == Relative2C) {
            const int step = dice.below(2) ? 1 : -1;
            m_log += QStringLiteral("%1 by %2, ").arg(name).arg(step);
            // Seven bits in two's complement, so a step of -1 is sent as 127.
            send(control, step & 127);
            m_model.volume(control) = std::clamp(m_model.volume(control) + step, 0, 127);
        } else {
            m_log += QStringLiteral("%1 for %2 ms, ").arg(name).arg(time);
            // A button with its own light is lit while it is down, whatever it showed before. The
            // latching one flips its light. The other buttons leave their light to the program.
            if (lightsItself || type == ButtonAlternate)
                light = light > 0 && !lightsItself ? 0 : 127;
            m_model.press(control);
            // The latching button sends the state that it has just taken on, and the others send
            // 127 for a press.
            send(control, type == ButtonAlternate ? light : 127);
            wait(time);
            // The foot switch and the latching button send nothing when they are let go.
            if (type != ButtonMomentary)
                return;
            // The button puts its light out by itself, so for a mute that is on the program has to
            // light it again.
            if (lightsItself)
                light = 0;
            m_model.release(control);
            send(control, 0);
        }
    }
    void moveOnScreen(int control, Dice& dice)
    {
        // The hand has left the hardware by then, so this is a step of its own.
        wait(300);
        auto& engine = m_program.engine->mappingEngine();
        const auto onScreen = engine.controlOnScreen(m_controls[size_t(control)]);
        m_log += QStringLiteral("%1 on the screen, ").arg(hardware[control].name);
        if (onScreen->isButton()) {
            m_model.press(control);
            engine.moveOnScreen(*onScreen, press(*onScreen->state, top, onScreen->tellsRelease()));
            wait(100);
            m_model.release(control);
            // Not all buttons tell their release, and the model has been told in either case,
            // where release() matters for held mutes alone.
            if (onScreen->tellsRelease())
                engine.moveOnScreen(*onScreen, release);
        } else {
            m_model.volume(control) = dice.below(128);
            engine.moveOnScreen(*onScreen, mapping::moveTo(*onScreen->state, Position(m_model.volume(control))));
        }
    }
    void editStrip(Dice& dice)
    {
        wait(300);
        // Leaves out the last strip of the patch, which belongs to the buttons that mute while
        // held.
        const auto strip = size_t(m_model.patch * stripsOfPatch + dice.below(stripsOfPatch - 1));
        m_log += QStringLiteral("strip %1 muted or not, ").arg(strip);
        m_model.mutes[strip] ^= 1;
        m_strips[strip]->setMuted(m_model.mutes[strip] > 0);
    }
    // The controller comes back with two ports, and tells that its buttons are up.
    void restart()
    {
        m_log += "restart, ";
        {
            const Pass pass(m_program.reader);
            m_program.engine->partPlayer().endPort({WsMIDIPortReference::Hardware, 1});
        }
        // What the controller was about to send back is lost with the connection.
        m_echoesOnTheWay.clear();
        // It comes back with its lights out and its fader at 0, so the program has to send
        // everything again.
        m_lights = {};
        // Once for each port, 3 ms apart, so the same lights come twice in short order.
        for (int port = 0; port < 2; ++port) {
            m_program.engine->mappingEngine().repeatFeedback();
            hear();
            t_now += 3000;
        }
        wait(200);
        // These releases follow no press. The model is not changed, so they must not be heard.
        for (int control = 0; control < hardwareCount; ++control)
            if (hardware[control].type == ButtonMomentary)
                send(control, 0);
    }

    // ---- What the controller does

    void send(int control, int value)
    {
        // Lights may be sent at once when the message is received or later when the reports are
        // handled, so both are followed by hear().
        m_program.receive(eventFromMessage(midi::ControlChange, uint8_t(hardware[control].number), uint8_t(value)));
        hear();
        m_program.engine->mappingEngine().handleReports();
        hear();
    }
    // Takes the lights that were sent.
    void hear()
    {
        for (size_t control = 0; control < m_controls.size(); ++control) {
            const auto table = m_program.engine->mappingEngine().table();
            const auto& state = *table->controlWithIdentity(m_controls[control])->state;
            // The same time as before means that nothing new was sent for this control.
            if (std::exchange(m_sentAt[control], state.feedbackAt) == state.feedbackAt)
                continue;
            m_lights[control] = state.feedback;
            // Comes back after 0.5 to 20.5 ms, so echoes can overtake each other and mix with
            // further touches.
            if (m_echoes)
                m_echoesOnTheWay.emplace(t_now + 500 + m_random() % 20'000, std::pair(int(control), m_lights[control]));
        }
        // Moves the time on, so that lights that are sent next differ in feedbackAt from those
        // just taken.
        ++t_now;
    }
    void wait(int milliseconds)
    {
        constexpr uint64_t tick = 33'000;
        const uint64_t end = t_now + uint64_t(milliseconds) * 1000;
        while (t_now < end) {
            // The first multiple of the tick after now: at 1'000'000'000 that is 1'000'032'000. It
            // is later than now even if now is a tick.
            const uint64_t nextTick = (t_now / tick + 1) * tick;
            const auto echo = m_echoesOnTheWay.begin();
            // Echoes that are due before the next tick and the end come first, in the order of
            // their times.
            if (echo != m_echoesOnTheWay.end() && echo->first <= std::min(nextTick, end)) {
                // Sending moves the time on a little, so an echo may already be overdue. The time
                // must not go back.
                t_now = std::max(t_now, echo->first);
                // Taken out before it is sent, as send() may add new echoes.
                const auto [control, value] = m_echoesOnTheWay.extract(echo).mapped();
                send(control, value);
            } else if (t_now = std::min(nextTick, end); t_now == nextTick) {
                // At a tick, the program's threads get their turns. Lights can come from the
                // reports or from the document, so they are taken after both. If the end comes
                // before the tick, this is left out.
                m_program.deliver();
                m_program.engine->mappingEngine().handleReports();
                hear();
                m_program.engine->mainThreadDeliverInDocument(&m_program.document);
                hear();
            }
        }
    }

    std::mt19937 m_random;
    MappedConcert m_program;
    // Needs m_program, which therefore has to be declared before it.
    std::vector<std::shared_ptr<WsPatch>> m_patches {m_program.patch, m_program.addPatch("Other")};
    std::vector<std::shared_ptr<WsAbstractChannel>> m_strips;
    std::vector<Key> m_controls;
    Model m_model;
    // What the controller itself shows or where its fader stands, which can differ from the model
    // until the program has answered.
    std::array<int, hardwareCount> m_lights {};
    std::array<uint64_t, hardwareCount> m_sentAt {};
    std::multimap<uint64_t, std::pair<int, int>> m_echoesOnTheWay;  // by time: control and value
    bool m_echoes = false;
    int m_last = 0;
    QString m_log;
};

}  // namespace

TEST(RandomLights, showWhatIsHeardAndCountEachTouchOnce)
{
    // The seed makes the mappings and the echoes, and the steps bring their own dice. With steps
    // left out, the setup therefore stays the same.
    playRounds<Dice>(50, 30, [](unsigned seed, const auto& steps) -> std::string {
        Show show(seed);
        for (const auto& step : steps)
            show.act(step);
        // Asked once, after the last step, as it lets time pass and puts the program's values into
        // the model.
        const auto fault = show.fault();
        return fault.isEmpty() ? "" : (show.log() + '\n' + fault).toStdString();
    });
}
