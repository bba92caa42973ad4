/*
 * Lets an inspector read and change the selected node through properties. Getters look the node up
 * anew on each call and return a neutral value when there is none, or when it is not the patch or
 * concert they need. Many setters write to the node and then announce changes: one property, a
 * related group, or all of them, with the engine's configuration updated first where playing
 * depends on it. The menus of ports need deviceList() to run first, because it fills the map
 * between rows and ports that their getters and setters share.
 */
#include "corvina/Source/Patchlist/Inspectors/NodeAttributes.h"

#include <QMetaProperty>
#include <bit>

#include "corvina/Source/Controllers/Document/WsDocument.h"
#include "corvina/Source/Engine/WsCorvinaEngine.h"
#include "corvina/Source/Engine/WsMIDIPorts.h"
#include "corvina/Source/Patchlist/Models/WsConcert.h"
#include "corvina/Source/Patchlist/Models/WsPatch.h"
#include "corvina/Source/Patchlist/WsPatchListController.h"

// Takes the names from the meta-object, inherited properties included, so a property that is
// declared later is announced without a change here.
void NodeAttributes::reloadValues()
{
    for (int i = 0; i < staticMetaObject.propertyCount(); ++i)
        didChange(staticMetaObject.property(i).name());
}

WsNodes NodeAttributes::nodes() const { return m_patchList ? m_patchList->selectedNodes() : WsNodes(); }
// The cast gives null for a node of another kind, which the getters and setters below treat like
// no selection.
std::shared_ptr<WsPatch> NodeAttributes::patch() const { return std::dynamic_pointer_cast<WsPatch>(node()); }
std::shared_ptr<WsConcert> NodeAttributes::concert() const { return std::dynamic_pointer_cast<WsConcert>(node()); }

void NodeAttributes::updateConfiguration()
{
    const auto node = this->node();
    // The node, its document and the engine may each be missing. The values are announced in any
    // case, so that controls return to what is really stored.
    const auto engine = node && node->document() ? node->document()->corvinaEngine() : nullptr;
    if (engine)
        engine->updatePelionConfiguration(WsCorvinaConfiguration::Ordinary);
    reloadValues();
}

QString NodeAttributes::silenceNote() const
{
    const auto node = this->node();
    const auto isPlayed = [](const auto& channel) { return !channel->keyboards().isEmpty(); };
    // The note is for sets and the concert, and disappears as soon as one channel has a keyboard.
    // A node without channels gets it too, since any_of() is false for an empty list.
    if (!node || node->isPatch() || std::ranges::any_of(node->effectiveChannels(), isPlayed))
        return {};
    return tr("Your keys are silent here. To play, click a patch in the Patch List.");
}

QString NodeAttributes::effectsNote() const
{
    return tr("For reverb on all sounds, click an empty field under Inserts in the Output channel strip, then "
              "an effect under Reverb.");
}

// ---- Time ----------------------------------------------------------------------------------------------------------

float NodeAttributes::tempo() const
{
    const auto node = this->node();
    return node ? node->tempo() : 0;
}

void NodeAttributes::setTempo(float tempo)
{
    // Stands outside the test for a node, so that each willChange() has its didChange() even if
    // nothing is selected.
    willChange("tempo");
    if (const auto node = this->node())
        node->setTempo(tempo);
    didChange("tempo");
}

bool NodeAttributes::hasTempo() const
{
    const auto node = this->node();
    return node && node->hasTempo();
}

void NodeAttributes::setHasTempo(bool hasTempo)
{
    if (const auto node = this->node()) {
        // Begins with the tempo that is shown, which is that of the set or the concert.
        if (hasTempo && !node->hasTempo())
            node->setTempo(node->tempo());
        // Has to follow the copy. If the concert plays at 96, tempo() gives 96 for a patch without
        // a tempo of its own; once the flag is set, it could give an old value of the patch
        // instead.
        node->setHasTempo(hasTempo);
    }
    updateConfiguration();
}

int NodeAttributes::timeSignatureNumerator() const
{
    const auto node = this->node();
    return node ? node->timeSignature().numerator : 4;
}

void NodeAttributes::setTimeSignatureNumerator(int numerator)
{
    // The denominator is passed on in its stored form, an exponent of two, so it must not be taken
    // from timeSignatureDenominator().
    if (const auto node = this->node())
        node->setTimeSignature({numerator, node->timeSignature().denominator});
}

int NodeAttributes::timeSignatureDenominator() const
{
    const auto node = this->node();
    // meter() gives the denominator as it is written, such as 8, where the field in
    // timeSignature() holds the exponent 3.
    return node ? node->timeSignature().meter().denominator : 4;
}

void NodeAttributes::setTimeSignatureDenominator(int denominator)
{
    // Turns the denominator into its exponent of two: 8 has a bit width of 4, which gives 3. Other
    // numbers are rounded down, so 6 gives 2 and reads back as 4. Zero is refused because it would
    // give -1.
    if (const auto node = this->node(); node && denominator > 0)
        node->setTimeSignature({node->timeSignature().numerator, int(std::bit_width(unsigned(denominator))) - 1});
}

bool NodeAttributes::hasTimeSignature() const
{
    const auto node = this->node();
    return node && node->hasTimeSignature();
}

void NodeAttributes::setHasTimeSignature(bool hasTimeSignature)
{
    if (const auto node = this->node())
        node->setHasTimeSignature(hasTimeSignature);
    reloadValues();
}

// ---- A patch -------------------------------------------------------------------------------------------------------

bool NodeAttributes::hasDeferredPatchChange() const
{
    const auto patch = this->patch();
    return patch && patch->defersPatchChange();
}

void NodeAttributes::setHasDeferredPatchChange(bool isDeferred)
{
    if (const auto patch = this->patch())
        patch->setDefersPatchChange(isDeferred);
    updateConfiguration();
}

bool NodeAttributes::canDeferPatchChange() const
{
    const auto nodes = this->nodes();
    // Looks at the last selected node and its own channels, whatever its kind; one channel with
    // MIDI input is enough.
    return !nodes.isEmpty() && std::ranges::any_of(nodes.last()->channels(), &WsAbstractChannel::hasMIDIInput);
}

bool NodeAttributes::hasInstantlyKillsPatches() const
{
    const auto patch = this->patch();
    return patch && patch->instantlyKillsPatches();
}

void NodeAttributes::setHasInstantlyKillsPatches(bool kills)
{
    if (const auto patch = this->patch())
        patch->setInstantlyKillsPatches(kills);
    reloadValues();
}

// Used by both setters of the program change. The number and its switch can each create or end a
// duplicate, so all four properties are announced together, also when there is no patch and the
// control must go back.
void NodeAttributes::changeProgram(const std::function<void(WsPatch&)>& change)
{
    if (const auto patch = this->patch())
        change(*patch);
    for (const auto* key :
        {"programChange", "hasProgramChange", "duplicateProgramChange", "duplicateProgramChangeWarning"})
        didChange(key);
}

float NodeAttributes::programChange() const
{
    const auto patch = this->patch();
    return patch ? float(patch->patchChangeNumber()) : 0;
}

void NodeAttributes::setProgramChange(float number)
{
    // The fraction is cut off, not rounded: 5.9 becomes 5.
    changeProgram([&](WsPatch& patch) { patch.setPatchChangeNumber(int(number)); });
}

bool NodeAttributes::hasProgramChange() const
{
    const auto patch = this->patch();
    return patch && patch->hasProgramChange();
}

void NodeAttributes::setHasProgramChange(bool hasProgramChange)
{
    changeProgram([&](WsPatch& patch) { patch.setHasProgramChange(hasProgramChange); });
}

bool NodeAttributes::duplicateProgramChange() const
{
    const auto nodes = this->nodes();
    const auto patch = std::dynamic_pointer_cast<WsPatch>(nodes.isEmpty() ? nullptr : nodes.last());
    const auto* document = patch && patch->hasProgramChange() ? patch->document() : nullptr;
    // The count includes this patch, so 1 means that the number is unique and 2 that another patch
    // has it. A patch whose program change is off is never reported, as document is null then.
    return document && document->concert()->programChangeCount(patch->patchChangeNumber()) > 1;
}

QString NodeAttributes::duplicateProgramChangeWarning() const
{
    return duplicateProgramChange() ? tr("Another patch has the same program change number.") : QString();
}

QString NodeAttributes::imagePath() const
{
    const auto node = this->node();
    return node ? node->imagePath() : QString();
}

void NodeAttributes::setImagePath(const QString& path)
{
    if (const auto node = this->node())
        node->setImagePath(path);
    didChange("imagePath");
}

// ---- The concert ---------------------------------------------------------------------------------------------------

bool NodeAttributes::followMIDITempo() const
{
    const auto concert = this->concert();
    return concert && concert->followMIDITempo();
}

void NodeAttributes::setFollowMIDITempo(bool follows)
{
    if (const auto concert = this->concert())
        concert->setFollowMIDITempo(follows);
    reloadValues();
}

int NodeAttributes::panLaw() const
{
    const auto concert = this->concert();
    return concert ? concert->panLaw() : 0;
}

void NodeAttributes::setPanLaw(int panLaw)
{
    if (const auto concert = this->concert())
        concert->setPanLaw(panLaw);
}

// Builds the menu and, with it, the map from rows to ports. With two sources the rows are "None"
// 0, "All" 1, a separator 2 and the devices 3 and 4. The map is cleared first because devices come
// and go and rows would otherwise point to old ports.
QStringList NodeAttributes::deviceList()
{
    m_deviceMap.clear();
    QStringList titles;
    const auto add = [&](const QString& title, WsMIDIPortReference port) {
        // The size before appending is the row that the title is about to get, so these two lines
        // must keep their order.
        m_deviceMap[int(titles.size())] = WsMIDIPortToIndex(port);
        titles.append(title);
    };
    add(tr("None"), WsMIDIPortReference::none());
    add(tr("All"), WsMIDIPortReference::all());
    WsMIDIPortReference port;
    for (int32_t slot = 0; WsMIDIGetPortAtIndex(slot, &port); ++slot) {
        // Destinations cannot send program changes or clock to the program, and "All" already has
        // its row.
        if (!WsMIDIPortIsSource(port) || port == WsMIDIPortReference::all())
            continue;
        // True only before the first device, so the separator appears once, and not at all without
        // devices. It gets no entry in the map.
        if (titles.size() == 2)
            titles.append("-");
        add((WsMIDIPortIsOffline(port) ? "-" : "") + WsMIDIPortDisplayName(port), port);
    }
    return titles;
}

int NodeAttributes::programChangePortIndex() const
{
    const auto concert = this->concert();
    // Looks up the row by its port. A port that is not in the map, for instance because its device
    // is gone, shows as row 0, "None", while the concert keeps its setting.
    return concert ? m_deviceMap.key(WsMIDIPortToIndex(concert->programChangePort()), 0) : 0;
}

void NodeAttributes::setProgramChangePortIndex(int index)
{
    const auto concert = this->concert();
    // The separator and unknown rows are not in the map and leave the port as it is.
    if (concert && m_deviceMap.contains(index))
        concert->setProgramChangePort(WsMIDIPortFromIndex(m_deviceMap[index]));
    didChange("programChangeChannel");  // its menu is that of the port
}

WsMIDIPortReference NodeAttributes::programChangePort() const
{
    const auto concert = this->concert();
    return concert ? concert->programChangePort() : WsMIDIPortReference::none();
}

int NodeAttributes::programChangeChannel() const
{
    const auto concert = this->concert();
    return concert ? concert->programChangeChannel() : 0;
}

void NodeAttributes::setProgramChangeChannel(int channel)
{
    if (const auto concert = this->concert())
        concert->setProgramChangeChannel(channel);
    didChange("programChangeChannel");
}

int NodeAttributes::midiClockPortIndex() const
{
    const auto concert = this->concert();
    // Uses the same map as the program change port, so both menus must show the list that
    // deviceList() returned last.
    return concert ? m_deviceMap.key(WsMIDIPortToIndex(concert->midiClockPort()), 0) : 0;
}

void NodeAttributes::setMidiClockPortIndex(int index)
{
    const auto concert = this->concert();
    if (concert && m_deviceMap.contains(index))
        concert->setMidiClockPort(WsMIDIPortFromIndex(m_deviceMap[index]));
}
