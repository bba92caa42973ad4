#include "corvina/Source/Mixer/Models/DfPlugIn.h"

#include <QFileInfo>

#include "corvina/Source/Controllers/WsDocument.h"
#include "pelionpro/core/PnPlugIn.h"
#include "pelionpro/core/PnStrip.h"
#include "platform/base/Bytes.h"
#include "platform/base/Log.h"

WsDocument* DfPlugIn::document() const { return channel() ? channel()->document() : nullptr; }

PNDOCUMENT DfPlugIn::pelionDocument() const { return document() ? document()->pelionDocument() : nullptr; }

qint32 DfPlugIn::instID() const { return channel() ? channel()->instID() : -1; }

// ---- What it is ----

qint32 DfPlugIn::catalogueIndex() const
{
    if (m_slot < 0)
        return m_catalogueIndex;
    const auto insert = PnInsertGet(pelionDocument(), instID(), m_slot);
    return insert ? insert->plugIn : -1;
}

qint32 DfPlugIn::configuration() const
{
    const auto insert = m_slot < 0 ? std::nullopt : PnInsertGet(pelionDocument(), instID(), m_slot);
    return insert ? insert->configuration : m_configuration;
}

const PnPlugInRecord* DfPlugIn::record() const { return PnPlugInRecordAt(catalogueIndex()); }

qint32 DfPlugIn::plugInID() const { return record() ? record()->id : 0; }
qint32 DfPlugIn::productID() const { return record() ? record()->productID : 0; }
bool DfPlugIn::isPelionPlugIn() const { return record() && record()->isOwn; }
bool DfPlugIn::isInstrument() const { return record() && record()->isInstrument; }
bool DfPlugIn::isSampler() const { return record() && record()->typeCode == bytes::fourCC("SAM1"); }
QString DfPlugIn::shortName() const { return record() ? QString::fromStdString(record()->shortName) : QString(); }

QString DfPlugIn::menuName() const
{
    if (const auto* known = record()) {
        const auto name = QString::fromStdString(known->menuName);
        const auto form = size_t(configuration());
        const bool isMultiOutput = form < known->configurations.size() && known->configurations[form].outputBuses > 1;
        return isMultiOutput ? tr("%1 (Multi Output)").arg(name) : name;
    }
    const auto insert = PnInsertGet(pelionDocument(), instID(), m_slot);
    return insert ? QString::fromStdString(insert->name) : QString();
}

bool DfPlugIn::fitsChannels(int count) const
{
    return record() && (record()->isInstrument || std::ranges::any_of(record()->configurations, [=](const auto& one) {
        return one.inputs == count && one.outputs == count;
    }));
}

bool DfPlugIn::isLoaded() const
{
    const auto insert = PnInsertGet(pelionDocument(), instID(), m_slot);
    return insert && insert->isLoaded;
}

int DfPlugIn::compare(const DfPlugIn& other) const
{
    return (channel() ? channel()->indexInParent() : -1) - (other.channel() ? other.channel()->indexInParent() : -1);
}

bool DfPlugIn::isBypass() const
{
    return isLoaded() && PnStripGetParam(pelionDocument(), instID(), -1, kPnBypass + m_slot) != 0;
}

void DfPlugIn::setBypass(bool bypasses)
{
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

const PnParamRecord* DfPlugIn::param(int index) const
{
    auto found = m_params.find(index);
    if (found == m_params.end()) {
        const auto param = PnPlugInParamRecord(pelionDocument(), instID(), m_slot, index);
        if (!param)
            return nullptr;
        found = m_params.emplace(index, *param).first;
    }
    return &found->second;
}

int DfPlugIn::numberOfParams() const { return PnPlugInParamCount(pelionDocument(), instID(), m_slot); }

QString DfPlugIn::paramName(int index) const
{
    return param(index) ? QString::fromStdString(param(index)->name) : QString();
}

QString DfPlugIn::paramPath(int index) const
{
    return param(index) ? QString::fromStdString(param(index)->path) : QString();
}

qint32 DfPlugIn::valueLimitOfParam(int index) const { return param(index) ? param(index)->limit : 0; }
qint32 DfPlugIn::defaultLongValueOfParam(int index) const { return param(index) ? param(index)->defaultValue : 0; }
quint32 DfPlugIn::controlFlags(int index) const { return param(index) ? quint32(param(index)->flags) : 0; }
bool DfPlugIn::isParamReadOnly(int index) const { return controlFlags(index) & kPnParamReadOnly; }
bool DfPlugIn::isParamHidden(int index) const { return controlFlags(index) & kPnParamHidden; }
bool DfPlugIn::isParamAutomatable(int index) const { return !(controlFlags(index) & kPnParamNotAutomatable); }

qint32 DfPlugIn::longValueOfParam(int index) const
{
    return PnStripGetParam(pelionDocument(), instID(), m_slot, index);
}

float DfPlugIn::floatValueOfParam(int index) const
{
    const auto limit = valueLimitOfParam(index);
    return limit > 0 ? float(double(longValueOfParam(index)) / limit) : 0;
}

QString DfPlugIn::stringValueOfParamWithValue(int index, qint32 value) const
{
    return QString::fromStdString(PnPlugInParamText(pelionDocument(), instID(), m_slot, index, value));
}

qint32 DfPlugIn::longValueOfParamForString(int index, const QString& text) const
{
    return PnPlugInParamFromText(pelionDocument(), instID(), m_slot, index, text.toStdString()).value_or(0);
}

// ---- Settings ----

QString DfPlugIn::fullSettingPath() const
{
    return QString::fromStdString(PnPlugInSettingPath(pelionDocument(), instID(), m_slot));
}

QString DfPlugIn::settingName() const { return QFileInfo(fullSettingPath()).fileName(); }

QStringList DfPlugIn::settingPaths() const
{
    QStringList paths;
    for (const auto& path : PnPlugInSettingPaths(pelionDocument(), instID(), m_slot))
        paths.append(QString::fromStdString(path));
    return paths;
}

int DfPlugIn::loadSettingFromFile(const QString& path)
{
    if (path.isEmpty())
        logText("path == nil");
    const int status = PnPlugInLoadFile(pelionDocument(), instID(), m_slot, path.toStdString());
    if (status == 0)
        settingChanged();
    return status;
}

void DfPlugIn::settingChanged()
{
    m_params.clear();
    if (const auto owner = channel())
        owner->plugInDidChange(m_slot);
}
