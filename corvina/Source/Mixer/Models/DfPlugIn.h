// A plug-in in a slot of a channel, or one of the catalogue that a slot can hold. One object stands for it for as long
// as it is there, also when it moves, so it can be compared. Main thread only, except for what says "any thread":
// there, other threads that do not play get what the main thread has read last.
//
// One of the catalogue has no channel, slot -1, and no parameters or settings.
#pragma once

#include <QCoreApplication>
#include <QStringList>
#include <map>
#include <thread>

#include "corvina/Source/Mixer/Models/WsAbstractChannel.h"
#include "pelionpro/core/PlugIns/PnPlugIn.h"
#include "platform/model/values/Guarded.h"

class DfPlugIn : public Object {
    Q_DECLARE_TR_FUNCTIONS(DfPlugIn)

public:
    // Of the engine framework's catalogue.
    explicit DfPlugIn(qint32 catalogueIndex, qint32 configuration = -1)
        : m_catalogueIndex(catalogueIndex), m_configuration(configuration)
    {
    }
    DfPlugIn(const std::shared_ptr<WsAbstractChannel>& channel, int slot);

    // ---- What it is ------------------------------------------------------------------------------------------------

    std::shared_ptr<WsAbstractChannel> channel() const { return m_channel.get().lock(); }
    ConcertDocument* document() const;
    int slot() const { return m_slot; }
    // -1 for a plug-in that was stored with the concert and is not known here. Its settings are kept.
    qint32 catalogueIndex() const;
    // Which of its forms it has; -1 for the one that fits the strip. One with several outputs is a choice of its own.
    qint32 configuration() const;
    // 0 when it is not known.
    qint32 plugInID() const;
    qint32 productID() const;
    // Not from outside.
    bool isPelionPlugIn() const;
    bool isInstrument() const;
    // The program's own sampler, which plays instrument files.
    bool isSampler() const;
    QString menuName() const;
    // Whether both are the same item of a menu with plug-ins.
    bool isSameChoice(const DfPlugIn& other) const;
    QString shortName() const;  // null when it is not known; any thread
    bool isLoaded() const;      // any thread
    // The menus that lead to it; empty for the top.
    virtual QStringList category() const;
    // Of instruments: whether it does without notes, and whether it follows the concert's tuning.
    bool ignoresMIDIInput() const { return plugInID() == kPnPlayback; }
    bool hasTuning() const { return isInstrument() && isPelionPlugIn() && !ignoresMIDIInput(); }
    // Below 0, 0 or above 0: by the places of their channels.
    int compare(const DfPlugIn& other) const;

    bool isBypass() const;  // any thread
    void setBypass(bool bypasses);

    // Bus 0 is the main output. 0 and an empty name for a bus that is not there, and while the plug-in is not loaded.
    int numOutputBusses() const;
    int numChannelsOfOutputBusAtIndex(int index) const;
    QString nameForOutputBusAtIndexAbbreviate(int index, bool abbreviate) const;

    // ---- Parameters ------------------------------------------------------------------------------------------------

    // Lets any thread ask for the parameter's name, limit, default, flags, value and texts.
    void shareParam(int index) const;

    // Indexes run from 0, the plug-in's own bypass, to one less than this. 0 while it is not loaded.
    int numberOfParams() const;
    // Null when there is no such parameter.
    QString paramName(int index) const;
    // Groups, split by ":".
    QString paramPath(int index) const;
    // Values run from 0 to this; a parameter without limit cannot be driven.
    qint32 valueLimitOfParam(int index) const;
    qint32 defaultLongValueOfParam(int index) const;
    qint32 longValueOfParam(int index) const;
    float floatValueOfParam(int index) const;  // the part of its way, from 0 to 1
    QString stringValueOfParam(int index) const { return stringValueOfParamWithValue(index, longValueOfParam(index)); }
    QString stringValueOfParamWithValue(int index, qint32 value) const;
    // 0 for a text that the parameter does not understand.
    qint32 longValueOfParamForString(int index, const QString& text) const;
    // See ControlFlag.
    quint32 controlFlags(int index) const;
    bool isParamReadOnly(int index) const;
    bool isParamHidden(int index) const;
    bool isParamAutomatable(int index) const;

    // ---- Settings --------------------------------------------------------------------------------------------------

    // The file of the setting or, for a sampler, of the instrument; empty for none. Any thread.
    QString fullSettingPath() const;
    // The name of that file.
    QString settingName() const;
    // All files that it can load, by name: its settings and, for a sampler, then the instruments.
    QStringList settingPaths() const;
    // The folders for those, whether they exist or not, and their extensions in lower case.
    QString factorySettingPath() const;
    QString userSettingPath() const;
    // Where the plug-in's window saves settings: for a sampler another folder than that of the user's instruments.
    QString windowSettingPath() const;
    QStringList requiredFileExtension() const;
    // 0, or an error that leaves the plug-in as it was. A sampler plays an instrument as soon as its sounds are read.
    int loadSettingFromFile(const QString& path);
    // Load the neighbour in settingPaths(), where the first follows the last, passing over files that are refused. One
    // step of undo. False when there is none.
    bool loadNextSetting() { return loadAdjacentSetting(1); }
    bool loadPreviousSetting() { return loadAdjacentSetting(-1); }
    // The settings that are built into it. Choosing one names the setting after it, can be undone, and returns 0 on
    // success.
    int numFactoryPresets() const;
    QString factoryPresetName(int index) const;
    int setFactoryPreset(int index);
    // The engine framework has told that the plug-in has another setting, or the sampler another instrument.
    void settingChanged();
    void OVTInstrumentChanged() { settingChanged(); }

    // ---- Data for displays -----------------------------------------------------------------------------------------

    // A new source, which is switched off; null when the plug-in has none of that type.
    virtual std::shared_ptr<KxDSPDataSource> createDataSourceOfType(KxDSPDataSourceType type) const;

    // The types of audio file that the Playback plug-in plays, in lower case.
    static QStringList supportedPlaybackFileExtensions();

    // ---- For its channel -------------------------------------------------------------------------------------------

    void didMove(const std::shared_ptr<WsAbstractChannel>& channel, int slot);
    // Brings up to date what other threads get.
    void readAgain();

private:
    struct State {
        QString shortName;
        bool isLoaded = false;
        QString settingPath;
    };
    struct Param {
        QString name;
        QString path;
        qint32 limit = 0;
        qint32 defaultValue = 0;
        quint32 flags = 0;
        // Of one that is not automatable, which only the main thread can ask for its value.
        std::optional<qint32> value;
        QString text;
    };

    bool isMainThread() const { return std::this_thread::get_id() == m_mainThread; }
    State state() const;
    bool loadAdjacentSetting(int step);
    QString settingFolderIn(const QString& supportFolder, const QString& plugInFolder) const;
    PNDOCUMENT pelionDocument() const;
    qint32 instID() const;
    const PnPlugInRecord* record() const;
    // Empty when there is no such parameter.
    Param param(int index) const;
    Param readParam(int index) const;

    Guarded<std::weak_ptr<WsAbstractChannel>> m_channel;
    std::atomic<int> m_slot = -1;
    qint32 m_catalogueIndex = -1;
    qint32 m_configuration = -1;
    const std::thread::id m_mainThread = std::this_thread::get_id();
    mutable Guarded<State> m_state;
    mutable Guarded<std::map<int, Param>> m_params;  // those that were asked for
};
