// Moves the expression pedals of two keyboards, which send on several channels, at random while patches change and map
// one of them. What is heard must be where the feet have left the pedals. A failure prints the steps that it needs.
//
// To look for faults, play more than the usual rounds. Round N begins with the seed CORVINA_SEED + N:
//
//     CORVINA_ROUNDS=10000 CORVINA_SEED=7000 corvina_source_tests --file=tests/Engine/RandomPedals.cpp
#include <QSet>
#include <QString>
#include <map>
#include <random>

#include "corvina/Source/Mappings/SavedValues.h"
#include "corvina/Source/Mappings/WsPassThroughParameterMapping.h"
#include "corvina/Source/Models/Dictionaries/WsReversingHierarchicalDictionary.h"
#include "corvina/Source/Patchlist/Models/WsLayoutProxy.h"
#include "corvina/tests/Engine/MappedConcert.h"
#include "corvina/tests/Engine/RandomShows.h"
#include "corvina/tests/Mixer/SavedConcert.h"

namespace {

// Ports and channels count from 1, which leaves 0 free to mean any of them.
constexpr int patchCount = 3, channelCount = 3, portCount = 3;

// ---- The model

struct Position {
    // Moves are timed from 1, so -1 is older than any of them: a strip that no pedal has reached
    // is expected at the highest value.
    int value = midi::highestValue;
    int time = -1;
};

// What the pedal on the stage does in a patch.
struct Task {
    int32_t parameter = -1;  // of the strip; -1: the pedal moves the expression of all strips, as others do
    int strip = 0;
};

// Foretells the expression from the setup and the moves alone, without asking the program. Strips
// and patches go by their index in the lists of Show.
struct Model {
    int port = 0, channel = 0;  // of the pedal on the stage; 0: any
    std::array<Task, patchCount> tasks {};
    std::map<std::pair<int, int>, Position> positions;  // by port and channel
    std::array<int, 2> keyboardPorts {0, 2};
    // Has one entry per strip, in the order of m_strips, so whoever adds a strip must add its
    // keyboard here as well.
    std::vector<int> keyboards {0};  // of the strips

    // A task takes the pedal on the stage away from the keyboards. With port 0, channel 2 and a
    // task for the expression of strip 1, input 3:2 moves strip 1 alone, while 3:1 is not on the
    // stage and goes on to the keyboards below. A task for pan or volume leaves expression alone.
    bool moves(int strip, int patch, std::pair<int, int> input) const
    {
        const auto& task = tasks[size_t(patch)];
        const bool isOnStage = (port == 0 || port == input.first) && (channel == 0 || channel == input.second);
        if (isOnStage && task.parameter >= 0)
            return task.parameter == kPnExpression && task.strip == strip;
        // With keyboards at ports 1 and 2, input from port 2 moves only strips of the second
        // keyboard. Input from port 3 belongs to neither, so it counts only if it is the pedal on
        // the stage.
        const auto isAt = [&](int keyboardPort) { return keyboardPort == 0 || keyboardPort == input.first; };
        // A pedal with a plug of its own plays all strips.
        return std::ranges::any_of(keyboardPorts, isAt) ? isAt(keyboardPorts[size_t(keyboards[size_t(strip)])])
                                                        : isOnStage;
    }
    // Finds the latest move that concerns the strip and the latest of all. If the strip was last
    // moved to 40 and another channel moved later without concerning it, both 40 and the highest
    // value pass, but 41 does not.
    bool mayBeHeard(int expression, int strip, int patch) const
    {
        Position last, lastOfAll;
        for (const auto& [input, position] : positions) {
            if (position.time > lastOfAll.time)
                lastOfAll = position;
            if (position.time > last.time && moves(strip, patch, input))
                last = position;
        }
        // The foot may have moved on since, but on a channel that does something else here.
        const bool isAtRest = expression == midi::highestValue && lastOfAll.time > last.time;
        return expression == last.value || isAtRest;
    }
};

// ---- The program

class Show {
public:
    // The first patch comes with the program, so two more make up patchCount. Setup steps run
    // before addHardware, because they may still change the ports that it reads from the model.
    explicit Show(const std::vector<ShowStep>& steps)
    {
        for (const char* name : {"Second", "Third"})
            m_patches.push_back(m_program->addPatch(name));
        addMapping(*m_program->document.concert(), m_pedal,
            make<WsAutoAssociateParameterMapping>(WsController::expressionPedalForMainController({})));
        // The dice are copied out of the step, so playing the same steps again draws the same
        // numbers.
        for (auto [dice, isSetup] : steps)
            if (isSetup)
                setUp(dice);
        addHardware();
        for (const auto& patch : m_patches) {
            m_program->changeTo(patch);
            savedValues::saveAll(*patch);
        }
        goTo(0);
    }

    // Of twelve equal chances three change the patch and three move pedals; the other six go one
    // each to the rarer events.
    void act(Dice dice)
    {
        switch (dice.below(12)) {
        case 0:
        case 1:
        case 2: return goTo(dice.below(patchCount));
        // Draws 1 to 7, so at least one channel stays in use: 5, for instance, means channels 1
        // and 3.
        case 3: m_zones = 1 + dice.below((1 << channelCount) - 1); return;
        case 4:
            m_log += "Layout, ";
            // m_patch is left as it is during the visit to the layout, so that goTo can return to
            // the same patch.
            m_program->changeTo(m_program->document.layoutProxyNode());
            settle();
            return goTo(m_patch);
        case 5: return unplug();
        case 6:
            m_log += "saved, ";
            savedValues::saveAll(*m_patches[m_patch]);
            return settle();
        case 7: return panic(dice.below(2));
        case 8: return reopen();
        default: move(dice);
        }
    }

    // Returns what is not as in the model, or "".
    QString fault()
    {
        QString fault;
        // Strips that the patch does not play are passed over. For an alias it is still the
        // original strip whose expression is read.
        for (int strip = 0; strip < m_strips.size(); ++strip) {
            const int expression = m_strips[strip]->expression();
            if (channelIn(m_patch, strip) && !m_model.mayBeHeard(expression, strip, m_patch))
                fault += QStringLiteral("The expression of strip %1 is %2\n").arg(strip).arg(expression);
        }
        return fault;
    }

    const QString& log() const { return m_log; }

private:
    static WsMIDIPortReference portAt(int number)
    {
        return number > 0 ? WsMIDIPortReference {WsMIDIPortReference::Hardware, int16_t(number)}
                          : WsMIDIPortReference::all();
    }

    // The strip or its alias, if the patch plays it.
    std::shared_ptr<WsAbstractChannel> channelIn(int patch, int strip) const
    {
        // Climbs from the patch to the concert, so a strip in the concert is found from every
        // patch below it.
        for (std::shared_ptr<WsAbstractNode> each = m_patches[patch]; each; each = each->parent())
            for (const auto& channel : each->channels())
                if (channel->originalChannel() == m_strips[strip])
                    return channel;
        return nullptr;
    }
    void addHardware()
    {
        const auto setup = m_program->document.hardwareSetup();
        setup->addPluginIdentity(m_pedal);
        setup->setPluginIdentityForController(
            m_pedal, WsController(portAt(m_model.port), m_model.channel, midi::Expression, WsController::Absolute));
        for (const int port : m_model.keyboardPorts) {
            const Key keyboard = std::make_shared<WsPluginIdentity>();
            setup->addKeyboardIdentity(keyboard);
            setup->setPluginIdentityForController(
                keyboard, WsController::controllerWithNote(portAt(port), 0, 1, 0, WsController::KeyboardRange));
        }
    }
    void setUp(Dice& dice)
    {
        // m_strips holds the piano from the start, so there is a strip to draw. A step that does
        // not fit what is already set up changes nothing and leaves no line in the log.
        const int patch = dice.below(patchCount), strip = dice.below(m_strips.size());
        const auto& node = m_patches[patch];
        const auto channel = channelIn(patch, strip);
        auto& task = m_model.tasks[size_t(patch)];
        switch (dice.below(5)) {
        case 0:
            // If several steps come here, the last one counts, as the hardware is added only after
            // all of them.
            m_model.port = dice.below(portCount + 1);
            m_model.channel = dice.below(channelCount + 1);
            m_model.keyboardPorts[0] = dice.below(2);
            m_log += QStringLiteral("pedal at port %1, channel %2; first keyboard at port %3\n")
                         .arg(m_model.port)
                         .arg(m_model.channel)
                         .arg(m_model.keyboardPorts[0]);
            break;
        case 1:
            m_strips << m_program->add(WsChannelType::Instrument, dice.below(3) ? node : m_program->document.concert());
            m_model.keyboards.push_back(dice.below(2));
            m_strips.last()->keyboardLayer()->setKeyboardIndex(m_model.keyboards.back());
            m_log += QStringLiteral("strip %1 in %2, of keyboard %3\n")
                         .arg(m_strips.size() - 1)
                         .arg(m_strips.last()->parent()->name())
                         .arg(m_model.keyboards.back());
            break;
        case 2:
            // A second alias would make the patch play the strip twice.
            if (channel)
                break;
            node->addChannelInteractively(WsChannelAlias::aliasOfChannel(m_strips[strip]), false);
            // By now channelIn finds the new alias. It gets the keyboard of the original, because
            // the model keeps one keyboard per strip and not per patch.
            channelIn(patch, strip)->keyboardLayer()->setKeyboardIndex(m_model.keyboards[size_t(strip)]);
            m_log += QStringLiteral("strip %1 also in %2\n").arg(strip).arg(node->name());
            break;
        default:
            // A patch has room for one task, and the pedal can only move a strip that the patch
            // plays.
            if (!channel || task.parameter >= 0)
                break;
            // Expression stands in the list twice, so it comes up in half of the draws.
            task = {dice.anyOf(std::vector {kPnExpression, kPnExpression, kPnPan, kPnVolume}), strip};
            // In the model a task replaces what the concert does with the pedal; the override asks
            // the same of the program.
            node->engineNode()->parameterMappingMap()->setOverrideForKey(true, m_pedal);
            addMapping(*node, m_pedal, valueOf(channel, task.parameter));
            m_log += QStringLiteral("in %1 the pedal moves parameter %2 of strip %3\n")
                         .arg(node->name())
                         .arg(task.parameter)
                         .arg(strip);
        }
    }

    void goTo(int patch)
    {
        m_patch = patch;
        m_log += "to " + m_patches[patch]->name() + ", ";
        m_program->changeTo(m_patches[patch]);
        settle();
    }
    void settle()
    {
        // Delivers a second time for whatever the handling of the reports has set off.
        m_program->deliver();
        m_program->engine->mappingEngine().handleReports();
        m_program->deliver();
    }
    // The model is not told: pulling the cable moves no foot, so the old positions must still be
    // heard.
    void unplug()
    {
        m_log += "unplugged, ";
        {
            // The braces end the pass before the program is rebuilt.
            const Pass pass(m_program->reader);
            m_program->engine->partPlayer().endPort(portAt(1));
        }
        m_program->rebuild();
        settle();
    }
    // The next concert hears where the pedals were left.
    void reopen()
    {
        m_log += "opened again, ";
        savedValues::saveAll(*m_patches[m_patch]);
        const auto saved = save(m_program->document);
        // The strips are replaced along with the program, so their UUIDs are noted first to find
        // them again in the new document.
        QStringList strips;
        for (const auto& strip : m_strips)
            strips << strip->UUID();
        m_program = std::make_unique<MappedConcert>();
        open(saved, m_program->document);
        addHardware();
        for (qsizetype i = 0; i < strips.size(); ++i)
            m_strips[i] = m_program->mixer()->channelForUUID(strips[i])->originalChannel();
        // Patches are found again by name, which is why no two of them may share one.
        const auto nodes = m_program->document.concert()->allNodes();
        for (auto& patch : m_patches)
            for (const auto& node : nodes)
                if (node->name() == patch->name())
                    patch = node;
        m_program->engine->mappingEngine().keepValuesOf(nullptr);
        goTo(m_patch);
        // m_pedals outlives the old program and plays its positions to the new one. The model
        // keeps its own, so both must still agree.
        m_pedals.each([&](WsMIDIPortReference port, const CEv& event) { receive(port, event); });
        settle();
    }
    void receive(WsMIDIPortReference port, const CEv& event)
    {
        const Pass pass(m_program->reader);
        m_program->engine->partPlayer().play(port, event);
    }
    // Only a full panic forgets the feet. Strips, model and m_pedals must be reset together, or
    // the model would expect old positions, or the next reopen would bring them back.
    void panic(bool isFull)
    {
        m_log += isFull ? "full panic, " : "panic, ";
        m_program->engine->partPlayer().endAll(isFull);
        settle();
        if (!isFull)
            return;
        for (const auto& strip : m_strips)
            PnRestoreExpression(m_program->document.pelionDocument(), strip->instID());
        m_model.positions.clear();
        m_pedals.forgetAll();
    }
    // With one cable, with another keyboard, or with several cables.
    void move(Dice& dice)
    {
        // One draw in three goes to either end of the pedal's way, the others anywhere.
        const int value = dice.below(3) ? dice.below(midi::keyCount) : dice.below(2) * midi::highestValue;
        // Takes at least one port, as bits: with cables at 5 and m_zones at 2, the move arrives as
        // 1:2 and 3:2.
        const int cables = 1 + dice.below((1 << portCount) - 1);
        for (int port = 1; port <= portCount; ++port) {
            for (int channel = 1; channel <= channelCount; ++channel) {
                if (!(cables >> (port - 1) & 1) || !(m_zones >> (channel - 1) & 1))
                    continue;
                m_log += QStringLiteral("%1:%2 at %3, ").arg(port).arg(channel).arg(value);
                // Counting up gives each position a time of its own, so there is no tie for the
                // latest. Model, m_pedals and program must all hear of the same move.
                m_model.positions[{port, channel}] = {value, ++m_time};
                m_pedals.move(portAt(port), channel, value);
                receive(portAt(port),
                    eventFromMessage(midi::ControlChange, midi::Expression, uint8_t(value)).onChannel(channel));
            }
        }
        settle();
    }

    // Must stand before m_patches and m_strips, which take their first entries from it.
    std::unique_ptr<MappedConcert> m_program = std::make_unique<MappedConcert>();
    ExpressionPedals m_pedals;  // as the program remembers them
    Model m_model;
    WsNodes m_patches {m_program->patch};
    WsChannels m_strips {m_program->piano};
    // Stays the same when the program is replaced, so that the saved mappings and the new hardware
    // setup speak of one pedal.
    const Key m_pedal = std::make_shared<WsPluginIdentity>();
    int m_patch = 0, m_time = 0;
    int m_zones = 1;  // the channels on which the keyboards send, as bits
    QString m_log;
};

}  // namespace

TEST(RandomPedals, areHeardWhereTheyWereLeft)
{
    // Each list of steps gets a new Show, so nothing is left over from the one before.
    playShows(200, 50, 10, [](const auto& steps) { return Show(steps); });
}
