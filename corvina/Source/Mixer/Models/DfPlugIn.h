// A plug-in in a slot of a channel, or an entry of the catalogue of plug-ins that a slot can hold. A plug-in keeps its
// object as long as it exists, even if it moves, so pointers can be compared. Main thread only, except where it says
// "any thread": other threads get the values that the main thread has read last. Not for real-time threads.
//
// An entry of the catalogue has no channel, slot -1, and no parameters or settings.
#pragma once

#include <QCoreApplication>
#include <QStringList>
#include <map>
#include <optional>
#include <thread>

#include "corvina/Source/Mixer/Models/WsAbstractChannel.h"
#include "pelionpro/core/PlugIns/PnPlugIn.h"
#include "platform/model/values/Guarded.h"

class DfPlugIn : public Object {
    Q_DECLARE_TR_FUNCTIONS(DfPlugIn)

public:
    // An entry of the engine framework's catalogue.
    explicit DfPlugIn(qint32 catalogueIndex, qint32 configuration = -1)
        : m_catalogueIndex(catalogueIndex), m_configuration(configuration)
    {
    }
    DfPlugIn(const std::shared_ptr<WsAbstractChannel>& channel, int slot);

    // ---- Properties ------------------------------------------------------------------------------------------------

    std::shared_ptr<WsAbstractChannel> channel() const { return m_channel.get().lock(); }
    ConcertDocument* document() const;
    int slot() const { return m_slot; }
    // -1 for a plug-in that is stored in the concert but not installed here. Its settings are kept.
    qint32 catalogueIndex() const;
    // Index of its channel format; -1 for the one that fits the strip. Formats with several outputs are listed as
    // separate choices.
    qint32 configuration() const;
    // 0 if unknown.
    qint32 plugInID() const;
    qint32 productID() const;
    // True for the program's own plug-ins.
    bool isPelionPlugIn() const;
    bool isInstrument() const;
    // True for the program's own sampler, which plays instrument files.
    bool isSampler() const;
    // True for "I/O", which sends the sound through an effect outside.
    bool isOutsideEffect() const;
    QString menuName() const;
    virtual QString maker() const;  // empty for the program's own
    // Whether both are the same item in a menu of plug-ins.
    bool isSameChoice(const DfPlugIn& other) const;
    QString shortName() const;  // null if unknown; any thread
    bool isLoaded() const;      // any thread
    // The submenus that lead to it; empty for the top level.
    virtual QStringList category() const;
    // True for the program's own player of backing tracks. It plays without notes.
    bool isSong() const { return plugInID() == kPnPlayback; }
    // Whether the user has stopped the song with a control since a patch has last begun it, whichever of several
    // buttons that was. Any thread.
    bool wasSongSwitchedOff() const { return m_wasSongSwitchedOff; }
    void setSongSwitchedOff(bool wasSwitchedOff) { m_wasSongSwitchedOff = wasSwitchedOff; }
    // For instruments: whether it follows the concert's tuning.
    bool hasTuning() const { return isInstrument() && isPelionPlugIn() && !isSong(); }
    // Below 0, 0 or above 0: by the position of the channel in its node.
    int compare(const DfPlugIn& other) const;

    bool isBypass() const;  // any thread
    void setBypass(bool bypasses);

    // Bus 0 is the main output. For missing buses, and while the plug-in is not loaded, returns 0 or an empty name.
    int numOutputBusses() const;
    int numChannelsOfOutputBusAtIndex(int index) const;
    QString nameForOutputBusAtIndexAbbreviate(int index, bool abbreviate) const;

    // ---- Parameters ------------------------------------------------------------------------------------------------

    // Makes the parameter's name, limit, default, flags, value and texts available to other threads.
    void shareParam(int index) const;

    // Valid indexes are below this number; index 0 is the plug-in's own bypass. 0 while it is not loaded.
    int numberOfParams() const;
    // Null if there is no such parameter.
    QString paramName(int index) const;
    // See PnLv2ControlName().
    QString lastingNameOfParam(int index) const;
    // The groups of the parameter, separated by ":".
    QString paramPath(int index) const;
    // The highest value; the lowest is 0. A parameter with limit 0 cannot be controlled.
    qint32 valueLimitOfParam(int index) const;
    qint32 defaultLongValueOfParam(int index) const;
    qint32 longValueOfParam(int index) const;
    float floatValueOfParam(int index) const;  // as a fraction of the range, from 0 to 1
    QString stringValueOfParamWithValue(int index, qint32 value) const;
    // nullopt for a text that is not a value of the parameter.
    std::optional<qint32> longValueOfParamForString(int index, const QString& text) const;
    // See ControlFlag.
    quint32 controlFlags(int index) const;
    bool isParamReadOnly(int index) const;
    bool isParamHidden(int index) const;
    bool isParamAutomatable(int index) const;

    // ---- Settings --------------------------------------------------------------------------------------------------

    // One of settingPaths(), or another file; empty for none. Any thread.
    QString fullSettingPath() const;
    // The name of that file.
    QString settingName() const;
    // All that it can load: its settings, by name, then its factory presets or, for a sampler, the instruments.
    QStringList settingPaths() const;
    // The folders of these files, which need not exist, and their extensions in lower case.
    QString factorySettingPath() const;
    QString userSettingPath() const;
    // Where the plug-in's window saves settings. For a sampler this is not the folder of the user's instruments.
    QString windowSettingPath() const;
    QStringList requiredFileExtension() const;
    // Returns 0, or an error; the plug-in is then unchanged. A sampler plays an instrument as soon as its samples are
    // loaded.
    int loadSettingFromFile(const QString& path);
    // Load the neighbour in settingPaths(), wrapping around and skipping files that cannot be loaded. One step of undo.
    // Returns false if there is none.
    bool loadNextSetting() { return loadAdjacentSetting(1); }
    bool loadPreviousSetting() { return loadAdjacentSetting(-1); }
    // The presets that are built into the plug-in. Loading one names the setting after it, can be undone, and returns 0
    // on success.
    int numFactoryPresets() const;
    QString factoryPresetName(int index) const;
    int setFactoryPreset(int index);
    // Called when the engine framework reports another setting, or another instrument of the sampler.
    void settingChanged();
    void OVTInstrumentChanged() { settingChanged(); }

    // ---- Data for displays -----------------------------------------------------------------------------------------

    // Returns a new data source, initially switched off; null if the plug-in has none of this type.
    virtual std::shared_ptr<KxDSPDataSource> createDataSourceOfType(KxDSPDataSourceType type) const;

    // The types of audio file that the Playback plug-in plays, in lower case.
    static QStringList supportedPlaybackFileExtensions();

    // ---- Called by the channel -------------------------------------------------------------------------------------

    void didMove(const std::shared_ptr<WsAbstractChannel>& channel, int slot);
    // Updates the values that other threads read.
    void readAgain();

    // ---- Offered: Corvina does not call these ----

    QString stringValueOfParam(int index) const { return stringValueOfParamWithValue(index, longValueOfParam(index)); }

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
        // Only for parameters that are not automatable: other threads cannot read their values directly.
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
    // Empty if there is no such parameter.
    Param param(int index) const;
    Param readParam(int index) const;

    Guarded<std::weak_ptr<WsAbstractChannel>> m_channel;
    std::atomic<int> m_slot = -1;
    std::atomic<bool> m_wasSongSwitchedOff = false;
    qint32 m_catalogueIndex = -1;
    qint32 m_configuration = -1;
    const std::thread::id m_mainThread = std::this_thread::get_id();
    mutable Guarded<State> m_state;
    mutable Guarded<std::map<int, Param>> m_params;  // those that were requested
};
