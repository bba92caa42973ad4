/*
 * Fills a concert with any number of similar patches and saves it under the given path. The
 * constructor first makes what the patches share, namely the two effect buses and a grid of screen
 * controls, and then adds the patches one by one, opening a new set whenever the last is full.
 * Names, instruments, effects and places in the grid are worked out from the patch's number alone,
 * so the same count gives the same arrangement. The member shared carries one channel over from
 * patch to patch, so they must be added in ascending order.
 */
#include "corvina/tools/templates/LargeConcert.h"

#include "corvina/Source/Mappings/Actions/WsAction.h"
#include "corvina/Source/Mappings/Channel/WsPlugInParameterMapping.h"
#include "corvina/Source/Mappings/Lists/WsConcertListMapping.h"
#include "corvina/Source/Mappings/WsHardwareSetup.h"
#include "corvina/Source/Mixer/Models/ChannelParameters.h"
#include "corvina/Source/Mixer/Models/WsChannelAlias.h"
#include "corvina/Source/Mixer/Models/WsMixerModel.h"
#include "corvina/Source/Patchlist/Models/WsConcert.h"
#include "corvina/Source/Patchlist/Models/WsSet.h"
#include "corvina/Source/Workspace/Controls/Mixer/WsPMixerPlugin.h"
#include "corvina/Source/Workspace/Controls/Selector/WsPSSPlugin.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsShelfManager.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsStandardWorkspace.h"
#include "corvina/tools/templates/TemplateConcert.h"
#include "kxaudioengine/Sampler/Controls/SamplerControls.h"

namespace {

using namespace lights;

constexpr int delay = 0, reverb = 1;  // buses
constexpr int patchesInSet = 25;

struct LargeConcert : TemplateConcert {
    explicit LargeConcert(int numPatches)
    {
        addKeyboard(18);
        document.setCurrentNode(document.concert());
        addHead();
        // The buses have to exist before the first patch, since each patch sends its instrument to
        // both.
        addEffect("Delay", delay, "MDA Delay", {{"FX Mix", 1}});
        addEffect("Reverb", reverb, "MDA Ambience", {{"Mix", 1}});
        // Four rows of 23 make 92 controls, appended row by row, so a control's index is 23 * row
        // + column. The last column ends at 32 + 4.6 * 22 + 4.4 = 137.6 and the top row at 74.9,
        // just below the head at 76.
        for (int row = 0; row < 4; ++row) {
            constexpr const char* types[] = {"Vertical Fader", "Directional Knob", "Button", "Directional Knob"};
            for (int column = 0; column < 23; ++column)
                controls.append(addControl(types[row], {32 + 4.6 * column, 22 + 13.3 * row, 4.4, 13}));
        }
        std::shared_ptr<WsSet> set;
        for (int i = 0; i < numPatches; ++i) {
            // This holds for i = 0, so there is a set before the first patch needs one. With 60
            // patches, sets start at 0, 25 and 50, and the last holds ten; the one started at 25
            // is called "Set 2", from 25 / 25 + 1.
            if (i % patchesInSet == 0) {
                set = make<WsSet>(&document);
                set->setName(QString("Set %1").arg(i / patchesInSet + 1));
                document.concert()->addSet(set);
            }
            addPatchWithSounds(i, *set);
        }
    }

    // The list of patches, the current one's name, and buttons for both hands and a controller.
    void addHead()
    {
        const QRectF place(2, 22, 29, 63.5);
        const auto selector = WsPluginFactory::pluginWithRectInShelfStandardWorkspace<WsPSSPlugin>(
            place, stage().shelfManager()->backingShelf(), stage());
        addToStage(selector, "Selector", place);
        map(*selector, concert(), WsConcertListMapping::mappingWithEngine(document.corvinaEngine()));
        const auto name = addControl("Parameter Text", {33, 76, 62, 10});
        setAction(name, WsAction::CurrentPatch);
        const auto tempo = addControl("Parameter Text", {96, 76, 17, 10});
        setAction(tempo, WsAction::TapTempo);
        for (const auto& text : {name, tempo})
            text->setShowParameterValue(true);
        const std::tuple<const char*, WsAction, int32_t> buttons[] = {
            {"Previous", WsAction::PreviousPatch, previousController}, {"Next", WsAction::NextPatch, nextController}};
        for (int i = 0; const auto& [label, action, controller] : buttons) {
            // The counter moves on within this expression, which puts "Previous" at 114 and "Next"
            // at 122.
            const auto button = addControl("Button", {114.0 + 8 * i++, 76, 7, 10});
            // Two links make a button work from outside: this one ties the MIDI controller to the
            // button by its identity, and the action set below ties the button to the change of
            // patch.
            document.workspaceManager()->hardwareSetup()->setPluginIdentityForController(
                button->identity(), WsController(WsMIDIPortReference::all(), 0, controller, WsController::ButtonMomentary));
            setAction(button, action);
            look(button, blue, label);
        }
        const auto meter = addControl("Vertical Level Meter", {131, 76, 6, 10});
        map(*meter, concert(), levelOf(document.mixerModel()->masterChannel()));
    }

    // Instruments take turns by number % 4, while names count from 1: number 5 gives 5 % 4 = 1 and
    // so "Warm Pad 6".
    void addPatchWithSounds(int number, WsAbstractFolder& set)
    {
        constexpr const char* instruments[] = {"Electric Piano", "Warm Pad", "Finger Bass", "Drum Kit"};
        const QString instrument = instruments[number % 4];
        const auto patch = addPatch(QString("%1 %2").arg(instrument).arg(number + 1), set);
        document.setCurrentNode(patch);
        // Only the very first patch finds shared empty and gets the whole keyboard. The others
        // leave the notes below 52 to the alias, which ends at 51, so the two do not overlap.
        const auto channel = addInstrument(*patch, instrument, shared ? 52 : 0);
        putEffectInto(*channel, 1, "Channel EQ");
        // Odd numbers get the overdrive and even ones the Leslie, so neighbouring patches differ
        // in their effects as well as in their instruments.
        putEffectInto(*channel, 2, number % 2 ? "MDA Overdrive" : "MDA Leslie");
        for (const int effect : {delay, reverb})
            send(channel, effect, 0.25F);
        if (shared) {
            const auto alias = WsChannelAlias::aliasOfChannel(shared);
            patch->addChannelInteractively(alias, false);
            alias->keyboardLayer()->setHighNote(51);
        }
        // This comes after the alias has been made, so a patch never aliases its own channel.
        // Patch 25, the first of the second set, therefore still borrows from patch 0, and patches
        // 26 to 50 borrow from patch 25.
        if (number % patchesInSet == 0)
            shared = channel;
        mapControls(number, *patch, channel);
    }

    // Eight for each patch, in other places each time.
    void mapControls(int number, WsAbstractNode& patch, const Channel& channel)
    {
        // The sends to the buses follow one another, so the bus number is added to the parameter
        // of the first send.
        const std::pair<const char*, std::shared_ptr<WsMapping>> mappings[] = {
            {"Volume", channelParameter(channel, BaseplateParameter::Volume)},
            {"Pan", channelParameter(channel, BaseplateParameter::Pan)},
            {"Delay", channelParameter(channel, BaseplateParameter::SendVolume + delay)},
            {"Reverb", channelParameter(channel, BaseplateParameter::SendVolume + reverb)},
            {"Cutoff", plugInParameter(channel, kControlCutoff)},
            {"Resonance", plugInParameter(channel, kControlResonance)},
            {"Attack", plugInParameter(channel, kControlEnv2Attack)},
            {"Release", plugInParameter(channel, kControlEnv2Release)},
        };
        // Each patch starts eight controls after the previous one and wraps round at the end of
        // the grid: patch 11 starts at 88, takes 88 to 91 and goes on with 0 to 3. As there are
        // more than eight controls, no patch uses one twice.
        for (int i = number * int(std::size(mappings)); const auto& [label, mapping] : mappings) {
            const auto& control = controls.at(i++ % controls.size());
            map(*control, patch, mapping);
            look(control, teal, label);
        }
    }
    static std::shared_ptr<WsMapping> plugInParameter(const Channel& channel, int32_t parameter)
    {
        return WsPlugInParameterMapping::parameterMappingWithChannelSlotParameterIndex(channel, 0, parameter);
    }

    // The MIDI standard leaves both controller numbers undefined.
    static constexpr int32_t previousController = 102, nextController = 103;
    QList<Control> controls;
    Channel shared;  // the first of the set
};

}  // namespace

void writeLargeConcert(const QString& path, int numPatches)
{
    LargeConcert(numPatches).save(path);
}
