// The model of the channel strip inspector: colour and icon of all selected channels; for the first one also its
// keyboard, filters, key range and transform graphs. Forms are bound to its keys:
//
//     form.checkBox(tr("Sustain"), "channel.shouldFilterSustain").enabled("hearsMIDI");
//     form.setObject(controller);
//
// Keys that begin with "channel." and "keyboardLayer." belong to the first channel and its keyboard layer. While
// channels are selected, their graphs are edited in the graph panel. Main thread only.
#pragma once

#include <QObject>
#include <QPointer>
#include <memory>
#include <vector>

#include "corvina/Source/Mixer/Graph/WsEditableGraph.h"
#include "corvina/Source/Mixer/Models/WsAbstractChannel.h"
#include "platform/model/observing/Observable.h"

class EscapeKey;
class MultitimbralPanel;
struct MIDIActivity;
class WsDocument;

class WsChannelController : public QObject, public Observable, public WsEditableGraphDelegate {
    Q_OBJECT
    Q_PROPERTY(QColor color READ color WRITE setColor)
    Q_PROPERTY(int iconID READ iconID WRITE setIconID)
    Q_PROPERTY(bool hasAudioInput READ hasAudioInput)
    Q_PROPERTY(bool hasMIDIInput READ hasMIDIInput)
    Q_PROPERTY(bool hearsMIDI READ hearsMIDI)
    Q_PROPERTY(bool hasKeyRange READ hasKeyRange)
    Q_PROPERTY(bool hasSong READ hasSong)
    Q_PROPERTY(QString songOnStageNote READ songOnStageNote)
    Q_PROPERTY(bool isSongPlaying READ isSongPlaying WRITE setSongPlaying)
    Q_PROPERTY(QStringList keyboardTitles READ keyboardTitles)
    Q_PROPERTY(int keyboardRow READ keyboardRow WRITE setKeyboardRow)
    Q_PROPERTY(bool canOverrideParentsKeyZone READ canOverrideParentsKeyZone)
    Q_PROPERTY(QString overrideParentsKeyZoneTitle READ overrideParentsKeyZoneTitle)
    Q_PROPERTY(QString keyboardTooltip READ keyboardTooltip)
    Q_PROPERTY(QString pitchBendTooltip READ pitchBendTooltip)
    Q_PROPERTY(QString sustainTooltip READ sustainTooltip)
    Q_PROPERTY(QString modulationTooltip READ modulationTooltip)
    Q_PROPERTY(QString expressionTooltip READ expressionTooltip)
    Q_PROPERTY(QString aftertouchTooltip READ aftertouchTooltip)
    Q_PROPERTY(Picture velocityGraphImage READ velocityGraphImage)
    Q_PROPERTY(Picture keyScalingGraphImage READ keyScalingGraphImage)
    Q_PROPERTY(Picture transformGraphImage READ transformGraphImage)
    Q_PROPERTY(QStringList outputPortTitles READ outputPortTitles)
    Q_PROPERTY(int outputPortRow READ outputPortRow WRITE setOutputPortRow)

public:
    explicit WsChannelController(WsDocument* document);
    ~WsChannelController() override;
    const QMetaObject& keys() const override { return staticMetaObject; }

    // The selected channels, may be empty. Setting an equal list has no effect.
    void setChannels(const WsChannels& channels);
    const WsChannels& channels() const { return m_channels; }
    // The first of them, or null.
    std::shared_ptr<WsAbstractChannel> channel() const { return m_channels.value(0); }

    // ---- Colour and icon, of all channels ----

    QColor color() const;
    void setColor(const QColor& color);
    void setDefaultColor();
    int iconID() const;
    void setIconID(int iconID);

    // Only channels with an audio input can feed back.
    bool hasAudioInput() const { return channel() && channel()->hasAudioInput(); }

    // ---- The song of a Playback plug-in ----

    bool hasSong() const { return channel() && channel()->ignoresMIDIInput(); }
    bool isSongPlaying() const;
    void setSongPlaying(bool plays);
    void returnSongToStart();
    // Tells how a button on the stage can play the song.
    QString songOnStageNote() const;

    // ---- The keyboard ----

    bool hasMIDIInput() const { return channel() && channel()->hasMIDIInput(); }
    bool hearsMIDI() const { return hasMIDIInput() && !channel()->ignoresMIDIInput(); }
    // A multitimbral instrument has no key range: it is played on all keys.
    bool hasKeyRange() const { return hearsMIDI(); }

    // "None", the keyboards of the layout, further keyboards that the channel refers to, and finally "Multitimbral...".
    struct Keyboard {
        static constexpr int none = -1;
        static constexpr int multitimbral = -2;
        int index = none;
        QString description;
    };
    QList<Keyboard> keyboards() const;
    // The same without "Multitimbral...".
    QList<Keyboard> multitimbralKeyboards() const;
    int keyboardIndex() const;
    void setKeyboardIndex(int index);
    QStringList keyboardTitles() const;
    int keyboardRow() const;
    // Selects a row as the user does: "Multitimbral..." opens its window.
    void setKeyboardRow(int row);

    // The keyboard of each part of a multitimbral instrument, and the instrument's MIDI channel for it. There are
    // always sixteen rows; those without a keyboard are not stored.
    static constexpr int multitimbralRowCount = 16;
    const QList<WsMultitimbralSetting>& multitimbralSettings() const;
    void setMultitimbralSettingAtRow(const WsMultitimbralSetting& setting, int row);
    QString multitimbralPanelTitle() const;
    QString deviceHeader() const { return tr("MIDI Device"); }
    QString channelHeader() const;

    // ---- The key range ----

    enum class LearnedKey { None, Low, High };
    // While learning, each key that is played sets this end of the range, until learning is switched off or the user
    // presses Escape.
    LearnedKey learnedKey() const { return m_learnedKey; }
    void setLearnedKey(LearnedKey key);
    // Whether the set or the concert has layers for the same keyboard.
    bool canOverrideParentsKeyZone() const;
    QString overrideParentsKeyZoneTitle() const;

    QString keyboardTooltip() const;
    QString pitchBendTooltip() const;
    QString sustainTooltip() const;
    QString modulationTooltip() const;
    QString expressionTooltip() const;
    QString aftertouchTooltip() const;

    // ---- The transform graphs ----

    enum GraphMode { VelocityGraph, KeyScalingGraph, TransformGraphMode };
    void openGraphPanel(GraphMode mode);
    // Dark if the graph changes anything.
    Picture velocityGraphImage() const { return imageOfGraph(VelocityGraph); }
    Picture keyScalingGraphImage() const { return imageOfGraph(KeyScalingGraph); }
    Picture transformGraphImage() const { return imageOfGraph(TransformGraphMode); }
    // Marks the current value of the transformed controller, if its graph is shown.
    void setTransformGraphFeedback(int value);
    // Resets the controllers and the graph to those of a new channel.
    bool canResetControllerTransform() const;
    void resetControllerTransform();
    // The controllers that a transform can use as input or output.
    static QStringList controllerTitles();

    void editableGraphDidChange(const TransformGraph& graph) override;
    void presetSelectedWithGraph(const QString& path, const TransformGraph& graph) override;
    TransformGraph defaultGraph() const override { return defaultGraphForMode(m_graphMode); }

    // ---- MIDI outputs of external instruments ----

    QStringList outputPortTitles() const;
    int outputPortRow() const;
    void setOutputPortRow(int row);

    bool hasKey(const QString& key) const override;
    QVariant valueForKey(const QString& key) const override;
    bool setValueForKey(const QVariant& value, const QString& key) override;

    // ---- Offered: Corvina does not call these ----

    GraphMode graphMode() const { return m_graphMode; }

signals:
    void learnedKeyChanged();
    void multitimbralSettingsChanged();

private:
    Observable* objectOfKey(const QString& key, QString* innerKey) const;
    void observeChannel();
    void channelKeyDidChange(const QString& key);
    void layerKeyDidChange(const QString& key);
    void announce(std::initializer_list<const char*> keys);
    void updateTooltips();
    void updateDisplay();
    std::shared_ptr<WsKeyboardLayer> keyboardLayer() const { return channel() ? channel()->keyboardLayer() : nullptr; }
    QString filterTooltip(const QString& text) const;
    QList<WsMultitimbralSetting> storedRows() const;
    void updateMultitimbralSettings();
    void openMultitimbralPanel();
    bool isOfKeyboard(const MIDIActivity& activity, const WsKeyboardLayer& layer) const;

    static TransformGraph defaultGraphForMode(GraphMode mode);
    TransformGraph graphOfMode(GraphMode mode) const;
    void setGraph(const TransformGraph& graph, const QString& presetPath);
    Picture imageOfGraph(GraphMode mode) const;
    QList<TransformGraph> backgroundGraphs() const;
    void reloadGraphData();
    bool hasGraphPanel() const;

    QPointer<WsDocument> m_document;
    WsChannels m_channels;
    mutable QList<WsMultitimbralSetting> m_multitimbralSettings;  // the rows, once requested
    QPointer<MultitimbralPanel> m_multitimbralPanel;              // owned, but also deleted with the main window
    LearnedKey m_learnedKey = LearnedKey::None;
    std::unique_ptr<EscapeKey> m_escapeKey;  // while learning
    GraphMode m_graphMode = TransformGraphMode;
    std::vector<Observation> m_observations;
    std::vector<Observation> m_channelObservations;
    Observation m_activityObservation;
};
