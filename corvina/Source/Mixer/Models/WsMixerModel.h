// All channels of a concert. Main thread only.
#pragma once

#include "corvina/Source/Mixer/Models/WsAbstractChannel.h"

class WsMixerModel : public Object, public Observable {
public:
    // A new channel that is in no node yet. Null when there can be no more; `error` then says why to the user. Can be
    // undone, like the next one.
    virtual std::shared_ptr<WsAbstractChannel> createChannelWithType(
        WsChannelType type, QString* error = nullptr) = 0;
    virtual void deleteChannels(const WsChannels& channels) = 0;
};
