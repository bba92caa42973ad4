// A mapping to a control of the channel strip itself: solo, volume, mute, pan, expression, or the volume or mute of a
// send. Its index is a BaseplateParameter. Volumes run from 0 to 0x7F000000, and pan from 0 to 127.
#pragma once

#include "corvina/Source/Mappings/Channel/WsAbstractChannelParameterMapping.h"

class WsMutableBaseplateParameterMapping;

class WsBaseplateParameterMapping : public WsAbstractChannelParameterMapping {
public:
    static std::shared_ptr<WsBaseplateParameterMapping> mappingWithChannelParameterIndex(
        const std::shared_ptr<WsAbstractChannel>& channel, int32_t parameterIndex);

    WsBaseplateParameterMapping() = default;
    WsBaseplateParameterMapping(const std::shared_ptr<WsAbstractChannel>& channel, int32_t parameterIndex);
    WsBaseplateParameterMapping(const WsBaseplateParameterMapping& other) : WsAbstractChannelParameterMapping(other) {}

    Kind kind() const override { return Kind::Baseplate; }
    int32_t midiStatus() const override;
    bool isSendMuteMapping() const;

    // -1 for an index that names no control.
    int32_t longValue() const override;
    int32_t currentValueToSave() const override;
    int32_t maxLongValue() const override;
    int32_t defaultLongValue() const override;
    uint32_t controlFlags() const override;

    // While the mapping is awake, a send is named after its destination.
    QString name() const override;
    QString stringForLongValue(int32_t value) const override;
    QString editingStringForLongValue(int32_t value) const override;
    bool canConvertStringValue() const override;
    std::optional<int32_t> longValueForString(const QString& string) const override;

    // Converts volume ranges, which had 7 bits in those archives.
    void convertToV2MappingWithChannel(const WsAbstractChannel& channel) override;

    std::shared_ptr<WsMapping> distinctCopy() const override { return construct<WsBaseplateParameterMapping>(*this); }
    bool isEqual(const Object& other) const override;
    size_t hash() const override;
    void encodeWithCoder(Coder& coder) const override;
    // Old mappings that went to all channels are read as WsTranslatingMIDIParameterMapping.
    std::shared_ptr<Object> initWithCoder(Coder& coder) override;

    // ---- Offered: Corvina does not call these ----

    std::shared_ptr<WsMutableBaseplateParameterMapping> mutableCopy() const;

private:
    void followChannel(const std::shared_ptr<WsAbstractChannel>& channel) override;
    void fixSendMuteMapping(const WsAbstractChannel& channel);
    void recacheName();

    bool m_shouldFixSendMuteMapping = false;
    Guarded<QString> m_cachedName;
};

class WsMutableBaseplateParameterMapping
    : public WsMutableAbstractChannelParameterMapping<WsBaseplateParameterMapping> {
public:
    using WsMutableAbstractChannelParameterMapping::WsMutableAbstractChannelParameterMapping;
};
