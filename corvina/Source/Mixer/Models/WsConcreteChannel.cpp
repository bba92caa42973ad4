/*
 * Connects mixer channels to their strips in the engine project and carries the strips' settings
 * through archives. Reading takes one of three ways: a loaded concert finds its existing strips,
 * copies and imports become new channels in the mixer, and a reader that wants aliases gets an
 * alias of the original. Settings for a strip that does not exist yet wait in m_stripData until
 * createStrip() hands them over. Controllers and expression follow only after that, because they
 * are sent to the strip itself.
 */
#include "corvina/Source/Mixer/Models/WsConcreteChannel.h"

#include "corvina/Source/Engine/Mapping/MappingEngine.h"
#include "corvina/Source/Engine/WsCorvinaEngine.h"
#include "corvina/Source/Foundation/WsColorSource.h"
#include "corvina/Source/Mixer/Models/ChannelStripSetting.h"
#include "corvina/Source/Mixer/Models/DfPlugIn.h"
#include "corvina/Source/Mixer/Models/WsChannelAlias.h"
#include "corvina/Source/Mixer/Models/WsMixerModel.h"
#include "corvina/Source/Models/Archives/WsUnarchiverDelegate.h"
#include "corvina/Source/Models/ConcertDocument.h"
#include "corvina/Source/Patchlist/Models/WsAbstractNode.h"
#include "pelionpro/core/PlugIns/PnPlugIn.h"
#include "pelionpro/core/Strips/PnEvent.h"
#include "pelionpro/core/Strips/PnStrip.h"
#include "platform/base/Log.h"
#include "platform/midi/MidiMessage.h"
#include "platform/model/files/FileWrapper.h"

namespace {

// Holds the file name of the settings, not the settings. hasArchivedStrip() tests for this key.
constexpr auto stripKey = "channelStrip";
constexpr auto stripDataType = "cst";
// Numbers and values in turn. Those of the second channel have numbers from 128 on, and so on.
constexpr auto controllersKey = "soundControllers";
// Left out when there is no pedal position to keep; decodeControllers() then leaves the expression
// alone.
constexpr auto pedalKey = "expressionOfPedal";

// LV2 instruments may store their own swell. So they, and all that is played with them, begin where the pedal was. All
// others begin without it, as it may stand elsewhere by then.
bool keepsPedal(const WsAbstractChannel& channel)
{
    // True for an instrument strip whose insert 0 holds a plug-in with a record that is not marked
    // as own. An empty insert or a plug-in without a record counts as false.
    const auto mayStoreSwell = [](const WsAbstractChannel& other) {
        const int32_t instance = other.instID();
        const auto instrument = PnTypeOfInstance(instance) == kPnInstStrip
            ? PnInsertGet(other.document()->pelionDocument(), instance, 0)
            : std::nullopt;
        const auto* record = instrument ? PnPlugInRecordAt(instrument->plugIn) : nullptr;
        return record && !record->isOwn;
    };
    const auto layer = channel.keyboardLayer();
    const auto patch = channel.parent();
    // One such instrument is enough for all channels of the patch with the same keyboard index,
    // including the channel itself. A channel without a layer or a parent never keeps the pedal.
    return layer && patch && std::ranges::any_of(patch->effectiveChannels(), [&](const auto& other) {
        const auto played = other->keyboardLayer();
        return played && played->keyboardIndex() == layer->keyboardIndex() && mayStoreSwell(*other);
    });
}

// Instruments may store what their controllers have set, but not tell it. So the concert stores the controllers, too.
void encodeControllers(const WsAbstractChannel& channel, Coder& coder)
{
    const auto project = channel.document()->pelionDocument();
    QVariantList list;
    // Channel and controller share one number: controller 74 on channel 2 becomes 1 * 128 + 74 =
    // 202. When reading, 202 / 128 gives the channel back, counted from 0.
    for (const auto& event : PnStripSoundControllers(project, channel.instID()))
        list << (event.channel() - 1) * 128 + event.data1 << event.value7();
    // The project has the expression without the pedal, unless that is mapped to it.
    const int32_t expression = PnStripGetParam(project, channel.instID(), -1, kPnExpression);
    const auto engine = channel.document()->corvinaEngine();
    // Without an engine, the expression counts as not mapped, and only the comparison with the own
    // expression decides.
    const bool isMapped = engine && engine->mappingEngine().isExpressionSetByPedal(channel.instID());
    if ((isMapped || expression != PnOwnExpression(project, channel.instID())) && keepsPedal(channel))
        coder.encodeIntForKey(expression, pedalKey);
    if (!list.isEmpty())
        coder.encodeObjectForKey(list, controllersKey);
}

void decodeControllers(const WsAbstractChannel& channel, Coder& coder)
{
    const auto list = coder.decodeObjectForKey(controllersKey).toList();
    // Stops before a last number that has no value, so a list of odd length is read up to its last
    // full pair.
    for (qsizetype place = 0; place + 1 < list.size(); place += 2) {
        const int number = list[place].toInt(), value = list[place + 1].toInt();
        PnSendCorvinaEvent(channel.document()->pelionDocument(), channel.instID(),
            eventFromMessage(
                midi::statusOf(midi::ControlChange, number / 128), midi::dataByte(number), midi::dataByte(value)));
    }
    // A missing key differs from a stored 0, which is a pedal position like any other.
    if (!coder.containsValueForKey(pedalKey))
        return;
    const auto project = channel.document()->pelionDocument();
    const auto expression = midi::dataByte(coder.decodeIntForKey(pedalKey));
    // If both are equal, the project has saved the pedal's position as the channel's own
    // expression. That is raised to the highest value first, so that the position comes in only
    // through the call below.
    if (PnOwnExpression(project, channel.instID()) == expression)  // of a mapped pedal, which may be missing by now
        PnStripSetParam(project, channel.instID(), -1, kPnExpression, midi::highestValue);
    PnReopenExpression(project, channel.instID(), expression);
}

}  // namespace

QColor WsConcreteChannel::defaultColorForType(WsChannelType type)
{
    // The leading colons select the function that takes a type, from WsChannelType.h.
    return ::hasMIDIInput(type) ? WsColorSource::defaultColorForType(1) : QColor(Qt::gray);
}

int WsConcreteChannel::defaultIconIDForType(WsChannelType type)
{
    switch (type) {
    case WsChannelType::Audio: return 50;
    case WsChannelType::Tuner: return 57;
    case WsChannelType::Instrument: return 4;
    case WsChannelType::Input:
    case WsChannelType::OtherInput: return 53;
    case WsChannelType::Bus: return 52;
    case WsChannelType::Output: return 54;
    case WsChannelType::Master: return 55;
    case WsChannelType::Aux: return 51;
    case WsChannelType::ExternalInstrument: return 56;
    }
    // Reached only by a number outside the enum. The switch has no default, so that compilers can
    // warn when a new type lacks its case.
    return 0;
}

// The data alone decides; the document is not used. Data that the framework does not recognise
// gives an empty result.
std::optional<WsChannelType> WsConcreteChannel::channelTypeForChannelStripDataDocument(
    const QByteArray& data, const ConcertDocument* /*document*/)
{
    const auto setting = PnGetStripDataInfo(std::vector<uint8_t>(data.begin(), data.end()));
    return setting ? std::optional(WsChannelType(setting->type)) : std::nullopt;
}

void WsConcreteChannel::init()
{
    WsAbstractChannel::init();
    setColor(defaultColorForType(type()));
    setIconID(defaultIconIDForType(type()));
}

// ---- The strip ----

bool WsConcreteChannel::createStrip()
{
    // The same type and index give the same number each time, which is how an existing strip is
    // found again. If creation fails, the waiting data and input stay in their members for another
    // attempt.
    const auto instID = PnInstance(qint32(type()), index());
    if (!PnStripExists(pelionDocument(), instID) && PnStripCreate(pelionDocument(), qint32(type()), index()) < 0)
        return false;
    // The exchange empties the member, so that a later call does not put old settings over newer
    // ones.
    if (!m_stripData.empty())
        PnStripSetData(pelionDocument(), instID, std::exchange(m_stripData, {}), true);
    // Comes after the data, which cannot bring back an instrument as source.
    if (const auto input = std::exchange(m_stripInput, std::nullopt))
        PnStripSetInput(pelionDocument(), instID, *input);
    setStrip(instID);
    return true;
}

void WsConcreteChannel::deleteStrip()
{
    // Comparing ends before the settings are read. Data and input must both be read while the
    // strip still exists, as createStrip() needs them to restore it.
    setCompareActive(false);
    m_stripData = PnStripGetData(pelionDocument(), instID());
    m_stripInput = PnStripGetInput(pelionDocument(), instID());
    PnStripDelete(pelionDocument(), instID());
    // encodeWithCoder() writes no strip for a negative number.
    setStrip(-1);
}

// ---- Archives ----

void WsConcreteChannel::encodeWithCoder(Coder& coder) const
{
    WsAbstractChannel::encodeWithCoder(coder);
    // A channel outside a node, or without a strip at the moment, is archived without strip
    // settings.
    if (parent() && hasChannelStripSetting() && instID() >= 0)
        encodeStrip(*this, coder);
}

void WsConcreteChannel::encodeStrip(const WsAbstractChannel& channel, Coder& coder)
{
    int bus = -1;
    // The source is stored by UUID and bus, since its channel can get another number when it is
    // copied. decodeSource() looks it up.
    if (const auto instrument = channel.getSourceInstrument(&bus)) {
        coder.encodeObjectForKey(instrument->channel()->UUID(), "sourceUUID");
        coder.encodeIntForKey(bus, "sourceBusIndex");
    }
    // The archive stores the file name, as the channel may be moved before the file is read.
    const auto position = QString::number(channel.indexInParent()).rightJustified(3, '0');
    // The third-last form is "007 Keys" for a channel "Keys" at position 7. The position keeps
    // channels of the same name in one node apart, and the zeros keep the files in order.
    const auto file = FileWrapper::fileName(position + ' ' + channel.name());
    // A concert keeps what was edited while the strip is compared. A copy sounds like what is heard.
    const auto* delegate = delegateOfCoder(coder);
    const auto project = channel.document()->pelionDocument();
    // A coder without a delegate is treated like a concert.
    const auto data = delegate && delegate->delegateType() != WsUnarchiverDelegate::Concert
        ? PnStripGetHeardData(project, channel.instID())
        : PnStripGetData(project, channel.instID());
    encodeControllers(channel, coder);
    coder.encodeObjectForKey(file, stripKey);
    coder.encodeAuxiliaryDataOfTypeForKey({reinterpret_cast<const char*>(data.data()), qsizetype(data.size())},
        stripDataType, file);
}

bool WsConcreteChannel::hasArchivedStrip(Coder& coder) { return coder.containsValueForKey(stripKey); }

std::shared_ptr<Object> WsConcreteChannel::initWithCoder(Coder& coder)
{
    auto* delegate = delegateOfCoder(coder);
    // Without a delegate, the archive is read as part of a concert.
    if (delegate && delegate->delegateType() != WsUnarchiverDelegate::Concert) {
        const auto mixer = delegate->wantsAliases() ? delegate->document()->mixerModel() : nullptr;
        // The result is then another object than this one, so callers must go on with the returned
        // pointer. If the original has left the mixer, the channel is read as a new one.
        if (const auto original = mixer ? mixer->channelForUUID(coder.decodeObjectForKey("UUID").toString()) : nullptr)
            return WsChannelAlias::aliasOfArchivedChannel(original, coder);
        decodeNewChannel(coder, *delegate);
        return shared_from_this();
    }
    WsAbstractChannel::initWithCoder(coder);
    setDocument(delegate ? delegate->document() : nullptr);
    // Must be checked before createStrip(), which would create the missing strip and so hide the
    // loss.
    if (pelionDocument() && !PnStripExists(pelionDocument(), PnInstance(qint32(type()), index())))
        restoreStrip(coder, *delegate);
    // Without a strip there is nothing that could receive the controllers.
    if (createStrip())
        decodeControllers(*this, coder);
    ChannelStripSetting::of(*this).keepSound(*this);
    return shared_from_this();
}

// The node's archive has a copy of the strip, which the next save would replace by an empty one.
void WsConcreteChannel::restoreStrip(Coder& coder, WsUnarchiverDelegate& delegate)
{
    decodeStrip(coder);
    const auto info = PnGetStripDataInfo(m_stripData);
    // Settings of another channel type are not used for this strip, even if they can be read.
    const bool hasCopy = info && info->type == qint32(type());
    // With no data waiting, createStrip() leaves the new strip as it was created.
    if (!hasCopy)
        m_stripData.clear();
    logMessage("The concert's project has no strip for \"%s\". It gets %s.", qUtf8Printable(name()),
        hasCopy ? "the copy of its node" : "an empty one");
    (hasCopy ? delegate.missingStrips().restored : delegate.missingStrips().lost).append(name());
}

void WsConcreteChannel::decodeStrip(Coder& coder)
{
    // Mirrors encodeStrip(): the key gives the file name, and the file name gives the data.
    const auto file = coder.decodeObjectForKey(stripKey).toString();
    const auto data = coder.decodeAuxiliaryDataForKeyOfType(file, stripDataType);
    m_stripData.assign(data.begin(), data.end());
}

void WsConcreteChannel::decodeNewChannel(Coder& coder, WsUnarchiverDelegate& delegate)
{
    const auto stored = coder.decodeObjectForKey<WsChannelID>("channelID");
    const auto mixer = delegate.document() ? delegate.document()->mixerModel() : nullptr;
    if (!stored || !mixer)
        throw ArchiveError(QStringLiteral("The archive holds a channel that cannot be read here."));
    const bool isOriginal = stored->aliasIndex() == 0;
    // A channel is back if it was archived from this document and its UUID has left the mixer
    // since, as after cutting and pasting.
    const bool isBack =
        isOriginal && delegate.isFromDocument() && !mixer->channelForUUID(coder.decodeObjectForKey("UUID").toString());
    QString error;
    // Requested even for a channel that is back, so reading fails here if the mixer has no ID to
    // give.
    auto id = mixer->newChannelID(stored->type(), &error);
    if (!id)
        throw WsConcreteChannelCreateException(error);
    // The old ID is taken only if no other channel has it by now; otherwise the new one stays.
    if (isBack && !mixer->channelForChannelID(*stored))
        id = stored;
    decode(coder, id);
    // Kept before it may be renewed, because other archived channels refer to their source by the
    // archived UUID.
    const auto storedUUID = UUID();
    // A patch that is copied without the channel of its alias gets one of its own. Others keep their UUID, by which
    // aliases that are pasted later find them.
    const bool isOfAlias = delegate.delegateType() == WsUnarchiverDelegate::CopyNodes && !isOriginal;
    if (isOfAlias || mixer->channelForUUID(UUID()))
        renewUUID();
    setDocument(delegate.document());
    // The settings must be waiting in m_stripData before the channel gets its strip.
    decodeStrip(coder);
    if (!mixer->addChannel(self(this)))
        throw WsConcreteChannelCreateException(WsMixerModel::tr("Maximum number of channels reached."));
    decodeControllers(*this, coder);
    ChannelStripSetting::of(*this).keepSound(*this);
    // Reported under the archived UUID, so that auxes waiting in decodeSource() find the copy even
    // if its UUID is new.
    delegate.didCreateChannel(storedUUID, stored, self(this));
    decodeSource(coder, delegate);
}

// A copied aux is fed by the copy of its instrument; if the instrument was not copied, by the original.
void WsConcreteChannel::decodeSource(Coder& coder, WsUnarchiverDelegate& delegate)
{
    const auto uuid = coder.decodeObjectForKey("sourceUUID").toString();
    if (uuid.isEmpty())
        return;
    // The bus is read now and captured, as the function may run when the coder has moved on to
    // other objects. It also holds the aux, to have it at hand by then.
    const auto listenTo = [aux = self(this), bus = coder.decodeIntForKey("sourceBusIndex")](WsAbstractChannel& source) {
        aux->setSourceInstrument(source.multiOutputInstrument(), bus);
    };
    // The original is connected first. If a copy of it is created, the second call replaces it as
    // the source.
    if (const auto original = mixerModel()->channelForUUID(uuid))
        listenTo(*original);
    delegate.whenChannelIsCreated(uuid, listenTo);
}
