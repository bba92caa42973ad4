// Assigns a channel to a range of keys on a keyboard, with velocity response and transposition. The main thread edits
// it; the performance engine and the workspace read it on their own threads.
//
// Edits can be undone, and the nodes of the channel are notified. Changes that affect keyboard displays (name, colour,
// ranges) also post visualParameterChangedNotification, with the layer as sender.
//
// Create it with make<WsKeyboardLayer>(). A copy refers to the same WsChannelEngine, but its changes cannot be undone.
#pragma once

#include <QColor>
#include <QCoreApplication>
#include <QList>
#include <memory>
#include <vector>

#include "corvina/Source/Mixer/Models/TransformGraph.h"
#include "platform/base/NotificationName.h"
#include "platform/model/observing/Observable.h"
#include "platform/model/undo/UndoableObject.h"
#include "platform/model/values/Guarded.h"
#include "platform/model/values/Object.h"

class WsAbstractChannel;
class WsChannelEngine;
class WsChannelID;

// An inclusive range of notes or velocities.
struct WsMIDIRange {
    int lowest = 0;
    int count = 128;

    bool contains(int value) const { return value >= lowest && value - lowest < count; }
    friend bool operator==(const WsMIDIRange&, const WsMIDIRange&) = default;
};

// One part of a multitimbral instrument: the keyboard that plays it, and its MIDI channel from 1 to 16.
struct WsMultitimbralSetting {
    qint32 keyboardIndex = -1;
    qint32 channel = 1;

    friend bool operator==(const WsMultitimbralSetting&, const WsMultitimbralSetting&) = default;
};

class WsKeyboardLayer : public UndoableObject {
    Q_GADGET
    Q_PROPERTY(QString name READ name WRITE setName)
    Q_PROPERTY(QColor color READ color WRITE setColor)
    Q_PROPERTY(WsMIDIRange notes READ smartNoteRange)  // also changes with the next two
    Q_PROPERTY(int lowNote READ lowNote WRITE setLowNote)
    Q_PROPERTY(int highNote READ highNote WRITE setHighNote)
    Q_PROPERTY(int lowNoteSmart READ lowNoteSmart WRITE setLowNoteSmart)
    Q_PROPERTY(int highNoteSmart READ highNoteSmart WRITE setHighNoteSmart)
    Q_PROPERTY(WsMIDIRange velocityRange READ velocityRange WRITE setVelocityRange)
    Q_PROPERTY(int lowVelocity READ lowVelocity WRITE setLowVelocity)
    Q_PROPERTY(int highVelocity READ highVelocity WRITE setHighVelocity)
    Q_PROPERTY(int keyboardIndex READ keyboardIndex WRITE setKeyboardIndex)
    Q_PROPERTY(bool multitimbralEnabled READ multitimbralEnabled WRITE setMultitimbralEnabled)
    Q_PROPERTY(QList<WsMultitimbralSetting> multitimbralSettings READ multitimbralSettings)
    Q_PROPERTY(bool overridesParentsKeyZone READ overridesParentsKeyZone WRITE setOverridesParentsKeyZone)
    Q_PROPERTY(int transposition READ transposition WRITE setTransposition)
    Q_PROPERTY(QString velocityResponseGraphPresetPath READ velocityResponseGraphPresetPath)
    Q_PROPERTY(QString keyScalingGraphPresetPath READ keyScalingGraphPresetPath)
    Q_PROPERTY(TransformGraph velocityResponseGraph READ velocityResponseGraph WRITE setVelocityResponseGraph)
    Q_PROPERTY(TransformGraph keyScalingGraph READ keyScalingGraph WRITE setKeyScalingGraph)
    Q_DECLARE_TR_FUNCTIONS(WsKeyboardLayer)

public:
    static constexpr NotificationName<> visualParameterChangedNotification {"Visual Parameter Changed Notification"};

    WsKeyboardLayer() = default;
    WsKeyboardLayer(const WsKeyboardLayer& other);
    // For a copy that no other code knows yet: sets its keys, and the range in which it sounds after growing. Posts
    // nothing.
    void placeCopy(int lowNote, int highNote, WsMIDIRange smartNoteRange);
    // Makes a layer without a channel, as a preview.
    static std::shared_ptr<WsKeyboardLayer> layerWithNameColor(const QString& name, const QColor& color);
    const QMetaObject& keys() const override { return staticMetaObject; }

    // The engine's side of the layer's channel, and the channel's identity; null without a channel.
    std::shared_ptr<WsChannelEngine> channelEngine() const { return m_channelEngine.lock(); }
    std::shared_ptr<WsChannelID> channelID() const;
    // Set both before other threads know the layer. The channel registers undo for edits, and announces them.
    void setChannelEngine(const std::shared_ptr<WsChannelEngine>& engine) { m_channelEngine = engine; }
    void setChannel(const std::shared_ptr<WsAbstractChannel>& channel) { m_channel = channel; }

    // Kept equal to the channel's by its setters, which register undo.
    QString name() const { return m_name; }
    void setName(const QString& name);
    QColor color() const { return m_color; }
    void setColor(const QColor& color);

    // The range of keys, from 0 to 127. Moving one end beyond the other moves both.
    int lowNote() const { return m_notes.get().low; }
    void setLowNote(int note);
    int highNote() const { return m_notes.get().high; }
    void setHighNote(int note);
    void setNoteRange(WsMIDIRange notes);
    // How many free keys below and above its range the layer may take over while a node plays.
    int lowNoteSmart() const { return m_lowNoteSmart; }
    void setLowNoteSmart(int notes);
    int highNoteSmart() const { return m_highNoteSmart; }
    void setHighNoteSmart(int notes);
    // The keys that sound: lowNote() to highNote(), plus the free keys that the engine has added.
    WsMIDIRange smartNoteRange() const { return m_notes.get().smart; }
    WsMIDIRange velocityRange() const { return m_velocityRange; }
    void setVelocityRange(WsMIDIRange velocities);
    // The range of velocities, from 0 to 127. Moving one end beyond the other moves both.
    int lowVelocity() const { return velocityRange().lowest; }
    void setLowVelocity(int velocity);
    int highVelocity() const;
    void setHighVelocity(int velocity);
    // Below 0, 0 or above 0: compares the low notes, then the high notes.
    int compareUsingNoteRange(const WsKeyboardLayer& other) const;

    // The keyboard that plays the layer: -1 for none, -2 for those in the multitimbral settings.
    int keyboardIndex() const { return m_keyboardIndex; }
    void setKeyboardIndex(int index);
    bool multitimbralEnabled() const { return m_multitimbralEnabled; }
    void setMultitimbralEnabled(bool enabled);
    QList<WsMultitimbralSetting> multitimbralSettings() const { return m_multitimbral.get().settings; }
    void setMultitimbralSettings(const QList<WsMultitimbralSetting>& settings);
    // The settings that the last change has added or removed.
    QList<WsMultitimbralSetting> changedMultitimbralSettings() const { return m_multitimbral.get().changed; }

    // All keyboards that play the layer; empty for none.
    QList<int> keyboards() const;

    // If set, layers of the set and the concert are silent on this layer's keys.
    bool overridesParentsKeyZone() const { return m_overridesParentsKeyZone; }
    void setOverridesParentsKeyZone(bool overrides);
    // In semitones, from -128 to 127.
    int transposition() const { return m_transposition; }
    void setTransposition(int semitones);

    // The response to velocity, and how velocity changes along the keys. An empty graph changes nothing. The preset is
    // the file that the graph was loaded from; empty for none, or after editing.
    TransformGraph velocityResponseGraph() const { return m_velocityResponseGraph; }
    void setVelocityResponseGraph(const TransformGraph& graph);
    QString velocityResponseGraphPresetPath() const { return m_velocityResponseGraphPresetPath; }
    void setVelocityResponseGraphPresetPath(const QString& path);
    TransformGraph keyScalingGraph() const { return m_keyScalingGraph; }
    void setKeyScalingGraph(const TransformGraph& graph);
    QString keyScalingGraphPresetPath() const { return m_keyScalingGraphPresetPath; }
    void setKeyScalingGraphPresetPath(const QString& path);
    // The graphs as tables of 127 and 128 outputs from 0 to 1; empty for an empty graph. Key scaling has one level for
    // each offset from -127 to 127; the level in the middle changes nothing.
    std::vector<double> velocityResponseGraphValues() const { return convertGraph(velocityResponseGraph(), 127); }
    std::vector<double> keyScalingGraphValues() const { return convertGraph(keyScalingGraph(), 128, 255); }

    // All layers of one channel are equal, so a copy equals its original. A layer without a channel equals only itself.
    bool isEqual(const Object& other) const override;
    size_t hash() const override;
    // Identifies the object and its notes: equal texts mean that the layer has not changed.
    QString description() const override;

    void encodeWithCoder(Coder& coder) const override;
    std::shared_ptr<Object> initWithCoder(Coder& coder) override;

    // ---- Offered: Corvina does not call these ----

    void setSmartNoteRange(WsMIDIRange notes);

private:
    struct Notes {
        int low = 0;
        int high = 127;
        WsMIDIRange smart;
        friend bool operator==(const Notes&, const Notes&) = default;
    };
    struct Multitimbral {
        QList<WsMultitimbralSetting> settings;
        QList<WsMultitimbralSetting> changed;
        friend bool operator==(const Multitimbral&, const Multitimbral&) = default;
    };

    WsKeyboardLayer& operator=(const WsKeyboardLayer&) = default;
    void setNotes(int low, int high);
    void restoreNotes(const Notes& notes);
    UndoScope undoScope() const override;
    void announceDidChange(const char* key) override;
    QStringList keysAffecting(const QString& key) const override;

    std::weak_ptr<WsChannelEngine> m_channelEngine;
    std::weak_ptr<WsAbstractChannel> m_channel;

    Guarded<QString> m_name;
    Guarded<QColor> m_color;
    Guarded<Notes> m_notes;
    Guarded<int> m_lowNoteSmart;
    Guarded<int> m_highNoteSmart;
    Guarded<WsMIDIRange> m_velocityRange;
    Guarded<int> m_keyboardIndex;
    Guarded<bool> m_multitimbralEnabled;
    Guarded<Multitimbral> m_multitimbral;
    Guarded<bool> m_overridesParentsKeyZone;
    Guarded<int> m_transposition;
    Guarded<TransformGraph> m_velocityResponseGraph;
    Guarded<QString> m_velocityResponseGraphPresetPath;
    Guarded<TransformGraph> m_keyScalingGraph;
    Guarded<QString> m_keyScalingGraphPresetPath;
};
