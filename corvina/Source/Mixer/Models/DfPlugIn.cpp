/*
 * Answers questions about a plug-in by asking the engine framework with the document, strip and
 * slot, or, for an entry of the catalogue, with its own stored index. Two guarded caches serve
 * other threads: state() refreshes one whenever the main thread calls it, and readParam() fills
 * the other for parameters that were requested. After another setting has been loaded,
 * settingChanged() renews both and then informs the channel. The channel is held weakly, so the
 * methods look it up anew and have fallbacks for when it is gone.
 */
#include "corvina/Source/Mixer/Models/DfPlugIn.h"

#include <QFileInfo>

#include "corvina/Source/Models/ConcertDocument.h"
#include "corvina/Source/Models/WsPreferences.h"
#include "frameworks/KxDSP/KxDSPDataSources.h"
#include "pelionpro/core/PlugIns/NeighbourSetting.h"
#include "pelionpro/core/PlugIns/PlaybackFiles.h"
#include "pelionpro/core/PlugIns/PnLv2PlugIns.h"
#include "pelionpro/core/PlugIns/PnPlugIn.h"
#include "pelionpro/core/PlugIns/PnPlugInEditor.h"
#include "pelionpro/core/Strips/PnStrip.h"
#include "platform/base/Bytes.h"
#include "platform/base/Log.h"

DfPlugIn::DfPlugIn(const std::shared_ptr<WsAbstractChannel>& channel, int slot) : m_channel(channel), m_slot(slot)
{
    // No parameter has been requested yet, so this only fills the state, which other threads can
    // then read at once.
    readAgain();
}

ConcertDocument* DfPlugIn::document() const
{
    const auto owner = channel();
    return owner ? owner->document() : nullptr;
}

PNDOCUMENT DfPlugIn::pelionDocument() const { return document() ? document()->pelionDocument() : nullptr; }

qint32 DfPlugIn::instID() const
{
    const auto owner = channel();
    return owner ? owner->instID() : -1;
}

DfPlugIn::State DfPlugIn::state() const
{
    // On the main thread, even a simple question such as shortName() reads everything afresh and
    // stores it. Other threads skip this and get the last copy.
    if (isMainThread()) {
        const auto insert = PnInsertGet(pelionDocument(), instID(), m_slot);
        const auto* known = record();
        m_state = State {.shortName = known ? QString::fromStdString(known->shortName) : QString(),
            .isLoaded = insert && insert->isLoaded,
            .settingPath = QString::fromStdString(PnPlugInSettingPath(pelionDocument(), instID(), m_slot))};
    }
    return m_state;
}

void DfPlugIn::didMove(const std::shared_ptr<WsAbstractChannel>& channel, int slot)
{
    // Refreshes nothing. The cached values stay as they are until the main thread reads again.
    m_channel = std::weak_ptr(channel);
    m_slot = slot;
}

// Replaces parameters one by one, so that other threads always find each of them.
void DfPlugIn::readAgain()
{
    // Called for its side effect: it stores the new state for other threads.
    state();
    for (const auto& entry : m_params.get())
        readParam(entry.first);
}

// ---- Properties ----

qint32 DfPlugIn::catalogueIndex() const
{
    // A slot below 0 marks an entry of the catalogue. For a real slot the index is asked for each
    // time, not stored, so it follows what the slot holds.
    if (m_slot < 0)
        return m_catalogueIndex;
    const auto insert = PnInsertGet(pelionDocument(), instID(), m_slot);
    return insert ? insert->plugIn : -1;
}

qint32 DfPlugIn::configuration() const
{
    const auto insert = m_slot < 0 ? std::nullopt : PnInsertGet(pelionDocument(), instID(), m_slot);
    // For a plug-in in a channel, m_configuration keeps its default of -1, so an empty slot gives
    // -1 too.
    return insert ? insert->configuration : m_configuration;
}

// Can be null, for example for a plug-in that is not installed, so callers check it and have a
// fallback.
const PnPlugInRecord* DfPlugIn::record() const { return PnPlugInRecordAt(catalogueIndex()); }

qint32 DfPlugIn::plugInID() const { return record() ? record()->id : 0; }
qint32 DfPlugIn::productID() const { return record() ? record()->productID : 0; }
bool DfPlugIn::isPelionPlugIn() const { return record() && record()->isOwn; }
bool DfPlugIn::isInstrument() const { return record() && record()->isInstrument; }
bool DfPlugIn::isSampler() const { return record() && record()->typeCode == bytes::fourCC("SAM1"); }
bool DfPlugIn::isOutsideEffect() const { return record() && record()->typeCode == bytes::fourCC("_IO_"); }
QString DfPlugIn::shortName() const { return state().shortName; }

bool DfPlugIn::isSameChoice(const DfPlugIn& other) const
{
    // The index alone is not enough, as one plug-in can be listed in several formats. Formats that
    // get the same name, such as two without an addition, count as one choice.
    return catalogueIndex() == other.catalogueIndex() && menuName() == other.menuName();
}

QString DfPlugIn::menuName() const
{
    if (const auto* known = record()) {
        const auto name = QString::fromStdString(known->menuName);
        // A configuration of -1 becomes the largest size_t here, so the check below also catches
        // it and gives the plain name.
        const auto form = size_t(configuration());
        if (form >= known->configurations.size())
            return name;
        const auto& chosen = known->configurations[form];
        if (chosen.outputBuses > 1)
            return tr("%1 (Multi Output)").arg(name);
        // One input and two outputs make an effect mono to stereo. Instruments are left out, since
        // one with 0 inputs and 2 outputs would match as well.
        return !known->isInstrument && chosen.outputs > chosen.inputs ? tr("%1 (Mono to Stereo)").arg(name) : name;
    }
    // Without a record, the name can still come from what the slot has stored.
    const auto insert = PnInsertGet(pelionDocument(), instID(), m_slot);
    return insert ? QString::fromStdString(insert->name) : QString();
}

QString DfPlugIn::maker() const { return record() ? QString::fromStdString(record()->maker) : QString(); }

QStringList DfPlugIn::category() const
{
    // "A:B" gives two submenus. Skipping empty parts turns an empty category into an empty list;
    // otherwise it would be one submenu without a name.
    return record() ? QString::fromStdString(record()->category).split(':', Qt::SkipEmptyParts) : QStringList();
}

bool DfPlugIn::isLoaded() const { return state().isLoaded; }

int DfPlugIn::compare(const DfPlugIn& other) const
{
    // Position 2 against 5 gives -3. A plug-in without a channel counts as -1 and so comes before
    // position 0.
    return (channel() ? channel()->indexInParent() : -1) - (other.channel() ? other.channel()->indexInParent() : -1);
}

bool DfPlugIn::isBypass() const
{
    // Bypass is a parameter of the strip, not of the plug-in: -1 takes the place of the slot, and
    // the slot is added to the parameter's number.
    return isLoaded() && PnStripGetParam(pelionDocument(), instID(), -1, kPnBypass + m_slot) != 0;
}

void DfPlugIn::setBypass(bool bypasses)
{
    // The channel is only told if the engine framework reports success.
    if (PnStripSetParam(pelionDocument(), instID(), -1, kPnBypass + m_slot, bypasses))
        channel()->parameterDidChange(kPnBypass + m_slot);
}

int DfPlugIn::numOutputBusses() const { return PnPlugInOutputBusCount(pelionDocument(), instID(), m_slot); }

int DfPlugIn::numChannelsOfOutputBusAtIndex(int index) const
{
    return PnPlugInOutputBusChannels(pelionDocument(), instID(), m_slot, index);
}

QString DfPlugIn::nameForOutputBusAtIndexAbbreviate(int index, bool abbreviate) const
{
    return QString::fromStdString(PnPlugInOutputBusName(pelionDocument(), instID(), m_slot, index, abbreviate));
}

// ---- Parameters ----

DfPlugIn::Param DfPlugIn::readParam(int index) const
{
    // If the framework knows no such parameter, the name stays null and the flags 0. param() takes
    // the null name as a sign to read again.
    Param param;
    if (const auto found = PnPlugInParamRecord(pelionDocument(), instID(), m_slot, index)) {
        param.name = QString::fromStdString(found->name);
        param.path = QString::fromStdString(found->path);
        param.limit = found->limit;
        param.defaultValue = found->defaultValue;
        param.flags = quint32(found->flags);
    }
    if (param.flags & ControlFlag::NotAutomatable) {
        param.value = PnStripGetParam(pelionDocument(), instID(), m_slot, index);
        param.text = QString::fromStdString(PnPlugInParamText(pelionDocument(), instID(), m_slot, index, *param.value));
    }
    // Stored only when complete, so that name, limit, value and text in the map belong together.
    m_params.update([&](auto& params) { params[index] = param; });
    return param;
}

DfPlugIn::Param DfPlugIn::param(int index) const
{
    const auto known = m_params.update([&](const auto& params) {
        const auto found = params.find(index);
        return found == params.end() ? Param() : found->second;
    });
    // A null name means that the parameter was not read yet or does not exist. Other threads
    // cannot read it themselves and get an empty Param, so the main thread has to call
    // shareParam() first.
    return known.name.isNull() && isMainThread() ? readParam(index) : known;
}

// Reads even if the parameter is known already, which also renews its value and text.
void DfPlugIn::shareParam(int index) const { readParam(index); }
int DfPlugIn::numberOfParams() const { return PnPlugInParamCount(pelionDocument(), instID(), m_slot); }
QString DfPlugIn::paramName(int index) const { return param(index).name; }
QString DfPlugIn::lastingNameOfParam(int index) const
{
    return QString::fromStdString(PnLv2ControlName(catalogueIndex(), index));
}
QString DfPlugIn::paramPath(int index) const { return param(index).path; }
qint32 DfPlugIn::valueLimitOfParam(int index) const { return param(index).limit; }
qint32 DfPlugIn::defaultLongValueOfParam(int index) const { return param(index).defaultValue; }
quint32 DfPlugIn::controlFlags(int index) const { return param(index).flags; }
bool DfPlugIn::isParamReadOnly(int index) const { return controlFlags(index) & ControlFlag::ReadOnly; }
bool DfPlugIn::isParamHidden(int index) const { return controlFlags(index) & ControlFlag::Hidden; }
bool DfPlugIn::isParamAutomatable(int index) const { return !(controlFlags(index) & ControlFlag::NotAutomatable); }

qint32 DfPlugIn::longValueOfParam(int index) const
{
    // Only set for parameters that are not automatable. Others have no stored value and are read
    // directly on any thread.
    const auto lastValue = param(index).value;
    if (lastValue && !isMainThread())
        return *lastValue;
    const auto value = PnStripGetParam(pelionDocument(), instID(), m_slot, index);
    // The main thread has found a newer value, so the copy for other threads, with its text, is
    // renewed as well.
    if (lastValue && value != *lastValue)
        readParam(index);
    return value;
}

float DfPlugIn::floatValueOfParam(int index) const
{
    const auto limit = valueLimitOfParam(index);
    // The check avoids a division by 0 for parameters that cannot be controlled. A value of 64
    // with limit 128 gives 0.5; double holds each qint32 exactly, which float does not.
    return limit > 0 ? float(double(longValueOfParam(index)) / limit) : 0;
}

QString DfPlugIn::stringValueOfParamWithValue(int index, qint32 value) const
{
    if (const auto known = param(index); known.value && !isMainThread())
        return value == *known.value ? known.text : QString::number(value);
    return QString::fromStdString(PnPlugInParamText(pelionDocument(), instID(), m_slot, index, value));
}

std::optional<qint32> DfPlugIn::longValueOfParamForString(int index, const QString& text) const
{
    return PnPlugInParamFromText(pelionDocument(), instID(), m_slot, index, text.trimmed().toStdString());
}

// ---- Settings ----

QString DfPlugIn::fullSettingPath() const { return state().settingPath; }

QString DfPlugIn::settingName() const { return QFileInfo(fullSettingPath()).fileName(); }

QStringList DfPlugIn::settingPaths() const
{
    QStringList paths;
    for (const auto& path : PnPlugInSettingPaths(pelionDocument(), instID(), m_slot))
        paths.append(QString::fromStdString(path));
    return paths;
}

QString DfPlugIn::settingFolderIn(const QString& supportFolder, const QString& plugInFolder) const
{
    // Must come first: a sampler has a record too and would otherwise get a folder named after the
    // plug-in.
    if (isSampler())
        return supportFolder + '/' + WsPreferences::samplerInstrumentFolderName;
    return record() ? plugInFolder + '/' + QString::fromStdString(record()->menuName) : QString();
}

QString DfPlugIn::factorySettingPath() const
{
    // Plug-ins of other makers have their folder from the framework. An unknown one goes on to
    // settingFolderIn(), which returns an empty path without a record.
    if (record() && !isPelionPlugIn())
        return QString::fromStdString(PnPlugInSettingFolder(catalogueIndex(), false));
    return settingFolderIn(WsPreferences::localApplicationSupportFolder(), WsPreferences::factoryPlugInFolder());
}

QString DfPlugIn::userSettingPath() const
{
    if (record() && !isPelionPlugIn())
        return QString::fromStdString(PnPlugInSettingFolder(catalogueIndex(), true));
    return settingFolderIn(WsPreferences::userApplicationSupportFolder(), WsPreferences::userPlugInFolder());
}

QString DfPlugIn::windowSettingPath() const
{
    return QString::fromStdString(PnPlugInSettingFolder(catalogueIndex(), true));
}

QStringList DfPlugIn::requiredFileExtension() const
{
    QStringList extensions {QString::fromStdString(PnPlugInSettingExtension(catalogueIndex()))};
    if (isSampler())
        extensions.prepend("ovt");
    return extensions;
}

bool DfPlugIn::loadAdjacentSetting(int step)
{
    const auto owner = channel();
    const auto tried = QString::fromStdString(PnPlugInTriedPath(pelionDocument(), instID(), m_slot));
    return owner && loadNeighbourSetting(settingPaths(), tried, step, [&](const QString& path) {
        // Loads through the channel instead of calling loadSettingFromFile() directly. Returning
        // false makes the search go on with the next file.
        return owner->loadSettingFromFileForSlot(path, m_slot);
    });
}

int DfPlugIn::numFactoryPresets() const { return PnPlugInFactoryCount(pelionDocument(), instID(), m_slot); }

QString DfPlugIn::factoryPresetName(int index) const
{
    return QString::fromStdString(PnPlugInFactoryName(pelionDocument(), instID(), m_slot, index));
}

int DfPlugIn::setFactoryPreset(int index)
{
    const auto owner = channel();
    const auto select = [&] { return PnPlugInFactorySelect(pelionDocument(), instID(), m_slot, index); };
    // The channel runs the selection, so that it can be undone. Without a channel, or if the
    // change fails, nothing is read again or reported.
    if (!owner || !owner->changeSettingForSlot(m_slot, select))
        return -1;
    settingChanged();
    return 0;
}

int DfPlugIn::loadSettingFromFile(const QString& path)
{
    if (path.isEmpty())
        logText("path == nil");
    const int status = PnPlugInLoadFile(pelionDocument(), instID(), m_slot, path.toStdString());
    // After an error the plug-in is unchanged, so the cached values still hold.
    if (status == 0)
        settingChanged();
    return status;
}

void DfPlugIn::settingChanged()
{
    // Must come before the channel is told, so that whoever reacts to the change already finds the
    // new values.
    readAgain();
    if (const auto owner = channel())
        owner->plugInDidChange(m_slot);
}

// ---- Data for displays ----

std::shared_ptr<KxDSPDataSource> DfPlugIn::createDataSourceOfType(KxDSPDataSourceType type) const
{
    return PnPlugInDataSource(pelionDocument(), instID(), m_slot, type);
}

QStringList DfPlugIn::supportedPlaybackFileExtensions()
{
    return {playbackFileExtensions.begin(), playbackFileExtensions.end()};
}
