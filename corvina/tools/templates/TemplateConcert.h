// Creates a concert that comes with the program. Runs during the build; any failure ends it with a message.
//
//     TemplateConcert concert;
//     concert.addKeyboard();
//     const auto patch = concert.addPatch("Slow Tide", *concert.document.concert());
//     concert.addInstrument(patch, "Warm Pad");
//     concert.write(folder, {.category = "Keyboards", .name = "Stage Keys", .text = "…"});
#pragma once

#include <QColor>
#include <QMap>
#include <QPointF>
#include <QRectF>
#include <memory>

#include "corvina/Source/Controllers/Document/WsDocument.h"

class WsAbstractChannel;
class WsAbstractFolder;
class WsAbstractNode;
class WsMapping;
class WsPKBPlugin;
class WsPMixerPlugin;
class WsPTextPlugin;
class WsPluginFactory;
class WsShelf;
class WsStandardWorkspace;

enum class WsAction : int32_t;

// Controls that belong together have the same colour.
namespace lights {

inline const QColor blue(0x5F, 0xB4, 0xEE), amber(0xF2, 0xB5, 0x44), green(0x7E, 0xD5, 0x6F), red(0xF0, 0x65, 0x5F),
    violet(0xB9, 0x8A, 0xF0), teal(0x56, 0xD1, 0xC4);

}  // namespace lights

struct TemplateConcert {
    using Control = std::shared_ptr<WsPMixerPlugin>;
    using Channel = std::shared_ptr<WsAbstractChannel>;

    // The folder with the pictures for the template chooser: PNG files with the names of the concerts. Concerts without
    // one get a document icon.
    static inline QString pictures;

    // The concert's entry in the template chooser.
    struct Description {
        QString category;
        QString name;
        QString text;
        QString title = {};  // empty: the name, which is also the file's
    };

    TemplateConcert();

    WsStandardWorkspace& stage() const;
    WsAbstractNode& concert() const;

    std::shared_ptr<WsAbstractNode> addPatch(const QString& name, WsAbstractFolder& folder) const;
    // Inserts a sampler with the instrument of this name.
    void putInstrumentInto(WsAbstractChannel& channel, const QString& instrument) const;
    // Adds a strip with a sampler and the instrument of this name, played by these keys.
    std::shared_ptr<WsAbstractChannel> addInstrument(
        WsAbstractNode& node, const QString& instrument, int lowNote = 0, int highNote = 127) const;

    static void putEffectInto(WsAbstractChannel& channel, int slot, const QString& plugIn);
    void putPlaybackInto(WsAbstractChannel& channel) const;
    // Adds a strip to the concert that plays the backing track of this name.
    Channel addPlayback(const QString& track) const;

    // Adds an aux to the concert that receives the bus, with an LV2 effect. Parameters range from 0 to 1.
    std::shared_ptr<WsAbstractChannel> addEffect(
        const QString& name, int bus, const QString& plugIn, const QMap<QString, double>& parameters) const;
    // Sends the channel to the bus, with the send of the same number.
    static void send(const Channel& channel, int bus, float level);

    // Adds the tilted shelf at the front, with a keyboard for all ports and channels.
    std::shared_ptr<WsPKBPlugin> addKeyboard(double x = 14.8);
    // Frames are in blocks of the stage, from its lower left corner. `type` is the name of a mixer control in the
    // theme.
    void addPlate(const QRectF& frame) const;
    // A field for chords or lyrics, of which each patch has its own.
    std::shared_ptr<WsPTextPlugin> addText(const QRectF& frame) const;
    // For the current node, in letters that can be read from a metre.
    static void writeText(const std::shared_ptr<WsPTextPlugin>& control, const QString& text);
    std::shared_ptr<WsPMixerPlugin> addControl(const QString& type, const QRectF& frame, bool isOnShelf = false) const;
    // Every control has to come to the stage in this way. `type` and place tell it apart from all others.
    void addToStage(const std::shared_ptr<WsPluginFactory>& control, const QString& type, const QRectF& frame) const;
    // Applies to the node, and to all nodes below it without a mapping of their own.
    static void map(const WsPluginFactory& control, WsAbstractNode& node, const std::shared_ptr<WsMapping>& mapping);
    void setAction(const Control& control, WsAction action);
    void addButton(const char* label, const QRectF& frame, WsAction action, const QColor& color);
    static std::shared_ptr<WsMapping> channelParameter(const Channel& channel, int32_t parameter);
    static std::shared_ptr<WsMapping> levelOf(const Channel& channel);

    // Applies to the current node and all nodes below it.
    static void look(const Control& control, const QColor& color, const QString& label = {});
    // Shows one line of text instead of two.
    void showOnlyName(const Control& control) const;
    // Adds a drum kit to the concert, and a plate with eight pads that play it; keyboards do not.
    Channel addDrums(const QPointF& plate);

    // Selects the first patch before saving.
    void save(const QString& path);
    // Saves a template, with its entry for the template chooser, below `folder`.
    void write(const QString& folder, const Description& description);

    WsDocument document;

private:
    std::shared_ptr<WsShelf> m_shelf;
};
