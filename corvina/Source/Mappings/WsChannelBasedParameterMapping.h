// Interface of mappings whose target is on a mixer channel. Main thread only.
#pragma once

#include <memory>

class WsAbstractChannel;
class WsChannelID;
class WsMapping;

class WsChannelBasedParameterMapping {
public:
    virtual ~WsChannelBasedParameterMapping() = default;

    virtual std::shared_ptr<WsChannelID> channelID() const = 0;
    // Null while the mapping sleeps.
    virtual std::shared_ptr<WsAbstractChannel> channel() const = 0;

    // Whether the mapping drives a parameter of the channel, the one given by index(). Lists and displays of a
    // plug-in's data do not, and have no index.
    virtual bool isChannelParameter() const = 0;
    // Returns an equal, sleeping mapping that is always a new object. copy() may return the same object, but each slot
    // needs a mapping of its own.
    virtual std::shared_ptr<WsMapping> distinctCopy() const = 0;
    // The same for another channel.
    virtual std::shared_ptr<WsMapping> copyForChannel(const std::shared_ptr<WsAbstractChannel>& channel) const = 0;

    // Called by the node when its channels come into use, and before they go out of use. While awake, a mapping
    // observes its channel.
    virtual void awakeInChannel(const std::shared_ptr<WsAbstractChannel>& channel) = 0;
    virtual void sleepInChannel() = 0;
};

// The editable form of such a mapping, as returned by mutableCopy(). Nodes store the plain form.
class WsMutableChannelBasedParameterMapping {
public:
    virtual ~WsMutableChannelBasedParameterMapping() = default;

    // Also takes over the channel's identity. With null, the old identity is kept.
    virtual void setChannel(const std::shared_ptr<WsAbstractChannel>& channel) = 0;
};

// A mapping whose target belongs to the plug-in in a slot. It is moved and removed together with the plug-in.
class WsPlugInBasedParameterMapping {
public:
    virtual ~WsPlugInBasedParameterMapping() = default;

    virtual int plugInSlot() const = 0;
    // Returns a sleeping mapping of the same kind and with the same settings, for a plug-in in another place.
    virtual std::shared_ptr<WsMapping> copyForChannelAndSlot(
        const std::shared_ptr<WsAbstractChannel>& channel, int slot) const = 0;
};
