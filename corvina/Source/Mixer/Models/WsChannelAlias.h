// A channel of another node, in one more place: both are the same strip. Main thread only.
#pragma once

#include "corvina/Source/Mixer/Models/WsAbstractChannel.h"

class WsChannelAlias : public WsAbstractChannel {
public:
    // A new alias, for a node to hold. Also of an alias, whose channel it then stands for.
    static std::shared_ptr<WsChannelAlias> aliasOfChannel(const std::shared_ptr<WsAbstractChannel>& channel);

    // The same for one that was copied to come back as an alias, with its mappings.
    static std::shared_ptr<WsChannelAlias> aliasOfArchivedChannel(
        const std::shared_ptr<WsAbstractChannel>& channel, Coder& coder);

    using WsAbstractChannel::WsAbstractChannel;
    bool isAlias() const override { return true; }
    // The alias itself while its channel is not known.
    std::shared_ptr<WsAbstractChannel> originalChannel() override;
    // An alias can be read before its channel, and does without a strip until then.
    void setOriginalChannel(const std::shared_ptr<WsAbstractChannel>& channel);

    // In a patch file, an alias brings its channel's strip along, for concerts that do not have the channel. Where the
    // delegate lists it as unresolved, reading returns that channel.
    void encodeWithCoder(Coder& coder) const override;
    std::shared_ptr<Object> initWithCoder(Coder& coder) override;

private:
    std::weak_ptr<WsAbstractChannel> m_original;
};
