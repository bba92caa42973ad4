// Selects one of a plug-in's setting files by number. The folders are read when the mapping wakes, and again whenever
// the plug-in's setting changes.
#pragma once

#include <QStringList>

#include "corvina/Source/Mappings/Channel/WsPlugInParameterMapping.h"

class WsPlugInPresetNumberMapping : public WsPlugInParameterMapping {
public:
    static std::shared_ptr<WsPlugInPresetNumberMapping> mappingWithChannelSlot(
        const std::shared_ptr<WsAbstractChannel>& channel, int slot)
    {
        return make<WsPlugInPresetNumberMapping>(channel, slot, 0);
    }
    static std::shared_ptr<WsPlugInPresetNumberMapping> mappingWithChannelPlugIn(
        const std::shared_ptr<WsAbstractChannel>& channel, const std::shared_ptr<DfPlugIn>& plugIn)
    {
        return make<WsPlugInPresetNumberMapping>(channel, plugIn, 0);
    }
    using WsPlugInParameterMapping::WsPlugInParameterMapping;
    WsPlugInPresetNumberMapping() = default;
    WsPlugInPresetNumberMapping(const WsPlugInPresetNumberMapping& other) : WsPlugInParameterMapping(other) {}

    Kind kind() const override { return Kind::PlugInPresetNumber; }
    int32_t midiStatus() const override { return 0; }
    // An instrument has another number where the library has others: no patch may load it by that.
    uint32_t controlFlags() const override;

    // The value while the plug-in's setting is not one of the files. Its fraction is 0 and its text is empty.
    static constexpr int32_t notFound = INT32_MAX;
    int32_t longValue() const override;
    int32_t maxLongValue() const override;
    float floatValue() const override;

    QString name() const override { return tr("Preset number"); }
    QString stringForLongValue(int32_t value) const override;
    QString stringValue() const override;
    bool canConvertStringValue() const override { return false; }

    // Not real-time safe: has the main thread call loadPreset().
    void loadPlugInSettingFromControllerWithIndex(const std::optional<WsController>& from, int32_t index) override;
    // Loads the file that was requested last, if there is a file with that number. Main thread.
    void loadPreset();

    std::shared_ptr<WsMapping> distinctCopy() const override { return construct<WsPlugInPresetNumberMapping>(*this); }

private:
    void readPlugIn(DfPlugIn& plugIn) override;
    QStringList settingPaths() const { return plugIn() ? m_settingPaths.get() : QStringList(); }

    std::atomic<int32_t> m_plugInSettingIndex = 0;
    Guarded<QStringList> m_settingPaths;
};
