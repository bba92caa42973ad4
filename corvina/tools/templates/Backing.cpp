/*
 * Builds a single concert around a recording and saves it as a template. The constructor of
 * Backing does the building, so writeBacking needs only a finished object to call write on.
 * Waveform, lists, transport and most faders are mapped on the concert and keep their targets when
 * the patch changes, while the "Keys" fader and its meter are mapped again by each patch to its
 * own instrument. The members track and chords are filled by addTrack and addHead and read by
 * later steps, which fixes the order of those calls.
 */
#include "corvina/tools/templates/Backing.h"

#include "corvina/Source/Mappings/Actions/WsAction.h"
#include "corvina/Source/Mappings/Channel/WsPlugInParameterMapping.h"
#include "corvina/Source/Mappings/Lists/WsConcertListMapping.h"
#include "corvina/Source/Mappings/Lists/WsLoopRegionListMapping.h"
#include "corvina/Source/Mappings/Lists/WsLooperDataMapping.h"
#include "corvina/Source/Mixer/Models/ChannelParameters.h"
#include "corvina/Source/Mixer/Models/WsMixerModel.h"
#include "corvina/Source/Patchlist/Models/WsConcert.h"
#include "corvina/Source/Workspace/Controls/Decoration/WsPTextPlugin.h"
#include "corvina/Source/Workspace/Controls/Mixer/WsPMixerPlugin.h"
#include "corvina/Source/Workspace/Controls/Selector/WsPSSPlugin.h"
#include "corvina/Source/Workspace/Controls/Waveform/WsPLooperPlugin.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsShelfManager.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsStandardWorkspace.h"
#include "corvina/tools/templates/TemplateConcert.h"
#include "frameworks/KxDSP/Loops/Playback.h"
#include "platform/base/Folders.h"

namespace {

using namespace lights;

struct Backing : TemplateConcert {
    Backing()
    {
        addKeyboard();
        // The concert is the current node while the common controls are made; addPatches later
        // moves on to each patch in turn.
        document.setCurrentNode(document.concert());
        concert().setHasTempo(true);
        concert().setTempo(96);
        // This comes first because the transport buttons and the "Track" fader need the channel
        // that it stores in track.
        addTrack();
        addHead();
        addTransport();
        const auto drums = addDrums({65, 29});
        addPlate({102, 29, 36, 25.5});
        addFader(0, "Track", teal, track);
        // No channel is passed, so the fader starts without a mapping. It is kept for addPatches,
        // which maps it for each patch.
        const auto keys = addFader(1, "Keys", blue);
        addFader(2, "Pads", red, drums);
        addFader(3, "Main", green, document.mixerModel()->masterChannel());
        addPatches(keys);
    }

    // Serves both the parts of the recording and the list of patches, whose mappings have
    // different types; hence the template. The mapping is placed on the concert, so the list stays
    // the same across patches.
    template <typename List>
    void addList(const QRectF& frame, int numRows, const std::shared_ptr<List>& mapping)
    {
        const auto selector = WsPluginFactory::pluginWithRectInShelfStandardWorkspace<WsPSSPlugin>(
            frame, stage().shelfManager()->backingShelf(), stage());
        addToStage(selector, "Selector", frame);
        selector->setItemsToDisplay(numRows);
        selector->setSongDisplayMode(0);
        map(*selector, concert(), mapping);
    }

    // The recording plays on while patches change. Its parts are the markers of the file.
    void addTrack()
    {
        track = addPlayback("Late Ferry");
        // The waveform ends at 2 + 107 = 109 and the list of parts starts at 110, which leaves a
        // gap of one block; the list then ends at 138.
        const QRectF frame(2, 55.5, 107, 19.5);
        const auto waveform = WsPluginFactory::pluginWithRectInShelfStandardWorkspace<WsPLooperPlugin>(
            frame, stage().shelfManager()->backingShelf(), stage());
        addToStage(waveform, "Waveform", frame);
        map(*waveform, concert(), WsLooperDataMapping::mappingWithChannelSlot(track, 0));
        waveform->reloadAttributeDictionary();
        // QColor::darker(170) divides the brightness of the colour by 1.7.
        waveform->setObjectColor(teal.darker(170));  // a large surface, which is not to outshine the rest
        waveform->setOverrideObjectColor(true);
        addList({110, 55.5, 28, 19.5}, 4, WsLoopRegionListMapping::mappingWithChannelSlot(track, 0));
    }

    void addHead()
    {
        const auto name = addControl("Parameter Text", {2, 76, 45, 10});
        setAction(name, WsAction::CurrentPatch);
        const auto tempo = addControl("Parameter Text", {92, 76, 20, 10});
        setAction(tempo, WsAction::TapTempo);
        tempo->setCustomLabel("Tempo");
        const auto time = addControl("Parameter Text", {114, 76, 24, 10});
        setAction(time, WsAction::CurrentTime);
        time->setCustomLabel("Clock");
        // The comparison with name is false for the patch's name alone, so that field shows its
        // value without a caption, while the other two keep "Tempo" and "Clock" beside theirs.
        for (const auto& text : {name, tempo, time}) {
            text->setShowTextFrame(false);
            text->setShowParameterName(text != name);
            text->setShowParameterValue(true);
        }
        addList({2, 29, 26, 25.5}, 5, WsConcertListMapping::mappingWithEngine(document.corvinaEngine()));
        // Only the empty field is made here; addPatches writes the chords into it for each patch.
        chords = addText({48, 76, 43, 9.5});
        // Beside the keyboard. They can learn a pedal, which the list cannot.
        addButton("Previous", {2.2, 15.5, 10.2, 8.2}, WsAction::PreviousPatch, blue);
        addButton("Next", {2.2, 4, 10.2, 8.2}, WsAction::NextPatch, blue);
    }

    void addTransport()
    {
        addPlate({29, 29, 35, 25.5});
        const struct {
            const char* name;
            int32_t parameter;
            QColor color;
        } buttons[] = {{"Play", Playback::Play, green}, {"To Start", Playback::ReturnToStart, teal},
            {"Cycle", Playback::Cycle, amber}, {"Count In", Playback::CountIn, amber},
            {"Part -", Playback::PreviousMarker, teal}, {"Part +", Playback::NextMarker, teal}};
        // The count must match the table above. Three buttons make a row and y grows upwards, so
        // the second row lies below the first: "Part -", i = 4, gets x = 30.3 + 11.2 = 41.5 and y
        // = 43.5 - 12.2 = 31.3.
        for (int i = 0; i < 6; ++i) {
            const auto button = addControl("Button", {30.3 + 11.2 * (i % 3), 43.5 - 12.2 * (i / 3), 10, 8.2});
            // The buttons act on parameters of the player in slot 0 of the track, and through the
            // concert, so they work whichever patch is chosen.
            map(*button, concert(),
                WsPlugInParameterMapping::parameterMappingWithChannelSlotParameterIndex(
                    track, 0, buttons[i].parameter));
            showOnlyName(button);
            look(button, buttons[i].color, buttons[i].name);
        }
    }

    // With a meter beside it. Without a channel, each patch maps both.
    struct Fader {
        Control fader, meter;
    };
    Fader addFader(int column, const QString& label, const QColor& color, const Channel& channel = {})
    {
        // Four columns fit on the plate, which ends at 138: in column 3 the fader starts at 102.7
        // + 26.1 = 128.8 and its meter ends at 137.3. A fifth would need a wider plate.
        const double x = 102.7 + 8.7 * column;
        const Fader both {addControl("Vertical Fader", {x, 30.2, 6.2, 23.2}),
            addControl("Vertical Level Meter", {x + 6.3, 35, 2.2, 18.4})};
        both.meter->setShowParameterName(false);
        both.meter->setShowParameterValue(false);
        look(both.fader, color, label);
        look(both.meter, color);
        if (channel)
            mapFader(both, concert(), channel);
        return both;
    }
    // The node decides how far the mapping reaches: the concert for a channel that belongs to no
    // patch, or a patch for its own instrument. Fader and meter are mapped together so that they
    // cannot end up on different channels.
    static void mapFader(const Fader& both, WsAbstractNode& node, const Channel& channel)
    {
        map(*both.fader, node, channelParameter(channel, BaseplateParameter::Volume));
        map(*both.meter, node, levelOf(channel));
    }

    // The patches share one fader and one meter, and each maps them to the channel that it has
    // just received.
    void addPatches(const Fader& keys)
    {
        const std::pair<const char*, const char*> patches[] = {
            {"Piano", "Electric Piano"}, {"Strings", "Warm Pad"}, {"Bass", "Finger Bass"}};
        for (const auto& [name, instrument] : patches) {
            const auto patch = addPatch(name, *document.concert());
            // Neither look nor writeText is told which patch it is for, so the patch is made the
            // current node before they are called.
            document.setCurrentNode(patch);
            const auto channel = addInstrument(*patch, instrument);
            channel->setColor(blue);
            mapFader(keys, *patch, channel);
            look(keys.fader, blue, "Keys");
            look(keys.meter, blue);
            writeText(chords, "Dm   Bb   F   C");
        }
    }

    Channel track;
    std::shared_ptr<WsPTextPlugin> chords;
};

}  // namespace

void writeBacking(const QString& folder)
{
    Backing().write(
        folder, {"Playing Along", "Backing", "A recording with its parts, and sounds, pads and faders to play along."});
}
