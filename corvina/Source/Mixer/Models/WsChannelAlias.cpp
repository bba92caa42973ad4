/*
 * Creates, saves and loads aliases, which refer weakly to their original channel and share its
 * state. When nodes are copied or imported, an alias can carry the whole strip along; otherwise it
 * stores its identity and name. Reading looks up the original by UUID and gives either an alias
 * bound to it, an alias still waiting for it, or an ordinary channel built from the archived
 * strip.
 */
#include "corvina/Source/Mixer/Models/WsChannelAlias.h"

#include "corvina/Source/Mixer/Models/ChannelMappings.h"
#include "corvina/Source/Mixer/Models/WsConcreteChannel.h"
#include "corvina/Source/Mixer/Models/WsMixerModel.h"
#include "corvina/Source/Models/Archives/WsUnarchiverDelegate.h"
#include "corvina/Source/Models/ConcertDocument.h"
#include "platform/model/archives/Coder.h"

std::shared_ptr<WsChannelAlias> WsChannelAlias::aliasOfChannel(const std::shared_ptr<WsAbstractChannel>& channel)
{
    const auto original = channel->originalChannel();
    const auto alias = make<WsChannelAlias>(original->newAliasID());
    alias->setDocument(original->document());
    alias->setOriginalChannel(original);
    return alias;
}

std::shared_ptr<WsAbstractChannel> WsChannelAlias::originalChannel()
{
    const auto original = m_original.lock();
    // The reference is weak, so an alias does not keep its original alive. Once that is gone, the
    // alias stands for itself again.
    return original ? original : self(this);
}

void WsChannelAlias::setOriginalChannel(const std::shared_ptr<WsAbstractChannel>& channel)
{
    m_original = channel;
    shareWith(*channel);
}

std::shared_ptr<WsChannelAlias> WsChannelAlias::aliasOfArchivedChannel(
    const std::shared_ptr<WsAbstractChannel>& channel, Coder& coder)
{
    const auto alias = aliasOfChannel(channel);
    alias->decodeMappings(coder);
    return alias;
}

void WsChannelAlias::encodeWithCoder(Coder& coder) const
{
    const auto* delegate = delegateOfCoder(coder);
    const bool isNode = delegate && delegate->isCopyingOrImportingNodes();
    // The strip is written just when there is one to write, which an alias without an original
    // does not have. The base class writes the other values in this case.
    if (isNode && parent() && hasChannelStripSetting() && instID() >= 0) {
        WsAbstractChannel::encodeWithCoder(coder);
        return WsConcreteChannel::encodeStrip(*this, coder);
    }
    coder.encodeObjectForKey(channelID(), "channelID");
    coder.encodeObjectForKey(UUID(), "UUID");
    coder.encodeObjectForKey(name(), "name");
    if (delegate && delegate->delegateType() != WsUnarchiverDelegate::Concert)
        channelMappings::encode(*this, coder);
}

std::shared_ptr<Object> WsChannelAlias::initWithCoder(Coder& coder)
{
    auto* delegate = delegateOfCoder(coder);
    const auto uuid = coder.decodeObjectForKey("UUID").toString();
    const auto storedID = coder.decodeObjectForKey<WsChannelID>("channelID");
    const auto mixer = delegate && delegate->document() ? delegate->document()->mixerModel() : nullptr;
    const bool isNew = delegate && delegate->delegateType() != WsUnarchiverDelegate::Concert;
    const auto original = isNew && mixer ? mixer->channelForUUID(uuid) : nullptr;
    // An alias that was cut goes on sharing the strip; the copy of an alias gets a strip of its own.
    const bool isBack = original && storedID && delegate->isFromDocument()
        && delegate->unresolvedAliasedChannelUUIDs().contains(uuid) && !mixer->channelForChannelID(*storedID);
    // The UUID is taken off the list last, after it is known that the archive holds a strip.
    if (!isBack && delegate && WsConcreteChannel::hasArchivedStrip(coder)
        && delegate->takeUnresolvedAliasedChannelUUID(uuid))
        return construct<WsConcreteChannel>()->initWithCoder(coder);

    // A copy gets a new alias number, as the stored one may be in use. A returning alias keeps its
    // stored ID.
    decode(coder, original && !isBack ? original->newAliasID() : storedID);
    if (original)
        setOriginalChannel(original);
    // If an alias is copied together with its original channel, its copy refers to the copied channel.
    if (isNew && !isBack) {
        delegate->whenChannelIsCreated(uuid,
            [alias = self(this)](WsAbstractChannel& copy) { alias->setOriginalChannel(copy.originalChannel()); });
    }
    return shared_from_this();
}
