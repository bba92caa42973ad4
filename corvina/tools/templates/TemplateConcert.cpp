/*
 * Builds a concert step by step in an empty document and saves it as a template. The constructor
 * opens the document; sounds are then added as channel strips to the concert or its patches,
 * controls are placed on the stage, and mappings tie the controls to strips or actions. A mapping
 * finds its control by identity, which addToStage() replaces, so a control has to be on the stage
 * before it is mapped. Looks and texts go to the current node, which has to be selected
 * beforehand.
 */
#include "corvina/tools/templates/TemplateConcert.h"

#include <QDir>
#include <QImage>
#include <QUuid>
#include <QtMath>
#include <functional>

#include "corvina/Source/Foundation/WsPluginIdentity.h"
#include "corvina/Source/Mappings/Actions/WsActionParameterMapping.h"
#include "corvina/Source/Mappings/Channel/WsBaseplateParameterMapping.h"
#include "corvina/Source/Mappings/Channel/WsDirectToChannelMIDIParameterMapping.h"
#include "corvina/Source/Mappings/Channel/WsLevelParameterMapping.h"
#include "corvina/Source/Mappings/WsHardwareSetup.h"
#include "corvina/Source/Mixer/Models/WsMixerModel.h"
#include "corvina/Source/Patchlist/Models/WsConcert.h"
#include "corvina/Source/Patchlist/Models/WsPatch.h"
#include "corvina/Source/Workspace/Controls/Decoration/WsPBackgroundPlugin.h"
#include "corvina/Source/Workspace/Controls/Decoration/WsPTextPlugin.h"
#include "corvina/Source/Workspace/Controls/Keyboard/WsPKBPlugin.h"
#include "corvina/Source/Workspace/Controls/Mixer/WsPMixerItem.h"
#include "corvina/Source/Workspace/Controls/Mixer/WsPMixerPlugin.h"
#include "corvina/Source/Workspace/Controls/Themes/WsPluginThemeEngine.h"
#include "corvina/Source/Workspace/Standard/Layout/LayoutPreview.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsShelfManager.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsStandardWorkspace.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsViewState.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsWorkspaceManager.h"
#include "pelionpro/core/PlugIns/PnPlugIn.h"
#include "pelionpro/core/PnApplication.h"
#include "pelionpro/core/Strips/PnStrip.h"
#include "platform/base/Bytes.h"
#include "platform/base/Clock.h"
#include "platform/base/Folders.h"
#include "platform/midi/Midi.h"
#include "platform/model/archives/PropertyList.h"

namespace {

constexpr uint32_t sampler = bytes::fourCC("SAM1");
constexpr int shelfRow = 14;
constexpr float shelfTilt = 36;  // degrees

// Goes through the catalogue in its order and returns the first match, or -1 if there is none.
int catalogueIndexOf(const std::function<bool(const PnPlugInRecord&)>& isWanted)
{
    for (int index = 0; index < PnPlugInCount(); ++index)
        if (isWanted(*PnPlugInRecordAt(index)))
            return index;
    return -1;
}

// The same in each build, so that patches of older concerts find their screen controls in new ones.
std::shared_ptr<WsPluginIdentity> identityOf(const QString& type, const QRectF& frame)
{
    // A version 5 UUID is a hash of this namespace and the text, so equal input gives an equal
    // identity in each run. A button at (100.2, 30) is hashed as "Button 100.2 30". Width and
    // height are left out: resizing a control keeps its identity, but moving it or changing the
    // namespace gives it a new one, and two controls of one type must not share a corner.
    const QUuid templates("3c1f5a52-7d1e-4a0b-9f3c-52d5c1b0a7e4");
    const auto place = QString("%1 %2 %3").arg(type).arg(frame.x()).arg(frame.y());
    return std::make_shared<WsPluginIdentity>(
        QUuid::createUuidV5(templates, place).toString(QUuid::WithoutBraces).toUpper());
}

// The sampler takes the instrument, and is saved with it, once it has been read.
void loadInstrument(WsDocument& document, WsAbstractChannel& channel, const QString& name)
{
    const auto path = (resourceFolder() / "Sampler/Sampler Instruments" / (name.toStdString() + ".ovt")).string();
    const auto project = document.pelionDocument();
    if (!channel.loadSettingFromFileForSlot(QString::fromStdString(path), 0))
        qFatal("There is no instrument %s.", path.c_str());
    // Loading only starts the work. The sampler reports the path of the new setting when it is
    // done, and until then the engine needs idle calls to get on with it. The limit is 3000 rounds
    // of 10 ms, so about 30 seconds plus the time of the idle calls.
    for (int i = 0; PnPlugInSettingPath(project, channel.instID(), 0) != path; ++i) {
        if (i == 3000)
            qFatal("The instrument %s cannot be read.", path.c_str());
        sleepMicroseconds(10'000);
        PnApplicationIdle(project);
    }
}

}  // namespace

TemplateConcert::TemplateConcert()
{
    document.openEmptyPelionDocument();
    document.documentDidBecomeMain();
    document.workspaceManager()->loadData();
}

WsStandardWorkspace& TemplateConcert::stage() const { return *document.workspaceManager()->standardWorkspace(); }
WsAbstractNode& TemplateConcert::concert() const { return *document.concert(); }

// ---- Sounds --------------------------------------------------------------------------------------------------------

std::shared_ptr<WsAbstractNode> TemplateConcert::addPatch(const QString& name, WsAbstractFolder& folder) const
{
    // The factory wants a document that can be changed, while this method is const, as are most
    // that add something.
    const auto patch = WsPatch::patchWithNameAndDocument(name, const_cast<WsDocument*>(&document));
    folder.addPatch(patch);
    return patch;
}

void TemplateConcert::putInstrumentInto(WsAbstractChannel& channel, const QString& instrument) const
{
    // The sampler has to be in slot 0 before the instrument is loaded, since loadInstrument()
    // addresses that slot.
    const int index = catalogueIndexOf([](const auto& plugIn) { return plugIn.typeCode == sampler; });
    if (!channel.setCurrentPlugInIndexForSlot(index, 0))
        qFatal("There is no sampler.");
    loadInstrument(const_cast<WsDocument&>(document), channel, instrument);
}

std::shared_ptr<WsAbstractChannel> TemplateConcert::addInstrument(
    WsAbstractNode& node, const QString& instrument, int lowNote, int highNote) const
{
    const auto channel = document.mixerModel()->createChannelWithType(WsChannelType::Instrument);
    node.addChannelInteractively(channel, false);
    putInstrumentInto(*channel, instrument);
    // The strip shows the instrument's name, but the name does not count as one that the user has
    // chosen; addEffect() passes true instead.
    channel->setNameIsCustom(instrument, false);
    // Both ends belong to the range. The defaults, 0 and 127, cover all MIDI notes; a split could
    // give one strip 0 to 59 and the next 60 to 127.
    channel->keyboardLayer()->setLowNote(lowNote);
    channel->keyboardLayer()->setHighNote(highNote);
    return channel;
}

void TemplateConcert::putEffectInto(WsAbstractChannel& channel, int slot, const QString& plugIn)
{
    // The name has to match the menu name exactly. LV2 effects are in the catalogue only after the
    // scan, which therefore has to be finished before a concert asks for them.
    const int index = catalogueIndexOf([&](const auto& known) { return known.menuName == plugIn.toStdString(); });
    if (index < 0 || !channel.setCurrentPlugInIndexForSlot(index, slot))
        qFatal("%s is not installed.", qPrintable(plugIn));
}

void TemplateConcert::putPlaybackInto(WsAbstractChannel& channel) const
{
    if (!channel.setCurrentPlugInIndexForSlot(
            catalogueIndexOf([](const auto& plugIn) { return plugIn.id == kPnPlayback; }), 0))
        qFatal("There is no Playback plug-in.");
}

TemplateConcert::Channel TemplateConcert::addPlayback(const QString& track) const
{
    const auto channel = document.mixerModel()->createChannelWithType(WsChannelType::Instrument);
    document.concert()->addChannelInteractively(channel, false);
    putPlaybackInto(*channel);
    const auto path = (resourceFolder() / "Backing Tracks" / (track.toStdString() + ".wav")).string();
    if (!channel->loadAudioFileAtPath(QString::fromStdString(path)))
        qFatal("%s cannot be played.", path.c_str());
    channel->setNameIsCustom(track, false);
    // Takes the strip off the keyboards, as in addDrums(), so that keys do not reach the player.
    channel->keyboardLayer()->setKeyboardIndex(-1);
    return channel;
}

std::shared_ptr<WsAbstractChannel> TemplateConcert::addEffect(
    const QString& name, int bus, const QString& plugIn, const QMap<QString, double>& parameters) const
{
    const auto project = document.pelionDocument();
    const auto channel = document.mixerModel()->createChannelWithType(WsChannelType::Aux);
    // The aux listens to this bus, and send() with the same number feeds it.
    channel->setInputIndexIsBus(bus, true);
    document.concert()->addChannelInteractively(channel, false);
    channel->setNameIsCustom(name, true);
    putEffectInto(*channel, 0, plugIn);
    // A copy from which each parameter is removed once it has been set. What is left at the end is
    // unknown to the plug-in, so a misspelt name stops the build instead of being ignored.
    auto missing = parameters;
    for (int i = 1; i < PnPlugInParamCount(project, channel->instID(), 0); ++i) {
        const auto parameter = PnPlugInParamRecord(project, channel->instID(), 0, i).value_or(PnParamRecord());
        const auto value = missing.find(QString::fromStdString(parameter.name));
        if (value == missing.end())
            continue;
        // The engine takes whole numbers from 0 to the parameter's limit. With a limit of 127, a
        // value of 0.5 becomes 63.5 and is rounded to 64.
        PnStripSetParam(project, channel->instID(), 0, i, qRound(*value * parameter.limit));
        missing.erase(value);
    }
    if (!missing.isEmpty())
        qFatal("%s has no %s.", qPrintable(plugIn), qPrintable(missing.firstKey()));
    return channel;
}

void TemplateConcert::send(const Channel& channel, int bus, float level)
{
    // The bus number is also the slot, so sends of one strip to different buses do not get in each
    // other's way. The destination is set first, and the level only if that has worked.
    if (!channel->setSendOutputIndexForSlot(bus, bus) || !channel->setSendVolumeForSlot(level, bus))
        qFatal("A send cannot be set.");
}

// ---- Screen controls -----------------------------------------------------------------------------------------------

std::shared_ptr<WsPKBPlugin> TemplateConcert::addKeyboard(double x)
{
    // Kept for addControl(), which puts controls on this shelf on request; so the keyboard has to
    // be added before any of them.
    m_shelf = stage().shelfManager()->createShelfAtRowWithRotation(shelfRow, qDegreesToRadians(shelfTilt));
    const QRectF frame(x, 1, 110.4, 18);
    const auto keyboard = WsPluginFactory::pluginWithRectInShelfStandardWorkspace<WsPKBPlugin>(frame, m_shelf, stage());
    // Key 21 is the lowest A of a piano, and 88 keys from there end at 108, its highest C.
    keyboard->setStartKey(21);
    keyboard->setKeyboardSize(88);
    addToStage(keyboard, "Keyboard", frame);
    const WsController anything(WsMIDIPortReference::all(), 0, 0, WsController::KeyboardRange);
    // Has to come after addToStage(), as the assignment is stored under the identity that the
    // keyboard has at this point.
    document.workspaceManager()->hardwareSetup()->setPluginIdentityForController(keyboard->identity(), anything);
    return keyboard;
}

void TemplateConcert::addPlate(const QRectF& frame) const
{
    const auto plate = WsPluginFactory::pluginWithRectInShelfStandardWorkspace<WsPBackgroundPlugin>(
        frame, stage().shelfManager()->backingShelf(), stage());
    addToStage(plate, "Plate", frame);
}

std::shared_ptr<WsPTextPlugin> TemplateConcert::addText(const QRectF& frame) const
{
    const auto text = WsPluginFactory::pluginWithRectInShelfStandardWorkspace<WsPTextPlugin>(
        frame, stage().shelfManager()->backingShelf(), stage());
    addToStage(text, "Text", frame);
    text->reloadAttributeDictionary();
    text->setBackgroundColor({0x12, 0x16, 0x1D});
    return text;
}

void TemplateConcert::writeText(const std::shared_ptr<WsPTextPlugin>& control, const QString& text)
{
    control->reloadAttributeDictionary();
    // Starts from the attributes the control already has, so that only the size of the letters
    // changes.
    auto style = control->textAttributes();
    style.font.setPointSize(40);
    control->setText(AttributedString::styled(text, style));
}

std::shared_ptr<WsPMixerPlugin> TemplateConcert::addControl(
    const QString& type, const QRectF& frame, bool isOnShelf) const
{
    // The theme decides which class stands for a type, so the same name can give a different
    // control in another theme.
    const auto* itemClass = document.workspaceManager()->themeEngine()->classInCurrentThemeForKey(type);
    if (!itemClass)
        qFatal("The theme has no %s.", qPrintable(type));
    // The tilted shelf exists only once addKeyboard() has run; controls for the backing shelf do
    // not depend on it.
    const auto control = WsPMixerItem::itemOfClass(itemClass)->pluginWithRectInShelfStandardWorkspace(
        frame, isOnShelf ? m_shelf : stage().shelfManager()->backingShelf(), stage());
    addToStage(control, type, frame);
    return control;
}

void TemplateConcert::addToStage(
    const std::shared_ptr<WsPluginFactory>& control, const QString& type, const QRectF& frame) const
{
    const auto identity = identityOf(type, frame);
    // The control comes to the stage under the identity it was created with. The workspace is then
    // told to replace that one wherever it has noted it, which needs the old value, so the
    // control's own identity is set last.
    stage().addViewItems({control});
    document.workspaceManager()->transformIdentitiesWithDictionary({{control->identity(), identity}});
    control->setIdentity(identity);  // a plate has kept its former one
}

void TemplateConcert::map(
    const WsPluginFactory& control, WsAbstractNode& node, const std::shared_ptr<WsMapping>& mapping)
{
    // Index 0 is the only one used here, so a control has one mapping per node, and a second call
    // for the same node replaces the first.
    node.setMappingAtIndexForPluginIdentity(mapping, 0, control.identity());
}

void TemplateConcert::setAction(const Control& control, WsAction action)
{
    // Mapped at the concert, so that the button does the same in each patch that has no mapping of
    // its own.
    map(*control, concert(),
        WsActionParameterMapping::actionMappingWithIndexReferenceDocument(int32_t(action), {}, &document));
}

void TemplateConcert::addButton(const char* label, const QRectF& frame, WsAction action, const QColor& color)
{
    const auto button = addControl("Button", frame);
    setAction(button, action);
    // The action goes to the concert in any case, but colour and label go to the current node. To
    // have them in all patches, select the concert before adding buttons.
    showOnlyName(button);
    look(button, color, label);
}

std::shared_ptr<WsMapping> TemplateConcert::channelParameter(const Channel& channel, int32_t parameter)
{
    return WsBaseplateParameterMapping::mappingWithChannelParameterIndex(channel, parameter);
}

std::shared_ptr<WsMapping> TemplateConcert::levelOf(const Channel& channel)
{
    return WsLevelParameterMapping::levelMappingWithChannelParameterIndex(channel, WsLevelParameterMapping::Output);
}

void TemplateConcert::look(const Control& control, const QColor& color, const QString& label)
{
    control->reloadAttributeDictionary();
    control->setObjectColor(color);
    // Without this, the control would keep the colour of its theme.
    control->setOverrideObjectColor(true);
    // An empty label leaves the present one as it is, so that a call can change just the colour.
    if (!label.isEmpty())
        control->setCustomLabel(label);
}

void TemplateConcert::showOnlyName(const Control& control) const
{
    constexpr float lineHeight = 2.6F;  // in blocks
    control->setShowParameterName(true);
    control->setShowParameterValue(false);
    // Converts blocks to the units of the view: with blocks of 10 units, the label is placed at
    // 26.
    control->setLabelLocation(lineHeight * document.workspaceManager()->viewState()->buildingBlockSize());
}

TemplateConcert::Channel TemplateConcert::addDrums(const QPointF& plate)
{
    using namespace lights;
    constexpr int drumChannel = 10;
    // The order sets the places: the first four entries form the upper row, the others the lower
    // one. The loop below counts to 8 and has to be changed along with this list.
    const struct {
        const char* name;
        uint8_t note;
        QColor color;
    } pads[] = {{"Crash", 49, violet}, {"Ride", 51, violet}, {"Shaker", 70, violet}, {"Bell", 56, violet},
        {"Kick", 36, red}, {"Snare", 38, red}, {"Clap", 39, red}, {"Hat", 42, red}};

    // look() applies to the current node, and the pads should look the same in all patches. The
    // concert is still selected when this method returns.
    document.setCurrentNode(document.concert());
    const auto drums = addInstrument(concert(), "Drum Kit");
    drums->keyboardLayer()->setKeyboardIndex(-1);
    addPlate({plate, QSizeF(36, 25.5)});
    for (int i = 0; i < 8; ++i) {
        // Measured from the lower left corner of the plate. Pad 0 is at (1.4, 13.2); pad 5 is in
        // column 1 of the lower row, at (9.9, 1.2). Steps of 8.5 and 12 leave gaps of 0.6 and 1.3
        // between pads of 7.9 by 10.7.
        const QPointF place(1.4 + 8.5 * (i % 4), 13.2 - 12 * (i / 4));
        const auto pad = addControl("Drum Pad", {plate + place, QSizeF(7.9, 10.7)});
        map(*pad, concert(),
            WsDirectToChannelMIDIParameterMapping::midiMappingWithChannelStatusData(drums, midi::NoteOn, pads[i].note));
        // A pad is played by its note, also with the mouse. On the channel of drums, no key plays it.
        document.workspaceManager()->hardwareSetup()->setPluginIdentityForController(pad->identity(),
            WsController::controllerWithNote(WsMIDIPortReference::all(), drumChannel, pads[i].note, 0));
        showOnlyName(pad);
        look(pad, pads[i].color, pads[i].name);
    }
    return drums;
}

// ---- Writing -------------------------------------------------------------------------------------------------------

void TemplateConcert::save(const QString& path)
{
    auto& concert = *document.concert();
    concert.resetCurrentPatchNumbers();
    concert.reorderPatchChangeNumbers();
    document.setCurrentNode(concert.getPatchAtIndex(0));
    document.setDocValueForKey(370.0, "right view size");  // five channel strips, so that the outputs are in sight
    // The category's folder may not exist yet, as the first concert of a category creates it.
    QDir().mkpath(QFileInfo(path).path());
    DocumentError error;
    if (!document.saveToURLForSaveOperation(path, WsDocument::SaveOperation::SaveTo, &error))
        qFatal("%s %s", qUtf8Printable(error.message), qUtf8Printable(error.suggestion));
}

void TemplateConcert::write(const QString& folder, const Description& description)
{
    const QString path = folder + '/' + description.category + '/' + description.name + ".concert";
    // A saved concert is a folder, and the picture and the description are put into it, so saving
    // has to come first.
    save(path);
    // A picture that is absent or cannot be read gives a null image and is skipped without a
    // message. It is looked up by name, not by title.
    if (const QImage picture(pictures + '/' + description.name + ".png"); !picture.isNull()) {
        QFile preview(path + "/workspace.layout/layoutPreview.jp2");
        if (!preview.open(QIODevice::WriteOnly) || preview.write(encodeLayoutPreview(picture)) <= 0)
            qFatal("The picture of %s cannot be written.", qPrintable(path));
    }
    // The title changes only what the chooser shows. With the name "Keyboard" and the title "Two
    // Sounds", the file is still Keyboard.concert.
    const QVariantMap texts {{"Name", description.title.isEmpty() ? description.name : description.title},
        {"Description", description.text}};
    QFile file(path + "/template.plist");
    if (!file.open(QIODevice::WriteOnly)
        || file.write(writePropertyList(QVariantMap {{"_LOCALIZABLE_", texts}}, PropertyListFormat::Xml)) <= 0)
        qFatal("The description of %s cannot be written.", qPrintable(path));
}
