// Shows the meters of a channel on a screen control. It sends nothing. Levels are amplitudes, 1 for full scale.
#pragma once

#include "corvina/Source/Mappings/Channel/WsAbstractChannelParameterMapping.h"

class WsMutableLevelParameterMapping;

class WsLevelParameterMapping : public WsAbstractChannelParameterMapping {
public:
    // The values of the parameter index.
    enum Meters : int32_t { Input = 0, Output = 1 };
    static std::shared_ptr<WsLevelParameterMapping> levelMappingWithChannelParameterIndex(
        const std::shared_ptr<WsAbstractChannel>& channel, int32_t parameterIndex);

    WsLevelParameterMapping() = default;
    WsLevelParameterMapping(const std::shared_ptr<WsAbstractChannel>& channel, int32_t parameterIndex);
    WsLevelParameterMapping(const WsLevelParameterMapping& other) : WsAbstractChannelParameterMapping(other) {}

    Kind kind() const override { return Kind::Level; }
    int32_t destination() const override { return -1; }
    int32_t midiStatus() const override { return 0; }
    bool supportsMappingRelation() const override { return false; }
    bool filterMapping() const override { return true; }
    bool wantsFastUpdate() const override { return true; }

    // The number of meters.
    int numLevels() const;
    // The level of one meter; -1 for an unknown parameter index.
    float floatValueAtIndex(int meter) const;
    float peakValueAtIndex(int meter) const;
    // The mean level and the highest peak of all meters, as counted by the last call of numLevels(); 0 before its first
    // call.
    float floatValue() const override;
    float peakValue() const;
    // The level of the first meter, limited to full scale.
    int32_t longValue() const override;
    int32_t maxLongValue() const override { return INT32_MAX; }

    QString name() const override;
    QString stringForLongValue(int32_t value) const override { return stringForDoubleValue(value); }
    QString stringForDoubleValue(double level) const;
    QString stringValue() const override { return stringForDoubleValue(peakValue()); }

    std::shared_ptr<WsMapping> distinctCopy() const override { return construct<WsLevelParameterMapping>(*this); }
    bool isEqual(const Object& other) const override;

    // ---- Offered: Corvina does not call these ----

    std::shared_ptr<WsMutableLevelParameterMapping> mutableCopy() const;

private:
    mutable std::atomic<int> m_levels = 0;
};

class WsMutableLevelParameterMapping : public WsMutableAbstractChannelParameterMapping<WsLevelParameterMapping> {
public:
    using WsMutableAbstractChannelParameterMapping::WsMutableAbstractChannelParameterMapping;
};
