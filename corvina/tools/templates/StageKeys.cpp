/*
 * Builds a concert for playing live with two hands and saves it as a template. The constructor
 * lays out the controls once and keeps the knobs, the faders and the field for chords; add then
 * goes through them for each patch and maps them to that patch's own sounds. Wheels, drums, master
 * fader and meter are mapped on the concert instead, so they keep their targets when the patch
 * changes. The controls and the effect buses must exist before addSounds runs, because each patch
 * reaches for both.
 */
#include "corvina/tools/templates/StageKeys.h"

#include "corvina/Source/Mappings/Actions/WsAction.h"
#include "corvina/Source/Mappings/Channel/WsPlugInParameterMapping.h"
#include "corvina/Source/Mappings/Lists/WsConcertListMapping.h"
#include "corvina/Source/Mappings/WsSameAsInputMIDIParameterMapping.h"
#include "corvina/Source/Mixer/Models/ChannelParameters.h"
#include "corvina/Source/Mixer/Models/WsMixerModel.h"
#include "corvina/Source/Patchlist/Models/WsConcert.h"
#include "corvina/Source/Patchlist/Models/WsSet.h"
#include "corvina/Source/Workspace/Controls/Decoration/WsPTextPlugin.h"
#include "corvina/Source/Workspace/Controls/Mixer/WsPMixerPlugin.h"
#include "corvina/Source/Workspace/Controls/Selector/WsPSSPlugin.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsShelfManager.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsStandardWorkspace.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsViewState.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsWorkspaceManager.h"
#include "corvina/tools/templates/TemplateConcert.h"
#include "kxaudioengine/Sampler/Controls/SamplerControls.h"
#include "pelionpro/core/Strips/PnStrip.h"

namespace {

using namespace lights;

struct StageKeys : TemplateConcert {
    StageKeys()
    {
        addKeyboard(18);
        document.setCurrentNode(document.concert());
        addWheels();
        addHead();
        addPlate({32, 55.5, 95, 19.5});
        addPlate({32, 29, 33, 25.5});
        addPlate({66, 29, 24, 25.5});
        // This narrow plate lies behind the meter, which addMeter puts there at the end.
        addPlate({128, 29, 10, 56.5});
        // The order of appending is the order in which add picks the knobs, from left to right.
        // The eighth starts at 33.6 + 81.2 = 114.8 and ends at 125.6, still on its plate, which
        // ends at 127.
        for (int i = 0; i < 8; ++i)
            knobs.append(addControl("Directional Knob", {33.6 + 11.6 * i, 57, 10.8, 16.2}));
        for (int i = 0; i < 4; ++i)
            faders.append(addControl("Vertical Fader", {33.2 + 7.8 * i, 30.2, 7.5, 23.2}));
        addButtons();
        addEffects();
        addSounds();
        addMeter();
    }

    void addWheels()
    {
        auto& manager = *document.workspaceManager();
        const struct {
            const char* name;
            const char* type;
            QRectF frame;
            WsController controller;
        } controls[] = {
            {"Pitch", "Mod/Pitch Wheel", {3.4, 2, 6.5, 13}, WsController::pitchWheelForMainController({})},
            {"Mod", "Mod/Pitch Wheel", {10.6, 2, 6.5, 13}, WsController::modWheelForMainController({})},
            {"Pedal", "Sustain", {129.8, 1.8, 7, 13}, WsController::sustainPedalForMainController({})},
        };
        for (const auto& [name, type, frame, controller] : controls) {
            const auto control = addControl(type, frame, true);
            // The assignment and the mapping in the next step both go by the control's identity.
            // That is what joins them: the one says which hardware moves the control, the other
            // passes on the parameter that this hardware sends.
            manager.createAssignmentForPluginIdentityAndControllerOutputController(control->identity(), controller);
            map(*control, concert(), WsSameAsInputMIDIParameterMapping::midiMappingWithIdentity(control->identity()));
            showOnlyName(control);
            look(control, blue, name);
        }
    }

    // The list of patches, the current one's name, its chords, and the tempo. Below the chords is room for the user's
    // own controls.
    void addHead()
    {
        const QRectF place(2, 53.5, 29, 32);
        const auto selector = WsPluginFactory::pluginWithRectInShelfStandardWorkspace<WsPSSPlugin>(
            place, stage().shelfManager()->backingShelf(), stage());
        addToStage(selector, "Selector", place);
        selector->setItemsToDisplay(8);
        selector->setSongDisplayMode(0);
        map(*selector, concert(), WsConcertListMapping::mappingWithEngine(document.corvinaEngine()));

        // The field is made empty; add writes the chords of each patch into it.
        chords = addText({2, 36.5, 29, 16});
        const auto name = addControl("Parameter Text", {33, 76, 72, 10});
        setAction(name, WsAction::CurrentPatch);
        const auto tempo = addControl("Parameter Text", {110, 76, 17, 10});
        setAction(tempo, WsAction::TapTempo);
        tempo->reloadAttributeDictionary();
        tempo->setCustomLabel("Tempo");
        for (const auto& text : {name, tempo}) {
            text->setShowTextFrame(false);
            // Only the tempo shows a caption; the name of the patch speaks for itself.
            text->setShowParameterName(text == tempo);
            text->setShowParameterValue(true);
        }
    }

    void addButtons()
    {
        const struct {
            const char* name;
            WsAction action;
            QColor color;
        } buttons[] = {{"Tap", WsAction::TapTempo, teal}, {"Click", WsAction::Metronome, teal},
            {"Previous", WsAction::PreviousPatch, blue}, {"Next", WsAction::NextPatch, blue}};
        // Two buttons make a row, and the second row lies lower. "Previous", i = 2, gets x = 67.3
        // and y = 43.5 - 12.2 = 31.3, directly under "Tap".
        for (int i = 0; i < 4; ++i) {
            addButton(buttons[i].name, {67.3 + 11.3 * (i % 2), 43.5 - 12.2 * (i / 2), 10, 8.2}, buttons[i].action,
                buttons[i].color);
        }
    }

    void addMeter()
    {
        const auto meter = addControl("Vertical Level Meter", {129, 30, 8, 54.5});
        map(*meter, concert(), levelOf(document.mixerModel()->masterChannel()));
        look(meter, green, "Out");
    }

    // ---- Patches ---------------------------------------------------------------------------------------------------

    struct Sound {
        const char* instrument;
        const char* label;
        QColor color;
        // Without limits a sound covers the full MIDI range. Split patches give the bass 0 to 51
        // and the right hand 52 to 127, so each note plays exactly one of them.
        int lowNote = 0, highNote = 127;
    };

    void addSounds()
    {
        const auto first = make<WsSet>(&document), second = make<WsSet>(&document);
        first->setName("First Set");
        second->setName("Second Set");
        document.concert()->addSet(first);
        document.concert()->addSet(second);

        // These three are used as they are in several patches. The right hand of a split patch is
        // spelled out anew instead, because it needs its own lowest note.
        const Sound piano {"Electric Piano", "Keys", blue}, pad {"Warm Pad", "Pad", violet},
            bass {"Finger Bass", "Bass", amber, 0, 51};
        add("Tine Piano", "C   G   Am   F", *first, {piano});
        add("Harbour Lights", "Dm   Bb   F   C", *first, {bass, {"Electric Piano", "Keys", blue, 52}});
        add("Slow Tide", "Em   C   G   D", *first, {piano, pad});
        add("Warm Strings", "F   Am   Bb   C", *second, {pad});
        add("Low Sun", "Am   F   C   G", *second, {bass, {"Warm Pad", "Pad", violet, 52}});
        add("Drum Kit", "Count four", *second, {{"Drum Kit", "Kit", red}});
        // The patches take faders 0 and 1 for themselves, which leaves 2 and 3 for the drums and
        // the master.
        addPads();
    }

    // Each sound can be sent to them.
    static constexpr int delay = 0, reverb = 1;  // buses
    void addEffects()
    {
        // The mix of both effects is at 1, the effect alone, because a send feeds them while the
        // channel itself carries the dry sound.
        addEffect("Delay", delay, "MDA Delay",
            {{"L Delay", 0.8}, {"R Delay", 0.27}, {"Feedback", 0.45}, {"Fb Tone", 0.35}, {"FX Mix", 1}});
        addEffect("Reverb", reverb, "MVerb", {{"Decay", 0.5}, {"Damping", 0.5}, {"Mix", 1}});
    }

    // A fader for each sound; the knobs shape the last one, which is played by the right hand.
    void add(const QString& name, const QString& text, WsAbstractFolder& set, std::initializer_list<Sound> sounds)
    {
        // The list must hold at least one sound, as the channel of the last one is used after the
        // loop. It should hold no more than two: a third would take fader 2, which addPads maps
        // for the whole concert.
        const auto patch = addPatch(name, set);
        document.setCurrentNode(patch);
        Channel last;
        int index = 0;
        for (const auto& sound : sounds) {
            // The channel that remains in last after the loop is the one the knobs will shape, so
            // the sound for the right hand has to be listed last.
            last = addInstrument(*patch, sound.instrument, sound.lowNote, sound.highNote);
            last->setColor(sound.color);
            // The send to the delay is made but starts at 0, so nothing is heard of it until the
            // "Delay" knob is turned up.
            send(last, delay, 0);
            send(last, reverb, 0.4F);
            const auto& fader = faders.at(index++);
            map(*fader, *patch, channelParameter(last, BaseplateParameter::Volume));
            look(fader, sound.color, sound.label);
        }
        // A single sound leaves fader 1 free. It then controls the expression of the same channel,
        // next to its volume on fader 0.
        if (sounds.size() == 1) {
            map(*faders.at(1), *patch, channelParameter(last, BaseplateParameter::Expression));
            look(faders.at(1), teal, "Swell");
        }
        // No knob carries this parameter, so it is set once here, directly in the sampler in slot
        // 0.
        PnStripSetParam(document.pelionDocument(), last->instID(), 0, kControlFilter, 1);
        // The position in the table is the number of the knob, from 0 to 4. "Attack" has to stay
        // third, because its second mapping below names knob 2 directly.
        constexpr std::array<std::pair<const char*, SamplerControl>, 5> shaped {
            {{"Cutoff", kControlCutoff}, {"Resonance", kControlResonance}, {"Attack", kControlEnv2Attack},
                {"Release", kControlEnv2Release}, {"Drive", kControlDrive}}};
        for (int i = 0; const auto& [label, control] : shaped) {
            map(*knobs.at(i), *patch,
                WsPlugInParameterMapping::parameterMappingWithChannelSlotParameterIndex(last, 0, control));
            look(knobs.at(i++), blue, label);
        }
        // The sampler sets both when the first one is moved, but only a mapping restores the second with its patch.
        patch->setMappingAtIndexForPluginIdentity(
            WsPlugInParameterMapping::parameterMappingWithChannelSlotParameterIndex(
                last, 0, kControlEnv2AttackVelocity),
            1, knobs.at(2)->identity());
        const std::pair<const char*, int32_t> mixed[] = {{"Delay", BaseplateParameter::SendVolume + delay},
            {"Reverb", BaseplateParameter::SendVolume + reverb}, {"Pan", BaseplateParameter::Pan}};
        // Counting goes on at 5, after the five knobs of the sampler, and the three entries fill
        // knobs 5 to 7, the last of the eight. Another entry in either table would need another
        // knob.
        for (int i = 5; const auto& [label, parameter] : mixed) {
            map(*knobs.at(i), *patch, channelParameter(last, parameter));
            look(knobs.at(i++), teal, label);
        }
        writeText(chords, text);
    }

    // Drums and master belong to no patch, so their faders are mapped on the concert and hold
    // their targets while sounds change.
    void addPads()
    {
        const auto drums = addDrums({91, 29});
        map(*faders.at(2), concert(), channelParameter(drums, BaseplateParameter::Volume));
        look(faders.at(2), red, "Drums");
        map(*faders.at(3), concert(),
            channelParameter(document.mixerModel()->masterChannel(), BaseplateParameter::Volume));
        look(faders.at(3), green, "Master");
    }

    // Both are filled in the constructor and read by position with at(), which requires the index
    // to exist.
    QList<Control> knobs, faders;
    std::shared_ptr<WsPTextPlugin> chords;
};

}  // namespace

void writeStageKeys(const QString& folder)
{
    // The temporary object builds the whole concert in its constructor, and its document lasts
    // until write has returned.
    StageKeys().write(
        folder, {"Keyboards", "Stage Keys", "Two sets of sounds for two hands, with a control for each."});
}
