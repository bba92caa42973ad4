// The identity of a mixer channel: its type, its number within the type from 0 on, and which alias of the channel it
// is. Immutable and thread-safe; used as a key of dictionaries.
#pragma once

#include <memory>

#include "corvina/Source/Mixer/Models/WsChannelType.h"
#include "platform/model/values/Object.h"

class WsChannelID : public Object {
public:
    // Alias 0 is the channel itself.
    explicit WsChannelID(WsChannelType type = WsChannelType::Audio, qint32 index = 0, qint32 aliasIndex = 0)
        : m_type(type), m_index(index), m_aliasIndex(aliasIndex)
    {
    }
    std::shared_ptr<WsChannelID> copyWithAliasIndex(qint32 aliasIndex) const
    {
        return std::make_shared<WsChannelID>(m_type, m_index, aliasIndex);
    }

    WsChannelType type() const { return m_type; }
    qint32 index() const { return m_index; }
    qint32 aliasIndex() const { return m_aliasIndex; }
    // Below 0, 0 or above 0: by type, then index, then alias.
    int compare(const WsChannelID& other) const;

    bool isEqual(const Object& other) const override;
    size_t hash() const override;
    QString description() const override;

    void encodeWithCoder(Coder& coder) const override;
    // Throws ArchiveError if the archive does not contain the identity of a channel.
    std::shared_ptr<Object> initWithCoder(Coder& coder) override;

private:
    WsChannelType m_type;
    qint32 m_index;
    qint32 m_aliasIndex;
};
