#include "corvina/Source/Mixer/Models/WsChannelAlias.h"

#include "corvina/Source/Controllers/WsDocument.h"
#include "corvina/Source/Mixer/Models/WsMixerModel.h"
#include "corvina/Source/Patchlist/Models/WsUnarchiverDelegate.h"
#include "platform/model/Coder.h"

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
    return original ? original : self(this);
}

void WsChannelAlias::setOriginalChannel(const std::shared_ptr<WsAbstractChannel>& channel)
{
    m_original = channel;
    shareWith(*channel);
}

void WsChannelAlias::encodeWithCoder(Coder& coder) const
{
    coder.encodeObjectForKey(channelID(), "channelID");
    coder.encodeObjectForKey(UUID(), "UUID");
    coder.encodeObjectForKey(name(), "name");
}

std::shared_ptr<Object> WsChannelAlias::initWithCoder(Coder& coder)
{
    auto* delegate = delegateOfCoder(coder);
    const auto mixer = delegate && delegate->document() ? delegate->document()->mixerModel() : nullptr;
    const bool isNew = delegate && delegate->delegateType() != WsUnarchiverDelegate::Concert;
    const auto original = isNew && mixer ? mixer->channelForUUID(coder.decodeObjectForKey("UUID").toString()) : nullptr;
    decode(coder, original ? original->newAliasID() : coder.decodeObjectForKey<WsChannelID>("channelID"));
    if (original)
        setOriginalChannel(original);
    // An alias that is copied together with its channel stands for the copy.
    if (isNew) {
        delegate->whenChannelIsCreated(UUID(),
            [alias = self(this)](WsAbstractChannel& copy) { alias->setOriginalChannel(copy.originalChannel()); });
    }
    return shared_from_this();
}
