/*
 * Translates between the choices in the Duet's panel and the settings of the unit. The type of an
 * input is not stored: inputType() finds it by comparing three stored settings with a table, and
 * setInputToMicLineLevel() writes the same table row back. The gain range follows from that type,
 * the phantom power and the limit option, so a change of any of these affects which gains
 * accepted() lets through. Everything else is left to ApogeeUnits.
 */
#include "kxapogeesupport/ui/DuetSettings.h"

#include <QCoreApplication>
#include <algorithm>
#include <array>

namespace {

const QString micLineKey = QStringLiteral("InputsAnalogMicLineSelectOnChannel");
const QString lineLevelKey = QStringLiteral("InputsAnalogGainSelectOnChannel");
const QString connectorKey = QStringLiteral("InputsAnalogXLRInstrumentSelectOnChannel");
const QString gainKey = QStringLiteral("InputsAnalogGainOnChannel");
const QString phantomKey = QStringLiteral("InputsAnalogPhantomPowerOnChannel");
constexpr int instrumentConnector = 1;
constexpr int xlrConnector = 2;

struct InputParts {
    int micLine;
    int lineLevel;
    int connector;
};
// The index is the InputType, so the rows must keep the order of the enum. Microphone {1, 0, 2}
// and instrument {1, 0, 1} differ in the connector alone.
constexpr std::array<InputParts, 4> inputTypes {
    {{0, 0, xlrConnector}, {0, 1, xlrConnector}, {1, 0, xlrConnector}, {1, 0, instrumentConnector}}};

// The context must match the one in the translation files; otherwise Qt returns the English text.
QString tr(const char* text) { return QCoreApplication::translate("ApogeeDuetSetupController", text); }

}  // namespace

DuetSettings::DuetSettings() : ApogeeUnits(apogee::Model::Duet, "Duet")
{
    // The base constructor has read the units but cannot reach the derivedKeys() of this class, so
    // the first announcement is made here.
    if (numberOfConnectedUnits() > 0)
        showUnit(0);
}

QStringList DuetSettings::derivedKeys() const
{
    // Includes the gains, as their ranges may have changed.
    QStringList keys {"hasUnits", "outputType", "canAdjustLevel", "information", "metersRow"};
    for (const char* number : {"0", "1"})
        keys += {QString("inputType") + number, QString("canAdjustGain") + number, QString("canBePowered") + number,
            gainKey + number};
    return keys;
}

QVariant DuetSettings::derivedValue(const QString& key) const
{
    // Gives -1 for keys that do not end in a digit; the branches for inputs are the ones that use
    // it.
    const int channel = key.isEmpty() ? 0 : key.back().digitValue();
    if (key.startsWith("inputType"))
        return inputType(channel);
    // Relies on the order of the enum: true for microphone and instrument, false for both line
    // types and for NoType, which is -1.
    if (key.startsWith("canAdjustGain"))
        return inputType(channel) > SensitiveLineType;
    if (key.startsWith("canBePowered"))
        return inputType(channel) == MicrophoneType;
    if (key == "outputType")
        return std::max(stored("OutputsAnalogLineGainSelectOnMainChannel") - 1, 0);  // 0 until one was chosen
    if (key == "canAdjustLevel")
        return derivedValue("outputType") == 0;
    if (key == "information")
        return informativeText();
    if (key == "metersRow")
        return stored("GeneralMeterDisplaySelect") == 0;
    return ApogeeUnits::derivedValue(key);
}

// Reverses derivedValue(): output type 2 is stored as 3, and metersRow 0 is stored as 1, any other
// row as 0. Without a unit nothing changes, but known keys are still accepted.
bool DuetSettings::setValueForKey(const QVariant& value, const QString& key)
{
    if (numberOfConnectedUnits() == 0)
        return hasKey(key);
    if (key.startsWith("inputType"))
        setInputToMicLineLevel(key.back().digitValue(), value.toInt());
    else if (key == "outputType")
        change("OutputsAnalogLineGainSelectOnMainChannel", value.toInt() + 1);
    else if (key == "metersRow")
        change("GeneralMeterDisplaySelect", value.toInt() == 0);
    else
        return ApogeeUnits::setValueForKey(value, key);
    return true;
}

int DuetSettings::accepted(const Setting& setting, int value) const
{
    // Gains are limited to the range of the current input type rather than to that of the
    // property. For a microphone with the limited range and no phantom power, a request for 15
    // becomes 20.
    if (!keyOf(setting).startsWith(gainKey))
        return ApogeeUnits::accepted(setting, value);
    const auto [least, most] = gainRange(setting.channel);
    return std::clamp(value, least, most);
}

// ---- Inputs --------------------------------------------------------------------------------------------------------

DuetSettings::InputType DuetSettings::inputType(int channel) const
{
    const auto number = QString::number(channel);
    // Missing entries read as 0. As no row has connector 0, an input whose connector is unknown
    // ends up as NoType.
    const int micLine = stored(micLineKey + number);
    const int lineLevel = stored(lineLevelKey + number);
    const int connector = stored(connectorKey + number);
    for (size_t type = 0; type < inputTypes.size(); ++type) {
        const auto& parts = inputTypes[type];
        // An instrument input may also report level 2: the values 1, 2, 1 for input, level and
        // connector still give InstrumentType.
        const bool isLevel = lineLevel == parts.lineLevel || (type == InstrumentType && lineLevel == 2);
        if (micLine == parts.micLine && isLevel && connector == parts.connector)
            return InputType(type);
    }
    return NoType;
}

// The unit only keeps level and connector if it already knows the kind of input, and vice versa: send them twice.
void DuetSettings::setInputToMicLineLevel(int channel, int type)
{
    // A type outside the table, including NoType, selects the sensitive line input.
    const auto& parts = inputTypes[size_t(type >= 0 && type <= InstrumentType ? type : SensitiveLineType)];
    const auto number = QString::number(channel);
    // All three are stored before the first one is sent, so that hear() recognises the unit's
    // reports of these values and ignores them.
    store(connectorKey + number, parts.connector, actUnitID());
    store(micLineKey + number, parts.micLine, actUnitID());
    store(lineLevelKey + number, parts.lineLevel, actUnitID());
    const auto sendPlace = [&] {
        send(lineLevelKey + number, parts.lineLevel, actUnitID());
        send(connectorKey + number, parts.connector, actUnitID());
    };
    sendPlace();
    send(micLineKey + number, parts.micLine, actUnitID());
    sendPlace();
    // Takes over what the unit has really kept. This writes to the dictionary without notifying
    // observers, hence announceAll().
    readHardwareStates(actUnitID());
    announceAll();
}

std::pair<int, int> DuetSettings::gainRange(int channel) const
{
    const bool isInstrument = inputType(channel) == InstrumentType;
    // The full range spans 65 dB, the limited one 55 dB. The limit lowers the top for instruments
    // and for inputs with phantom power, but raises the bottom from 10 to 20 for the others.
    if (stored("LimitedGainRange") == 0)
        return isInstrument ? std::pair(0, 65) : std::pair(10, 75);
    if (isInstrument)
        return {0, 55};
    return stored(phantomKey + QString::number(channel)) != 0 ? std::pair(10, 65) : std::pair(20, 75);
}

QString DuetSettings::informativeText() const
{
    if (numberOfConnectedUnits() == 0)
        return {};
    // A unit that does not report this setting gets the text for 0; values above 3 give no text.
    switch (stored("MuteBehavior")) {
    case 0:
        return tr("Press and hold the rotary encoder on Apogee Duet to mute the main output. The headphones are always "
                  "on.");
    case 1:
        return tr("Press and hold the rotary encoder on Apogee Duet to mute the headphones. The main output is always "
                  "on.");
    case 2: return tr("Press and hold the rotary encoder on Apogee Duet to mute both the main output and headphones.");
    case 3:
        return tr("Press and hold the rotary encoder on Apogee Duet to toggle between muted main output and muted "
                  "headphones.");
    default: return {};
    }
}
