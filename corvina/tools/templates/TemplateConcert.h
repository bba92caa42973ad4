// A concert that comes with the program, while the build writes it. Whatever fails ends the build with a message.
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
class WsPluginFactory;
class WsShelf;
class WsStandardWorkspace;

enum class WsAction : int32_t;

// A colour says what a control belongs to.
namespace lights {

inline const QColor blue(0x5F, 0xB4, 0xEE), amber(0xF2, 0xB5, 0x44), green(0x7E, 0xD5, 0x6F), red(0xF0, 0x65, 0x5F),
    violet(0xB9, 0x8A, 0xF0), teal(0x56, 0xD1, 0xC4);

}  // namespace lights

struct TemplateConcert {
    using Control = std::shared_ptr<WsPMixerPlugin>;
    using Channel = std::shared_ptr<WsAbstractChannel>;

    // Where the template chooser's pictures lie: PNG files with the names of the concerts. One without shows a
    // document.
    static inline QString pictures;

    // What the template chooser says of it.
    struct Description {
        QString category;
        QString name;
        QString text;
    };

    TemplateConcert();

    WsStandardWorkspace& stage() const;
    WsAbstractNode& concert() const;

    std::shared_ptr<WsAbstractNode> addPatch(const QString& name, WsAbstractFolder& folder) const;
    // The sampler, which plays the instrument of that name.
    void putInstrumentInto(WsAbstractChannel& channel, const QString& instrument) const;
    // A strip whose sampler plays the instrument of that name, on these keys.
    std::shared_ptr<WsAbstractChannel> addInstrument(
        WsAbstractNode& node, const QString& instrument, int lowNote = 0, int highNote = 127) const;

    static void putEffectInto(WsAbstractChannel& channel, int slot, const QString& plugIn);
    void putPlaybackInto(WsAbstractChannel& channel) const;
    // A strip of the concert that plays the backing track of that name.
    Channel addPlayback(const QString& track) const;

    // An aux of the concert that hears the bus, with an effect of another maker and its parameters from 0 to 1.
    std::shared_ptr<WsAbstractChannel> addEffect(
        const QString& name, int bus, const QString& plugIn, const QMap<QString, double>& parameters) const;

    // The tilted shelf at the front, with a piano's keys for all ports and channels.
    std::shared_ptr<WsPKBPlugin> addKeyboard(double x = 14.8);
    // Frames are in the stage's blocks, from the lower left corner. Mixer controls are named as in the theme.
    void addPlate(const QRectF& frame) const;
    std::shared_ptr<WsPMixerPlugin> addControl(const QString& type, const QRectF& frame, bool isOnShelf = false) const;
    // For the node and all below it that have no other.
    static void map(const WsPluginFactory& control, WsAbstractNode& node, const std::shared_ptr<WsMapping>& mapping);
    void setAction(const Control& control, WsAction action);
    static std::shared_ptr<WsMapping> channelParameter(const Channel& channel, int32_t parameter);
    static std::shared_ptr<WsMapping> levelOf(const Channel& channel);

    // What is set while a node is current is that node's, and that of all below it.
    static void look(const Control& control, const QColor& color, const QString& label = {});
    // One line of text in place of two.
    void showOnlyName(const Control& control) const;
    // A drum kit that is there in every patch and that no keyboard plays, with a plate of eight pads for it.
    Channel addDrums(const QPointF& plate);

    // With the first patch chosen.
    void save(const QString& path);
    // The same for the template chooser, which finds it in the folder.
    void write(const QString& folder, const Description& description);

    WsDocument document;

private:
    std::shared_ptr<WsShelf> m_shelf;
};
