// A channel of another node, in one more place: both are the same strip. Main thread only.
#pragma once

#include "corvina/Source/Mixer/Models/WsAbstractChannel.h"

class WsChannelAlias : public WsAbstractChannel {
public:
    // A new alias, for a node to hold. Also of an alias, whose channel it then stands for.
    static std::shared_ptr<WsChannelAlias> aliasOfChannel(const std::shared_ptr<WsAbstractChannel>& channel);

    using WsAbstractChannel::WsAbstractChannel;
    bool isAlias() const override { return true; }
    // The alias itself while its channel is not known.
    std::shared_ptr<WsAbstractChannel> originalChannel() override;
    // An alias can be read before its channel, and does without a strip until then.
    void setOriginalChannel(const std::shared_ptr<WsAbstractChannel>& channel);

    void encodeWithCoder(Coder& coder) const override;
    std::shared_ptr<Object> initWithCoder(Coder& coder) override;

private:
    std::weak_ptr<WsAbstractChannel> m_original;
};
