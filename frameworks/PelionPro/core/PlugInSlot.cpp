/*
 * Holds one plug-in of a strip, either as stored data alone or with a live node in the engine.
 * load() makes the node from m_data and gives it its settings; unload() reads them back before it
 * disposes the node, so the slot can be loaded again. Instruments may become available later than
 * the plug-in that plays them, so the slot remembers which one it waits for, and instrumentCame()
 * completes the choice or the restoring.
 */
#include "frameworks/PelionPro/core/PlugInSlot.h"

#include <algorithm>

#include "frameworks/PelionPro/core/PnRuntime.h"
#include "kxaudioengine/Engine/CDriver.h"
#include "kxaudioengine/Sampler/MDSampler.h"

PlugInSlot::~PlugInSlot()
{
    if (m_live)
        m_engine->DisposePlug(&m_live->node);
}

// Needs a slot that is not loaded, as it does not dispose an earlier node. On failure m_live and
// m_engine stay as they were.
bool PlugInSlot::load(CDriver& engine, int32_t channels)
{
    auto& runtime = PnRuntime::shared();
    const int32_t place = runtime.catalogue.find(m_data);
    if (place < 0)
        return false;
    const auto& record = *runtime.catalogue.at(place);
    const Long inputs = record.isInstrument ? 0 : channels;
    CPlugIn* plugIn = nullptr;
    if (engine.NewPlug(&plugIn, runtime.catalogue.prototype(place), inputs, channels, m_data.configuration) != 0)
        return false;
    m_engine = &engine;
    m_live = std::make_unique<LivePlugIn>(*plugIn);
    // Opened before the settings are restored, since these may refer to the instrument.
    if (!m_data.instrumentPath.empty())
        runtime.instruments.open(m_data.instrumentPath);
    if (!m_data.settings.empty())
        restore(m_data.settings);
    return true;
}

void PlugInSlot::unload()
{
    if (!m_live)
        return;
    // Must come before DisposePlug(), because data() asks the living node.
    m_data = data();
    m_engine->DisposePlug(&m_live->node);
    m_live = nullptr;
    m_engine = nullptr;
}

PlugInData PlugInSlot::data() const
{
    PlugInData data = m_data;
    CPlugIn* node = plugIn();
    if (!node)
        return data;
    // Called with null, GetSettings() tells the size; the second call fills the buffer. A negative
    // result counts as no settings.
    data.settings.resize(size_t(std::max(node->GetSettings(nullptr), 0)));
    if (!data.settings.empty())
        node->GetSettings(data.settings.data());
    // If the node plays no known instrument, the remembered path stays, so an instrument that has
    // not come yet is not forgotten.
    if (const auto path = PnRuntime::shared().instruments.pathPlayedBy(*node))
        data.instrumentPath = *path;
    return data;
}

// Needs a live plug-in. If 100 bytes are stored and the plug-in reports 160, it gets a buffer of
// 160 with zeros at the end, but is still told 100.
bool PlugInSlot::setSettings(const std::vector<uint8_t>& settings)
{
    CPlugIn& node = *plugIn();
    // What a plug-in reads of its settings without asking their size must be there.
    auto whole = settings;
    whole.resize(std::max(settings.size(), size_t(std::max(node.GetSettings(nullptr), 0))));
    return node.SetSettings(whole.data(), Long(settings.size()), 0) == 0;
}

bool PlugInSlot::takeSetting(const PlugInData& setting, const std::string& path)
{
    if (setting.typeCode != m_data.typeCode || setting.makerCode != m_data.makerCode)
        return false;
    if (!setting.instrumentPath.empty())
        PnRuntime::shared().instruments.open(setting.instrumentPath);
    // m_data changes only after a live plug-in has accepted the settings. Without one they are
    // just stored, for load() to apply.
    if (m_live && !setSettings(setting.settings))
        return false;
    m_data.settings = setting.settings;
    m_data.instrumentPath = setting.instrumentPath;
    m_data.settingPath = path;
    return true;
}

// ---- Instruments ---------------------------------------------------------------------------------------------------

bool PlugInSlot::takesInstruments() const { return dynamic_cast<MDSampler*>(plugIn()) != nullptr; }

// If the instrument is not known yet, instrumentCame() does nothing now, and m_chosenInstrument
// keeps the choice for a later call with the same path.
void PlugInSlot::playInstrument(const std::string& path)
{
    m_chosenInstrument = path;
    PnRuntime::shared().instruments.open(path);
    instrumentCame(path);
}

void PlugInSlot::instrumentCame(const std::string& path)
{
    auto& instruments = PnRuntime::shared().instruments;
    const auto index = instruments.indexOf(path);
    if (!takesInstruments() || !index)
        return;
    if (m_chosenInstrument == path) {
        // With the settings that come with it.
        m_chosenInstrument.clear();
        // The control counts from 1: the instrument at index 0 has the value 1.
        plugIn()->SetControlValue(kControlInstrument, *index + 1);
    } else if (m_data.instrumentPath == path && !instruments.pathPlayedBy(*plugIn())) {
        // The instrument of the stored data has come and the node plays none yet, so its current
        // settings are given to it again.
        restore(data().settings);
    }
}

void PlugInSlot::restore(const std::vector<uint8_t>& settings)
{
    auto& instruments = PnRuntime::shared().instruments;
    // Set only during setSettings(), to tell which instrument the settings belong to.
    instruments.restoredPath = m_data.instrumentPath;
    setSettings(settings);
    instruments.restoredPath.reset();
}
