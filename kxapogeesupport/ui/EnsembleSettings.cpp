/*
 * Adds to ApogeeUnits what is special to the Ensemble: the choice among several units, the clock
 * rules between them, and complete setups. loadFile() checks a file and hands its dictionary to
 * load(), which merges it with the present state of each connected unit, sends the result in a
 * fixed order and reads everything back a second later. saveFile() writes the whole dictionary, so
 * a saved setup covers all units and not just the displayed one. The clock rules depend on the
 * displayed unit, as the first unit leads and the others follow.
 */
#include "kxapogeesupport/ui/EnsembleSettings.h"

#include <QDir>
#include <QStandardPaths>
#include <algorithm>

#include "kxfiles/Source/CFileUtilDesktop.h"
#include "platform/base/Log.h"
#include "platform/base/ReadFile.h"
#include "platform/model/archives/PropertyList.h"

namespace {

constexpr int preAmpChannels = 4;
constexpr int channels = 8;
constexpr int leastGain = 10;          // of the panel
constexpr int highestOpticalRate = 3;  // 96 kHz
const QString micLineKey = QStringLiteral("InputsAnalogMicLineSelectOnChannel");
const QString lineLevelKey = QStringLiteral("InputsAnalogGainSelectOnChannel");
const QString gainKey = QStringLiteral("InputsAnalogGainOnChannel");

// In the order in which they must be sent. Clock and digital formats are not included: they only change through the
// panel.
QStringList loadedKeys()
{
    QStringList keys {"GeneralCDMode", "GeneralHoldOverloads", "GeneralMeterDisplaySelect"};
    const auto add = [&](const char* name, int channel) { keys.append(name + QString::number(channel)); };
    // Channels 4 to 7 have no preamplifier, so just their level and soft limit are sent.
    for (int channel = preAmpChannels; channel < channels; ++channel) {
        add("InputsAnalogGainSelectOnChannel", channel);
        add("InputsAnalogSoftLimitOnChannel", channel);
    }
    // Within a channel, gain and level come before the choice between microphone and line, for the
    // same reason as in setInputToMicLineLevel().
    for (int channel = 0; channel < preAmpChannels; ++channel) {
        for (const char* name :
            {"InputsAnalogGainOnChannel", "InputsAnalogGainSelectOnChannel", "InputsAnalogMicLineSelectOnChannel",
                "InputsAnalogGroupSelectOnChannel", "InputsAnalogPhantomPowerOnChannel",
                "InputsAnalogPhaseInvertOnChannel", "InputsAnalogSoftLimitOnChannel"})
            add(name, channel);
    }
    for (int channel = 0; channel < channels; ++channel)
        add("OutputsAnalogLineGainSelectOnChannel", channel);
    return keys
        + QStringList {"OutputsHeadphone0Level", "OutputsHeadphone0SourceSelect", "OutputsHeadphone1Level",
            "OutputsHeadphone1SourceSelect", "OutputsMainFormatSelect", "OutputsMainLevel", "UnitIdentify",
            "LoopSyncDisable", "LoopSyncMasterSelect"};
}

}  // namespace

EnsembleSettings::EnsembleSettings() : ApogeeUnits(apogee::Model::Ensemble, "Apogee")
{
    // Done here and not in the base constructor, where the derivedKeys() of this class could not
    // be called yet.
    if (numberOfConnectedUnits() > 0)
        showUnit(0);
}

// ---- Keys ----------------------------------------------------------------------------------------------------------

QStringList EnsembleSettings::derivedKeys() const
{
    QStringList keys {
        "hasUnits", "units", "UnitSelect", "loopSyncMaster", "hasOneUnit", "clockSources", "convertsOutputs"};
    for (int channel = 0; channel < preAmpChannels; ++channel)
        keys.append("isMicrophone" + QString::number(channel));
    return keys;
}

QVariant EnsembleSettings::derivedValue(const QString& key) const
{
    if (key == "units")
        return unitNames();
    if (key == "UnitSelect")
        return actUnitID();
    // The first unit is the master, whichever one is displayed.
    if (key == "loopSyncMaster")
        return 0;
    if (key == "hasOneUnit")
        return numberOfConnectedUnits() == 1;
    if (key == "clockSources")
        return clockSources();
    if (key == "convertsOutputs")
        return stored("GeneralSampleRateConversionSelect") >= 4;
    if (key.startsWith("isMicrophone"))
        return stored(micLineKey + key.back()) != 0;
    return ApogeeUnits::derivedValue(key);
}

bool EnsembleSettings::setValueForKey(const QVariant& value, const QString& key)
{
    const int number = value.toInt();
    if (key == "UnitSelect") {
        // A number without a unit is ignored. The result is still true, because the key itself is
        // known.
        if (number >= 0 && number < numberOfConnectedUnits())
            showUnit(number);
    } else if (key == "GeneralClockSelect") {
        selectClock(number);
    } else if (key.startsWith(micLineKey) && settingOf(key)) {
        // settingOf() has confirmed that the key ends in a valid channel digit, so digitValue()
        // cannot be -1 here.
        setInputToMicLineLevel(key.back().digitValue(), number);
    } else {
        return ApogeeUnits::setValueForKey(value, key);
    }
    return true;
}

int EnsembleSettings::accepted(const Setting& setting, int value) const
{
    value = ApogeeUnits::accepted(setting, value);
    // Raises a requested gain of 3 to 10. Loaded setups do not pass through here, so a lower gain
    // from a file is sent as it is if the property accepts it.
    return keyOf(setting).startsWith(gainKey) ? std::max(value, leastGain) : value;
}

// Sends the level first, so that the new input is never heard at the wrong level.
void EnsembleSettings::setInputToMicLineLevel(int channel, int isMicrophone)
{
    const auto number = QString::number(channel);
    // Stored before anything is sent, so that hear() finds the value already there when the unit
    // reports it.
    store(micLineKey + number, isMicrophone, actUnitID());
    // A microphone input is governed by its gain, a line input by its level setting. Switching
    // input 2 to microphone sends "InputsAnalogGainOnChannel2" first, then
    // "InputsAnalogMicLineSelectOnChannel2". If the unit has not reported the level, only the
    // input is switched.
    const auto levelKey = (isMicrophone ? gainKey : lineLevelKey) + number;
    if (const auto level = stored(levelKey, actUnitID()); level.isValid())
        send(levelKey, level.toInt(), actUnitID());
    send(micLineKey + number, isMicrophone, actUnitID());
}

// A command without a lasting value: it is sent but not stored.
void EnsembleSettings::clearOverloads() { send("GeneralClearOvers", 0, actUnitID()); }

// ---- Units and clocks ----------------------------------------------------------------------------------------------

QStringList EnsembleSettings::unitNames() const
{
    QStringList names;
    for (int unit = 0; unit < numberOfConnectedUnits(); ++unit)
        names.append(QString::fromStdString(m_model.nameOfUnit(unit)));
    return names.isEmpty() ? QStringList("--") : names;  // a "-" that cannot be chosen
}

// With several units, the first one is the clock master of the others, unless each uses its own clock.
bool EnsembleSettings::isSynchronised() const { return numberOfConnectedUnits() > 1 && stored("LoopSyncDisable") == 0; }
// The stored option is that of the displayed unit, so the answer can change when another unit is
// shown.
bool EnsembleSettings::followsAnother() const { return isSynchronised() && actUnitID() != 0; }

QStringList EnsembleSettings::clockSources() const
{
    QStringList sources;
    for (const auto& name : m_model.clockSourcesOfUnit(actUnitID())) {
        // While the units are synchronised, the first one cannot use the word clock, but its
        // followers can. Optical is open up to rate setting 3, and to followers at any rate.
        const bool isOpen = name == "Word Clock" ? !isSynchronised() || followsAnother()
            : name == "Optical" ? followsAnother() || stored("GeneralSampleRateSelect") <= highestOpticalRate
                                : true;
        // Closed sources stay in the list with a leading "-", because the position in the list is
        // the value of "GeneralClockSelect".
        sources.append((isOpen ? "" : "-") + QString::fromStdString(name));
    }
    return sources;
}

// A unit that follows another one uses that unit's clock, whatever was chosen.
void EnsembleSettings::selectClock(int index)
{
    // For a follower this entry is open and has no "-", so the search by plain name finds it. If
    // the unit offers no word clock, the requested index is used.
    const auto wordClock = clockSources().indexOf("Word Clock");
    // Calls the base version on purpose: the one in this class would lead back here without end.
    ApogeeUnits::setValueForKey(followsAnother() && wordClock >= 0 ? int(wordClock) : index, "GeneralClockSelect");
}

// ---- Whole setups --------------------------------------------------------------------------------------------------

void EnsembleSettings::load(const QVariantMap& settings)
{
    // Replaces the whole dictionary, so that stored() now reads the new settings. Entries that
    // belong to no connected unit are kept as well and are saved again with the setup.
    m_prefs = settings;
    // Rejects missing entries, values that are not numbers, and numbers that the property does not
    // accept.
    const auto canHave = [this](const Setting& setting, int unit) {
        const auto value = stored(keyOf(setting), unit);
        bool isNumber = false;
        const int number = value.toInt(&isNumber);
        return isNumber && setting.property->accepts(number);
    };
    for (int unit = 0; unit < numberOfConnectedUnits(); ++unit) {
        // The usable values must be collected before readHardwareStates(), which overwrites them
        // in the dictionary. The reading fills in the present state wherever the setup has nothing
        // usable; then the collected values are put back on top and sent.
        QVariantMap usable;
        for (const auto& setting : this->settings()) {
            if (canHave(setting, unit))
                usable[keyOf(setting)] = stored(keyOf(setting), unit);
        }
        readHardwareStates(unit);
        for (const auto& [key, value] : usable.asKeyValueRange())
            m_prefs[storedKey(key, unit)] = value;
        setHardwareStates(unit, usable);
    }
    showUnit(0);
    // Until the delayed reading, hear() ignores what the units report, so values that arrive while
    // they adjust neither replace the loaded ones nor switch the displayed unit.
    m_isLoading = true;
    m_delayed.cancelAll();
    m_delayed.perform("read", 1, [this] {
        m_isLoading = false;
        for (int unit = 0; unit < numberOfConnectedUnits(); ++unit)
            readHardwareStates(unit);
        announceAll();
    });
}

void EnsembleSettings::setHardwareStates(int unit, const QVariantMap& settings)
{
    send("GeneralClearOvers", 0, unit);
    // Follows the list and not the map, which is sorted by name. Settings that are not in the list
    // are not sent.
    for (const auto& key : loadedKeys()) {
        if (settings.contains(key))
            send(key, settings[key].toInt(), unit);
    }
}

bool EnsembleSettings::loadFile(const QString& path)
{
    constexpr qint64 mostBytes = 1 << 20;
    const QFileInfo file(path);
    // Limits the memory for a wrongly chosen file to 1,048,576 bytes. A missing file has size 0
    // and passes this check, so it is up to readFile() to report it.
    const auto bytes = file.size() <= mostBytes ? readFile(path.toStdString()) : std::nullopt;
    if (!bytes)
        return false;
    const auto settings =
        readPropertyList(QByteArray(reinterpret_cast<const char*>(bytes->data()), qsizetype(bytes->size())));
    if (settings.typeId() != QMetaType::QVariantMap)
        return false;
    auto all = settings.toMap();
    // Keys of this panel look like "Apogee0_GeneralCDMode". A setup with nothing but "Duet0_" keys
    // is therefore refused before anything has changed.
    if (std::ranges::none_of(all.keys(), [](const QString& key) { return key.startsWith("Apogee"); }))
        return false;
    // Becomes part of the dictionary, so the name is also saved with the setup.
    all["PreferencesFileName"] = file.fileName();
    load(all);
    return true;
}

QString EnsembleSettings::saveFile(const QString& path) const
{
    QString problem;
    const auto data = writePropertyList(m_prefs, PropertyListFormat::Xml, &problem);
    if (data.isEmpty())
        return problem;
    const auto error = replaceChosenFile(path.toStdString(), std::string_view(data.data(), size_t(data.size())));
    return error ? QString::fromStdString(error.message()) : QString();
}

void EnsembleSettings::writeLastSetting()
{
    // Empty until the first success, so the first call writes even if there are no settings at
    // all.
    if (m_lastWritten == m_prefs)
        return;
    const auto folder = QStandardPaths::writableLocation(QStandardPaths::AppConfigLocation);
    QDir().mkpath(folder);
    // After a failure m_lastWritten keeps its old value, so the next call tries again.
    if (const auto problem = saveFile(folder + "/com.korvan.KxApogeeSupport.lastSetting.plist"); !problem.isEmpty())
        logMessage("The last settings of the audio interface are not kept: %s", qUtf8Printable(problem));
    else
        m_lastWritten = m_prefs;
}
