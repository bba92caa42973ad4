// A second place for a channel, in another node: both use the same strip. Main thread only.
#pragma once

#include "corvina/Source/Mixer/Models/WsAbstractChannel.h"

class WsChannelAlias : public WsAbstractChannel {
public:
    // A new alias for a node. For an alias, makes another alias of its original channel.
    static std::shared_ptr<WsChannelAlias> aliasOfChannel(const std::shared_ptr<WsAbstractChannel>& channel);

    // The same for a channel that was copied in order to be pasted as an alias, with its mappings.
    static std::shared_ptr<WsChannelAlias> aliasOfArchivedChannel(
        const std::shared_ptr<WsAbstractChannel>& channel, Coder& coder);

    using WsAbstractChannel::WsAbstractChannel;
    bool isAlias() const override { return true; }
    // Returns the alias itself while its original channel is unknown.
    std::shared_ptr<WsAbstractChannel> originalChannel() override;
    // An alias can be loaded before its original channel; it has no strip until then.
    void setOriginalChannel(const std::shared_ptr<WsAbstractChannel>& channel);

    // In patch files, an alias includes the strip of its original channel, for concerts that do not have that channel.
    // If the delegate lists the alias as unresolved, reading returns a new channel with that strip.
    void encodeWithCoder(Coder& coder) const override;
    std::shared_ptr<Object> initWithCoder(Coder& coder) override;

private:
    std::weak_ptr<WsAbstractChannel> m_original;
};
