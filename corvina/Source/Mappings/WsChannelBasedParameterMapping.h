// What mappings have in common whose target lives on a channel of the mixer. Main thread only.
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

    // Whether it drives one parameter of the channel, which its index() names. Lists and displays of a plug-in's data
    // do not, and have no index.
    virtual bool isChannelParameter() const = 0;
    // An equal mapping, asleep, that is never this very object, which copy() may return: each slot has one of its own.
    virtual std::shared_ptr<WsMapping> distinctCopy() const = 0;
    // The same for another channel.
    virtual std::shared_ptr<WsMapping> copyForChannel(const std::shared_ptr<WsAbstractChannel>& channel) const = 0;

    // The node calls these when its channels come into use, and before they go out of it. An awake mapping follows its
    // channel.
    virtual void awakeInChannel(const std::shared_ptr<WsAbstractChannel>& channel) = 0;
    virtual void sleepInChannel() = 0;
};

// The editable form of such a mapping, which mutableCopy() returns. Nodes store the plain form.
class WsMutableChannelBasedParameterMapping {
public:
    virtual ~WsMutableChannelBasedParameterMapping() = default;

    // Takes the channel's identity, too. Null keeps the old identity.
    virtual void setChannel(const std::shared_ptr<WsAbstractChannel>& channel) = 0;
};

// A mapping whose target belongs to the plug-in in a slot, so that it moves and leaves with that plug-in.
class WsPlugInBasedParameterMapping {
public:
    virtual ~WsPlugInBasedParameterMapping() = default;

    virtual int plugInSlot() const = 0;
    // A mapping of the same kind and with the same settings, asleep, for the plug-in in another place.
    virtual std::shared_ptr<WsMapping> copyForChannelAndSlot(
        const std::shared_ptr<WsAbstractChannel>& channel, int slot) const = 0;
};
