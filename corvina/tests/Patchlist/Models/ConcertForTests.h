// An open concert with a mixer whose strips are a handful of fields, for tests of nodes.
#pragma once

#include <gtest/gtest.h>

#include "corvina/Source/Controllers/Document/WsDocument.h"
#include "corvina/Source/Engine/WsCorvinaEngine.h"
#include "corvina/Source/Foundation/WsPluginIdentity.h"
#include "corvina/Source/Mappings/WsChannelBasedParameterMapping.h"
#include "corvina/Source/Mappings/WsParameterMapping.h"
#include "corvina/Source/Mappings/WsTranslatingMIDIParameterMapping.h"
#include "corvina/Source/Mixer/Models/WsMixerModel.h"
#include "corvina/Source/Patchlist/Models/WsConcert.h"
#include "corvina/Source/Patchlist/Models/WsPatch.h"
#include "corvina/Source/Patchlist/Models/WsSet.h"
#include "corvina/Source/registerClasses.h"
#include "corvina/tests/Mappings/CenteredControllers.h"
#include "platform/model/archives/Coder.h"

// Inline, so that test files that include this header can use the names below without a qualifier.
inline namespace corvina_tests {

// The getters answer from public fields that a test may assign directly. Only setInputs() and
// setSignalFlow() go on to tell others, so a test that needs the notification or the update has to
// call those.
class Strip : public WsAbstractChannel {
public:
    using WsAbstractChannel::WsAbstractChannel;

    std::optional<WsChannelRoute> getInputIndex() const override { return m_input; }
    void setInputIndexIsBus(qint32 index, bool isBus) override
    {
        // The route is stored in any case, but the inputs change only if the bus is found. With no
        // bus 3, a call with (3, true) leaves getInputIndex() at {3, true} and the inputs as they
        // were.
        m_input = WsChannelRoute {index, isBus};
        if (const auto bus = isBus ? busWithIndex(index) : nullptr)
            setInputs({bus});
    }
    WsChannels inputChannels() const override { return inputs; }
    void setInputs(const WsChannels& channels)
    {
        // The new channels are in place before the notification goes out, so an observer that
        // calls inputChannels() sees them and finds the old ones only in what is posted. Equal
        // channels are posted too.
        const auto old = std::exchange(inputs, channels);
        post(WsAbstractChannel::inputChangedNotification, {old, channels});
    }
    WsChannels signalFlowChannels() const override { return signalFlow; }
    void setSignalFlow(const WsChannels& channels)
    {
        // Stored first, so that signalFlowChannels() already gives the new channels while
        // updateSignalFlow() runs.
        signalFlow = channels;
        updateSignalFlow();
    }
    // The slot is ignored: each slot holds the same instrument, and it is null until a test
    // assigns one.
    std::shared_ptr<DfPlugIn> currentPlugInForSlot(int) const override { return instrument; }
    std::shared_ptr<DfPlugIn> getSourceInstrument(int*) const override { return instrument; }
    void setActiveState(bool active, bool) override { isActive = active; }

    // Finds no bus until Mixer::strip() replaces it, so a strip made without the mixer keeps its
    // inputs when it is routed to a bus.
    std::function<std::shared_ptr<WsAbstractChannel>(qint32)> busWithIndex = [](qint32) { return nullptr; };
    WsChannels inputs;
    WsChannels signalFlow;
    std::shared_ptr<DfPlugIn> instrument;
    bool isActive = false;

private:
    std::optional<WsChannelRoute> m_input;
};

// Makes strips in place of real channels and notes what it is asked to delete.
class Mixer : public WsMixerModel {
public:
    std::shared_ptr<WsAbstractChannel> createChannelWithType(WsChannelType type, QString* error) override
    {
        // A test sets isFull to see how callers take a refusal: they get null, and the message
        // only if they passed a place for it.
        if (isFull) {
            if (error)
                *error = "Maximum number of channels reached.";
            return nullptr;
        }
        return strip(type);
    }
    // Only collects the channels over all calls, for a test to compare. A deleted bus can still be
    // found by its index.
    void deleteChannels(const WsChannels& channels) override { deleted += channels; }

    std::shared_ptr<Strip> strip(WsChannelType type)
    {
        // One counter serves all types, so an instrument and then a bus get 0 and 1, and no two
        // strips of a mixer share a number.
        const auto channel = make<Strip>(std::make_shared<WsChannelID>(type, m_next++));
        channel->setDocument(document);
        // Holds a plain pointer to the mixer, which must therefore outlive any routing of its
        // strips. value() gives null for an unknown index and adds no entry.
        channel->busWithIndex = [this](qint32 index) { return m_buses.value(index); };
        if (channel->isBus())
            m_buses[channel->index()] = channel;
        return channel;
    }

    // Not owned. It must be set before strip() is called, since a strip takes its document when it
    // is made.
    WsDocument* document = nullptr;
    bool isFull = false;
    WsChannels deleted;

private:
    int m_next = 0;
    QHash<qint32, std::shared_ptr<WsAbstractChannel>> m_buses;
};

// Drives a parameter of a channel.
class ChannelMapping : public WsParameterMapping, public WsChannelBasedParameterMapping {
public:
    // Leaves m_id null until initWithCoder() fills it. isEqual() and encoding need a mapping that
    // has its ID.
    ChannelMapping() = default;
    ChannelMapping(const ChannelMapping&) = default;
    // Keeps the ID and not the channel, so channel() stays null until awakeInChannel() is called.
    ChannelMapping(const WsAbstractChannel& channel, int parameter) : m_id(channel.channelID()), m_parameter(parameter)
    {
    }

    Kind kind() const override { return Kind::Baseplate; }
    int32_t midiStatus() const override { return 0x50; }
    int32_t index() const override { return m_parameter; }
    int32_t longValue() const override { return 64; }
    int32_t maxLongValue() const override { return 127; }
    void setSavedValue(int32_t value) override { savedValue = value; }
    bool isChannelParameter() const override { return isParameter; }
    // Hands out this same object, so a value saved through the copy shows here too. distinctCopy()
    // is the one that makes a second object.
    std::shared_ptr<WsMapping> copy() override { return self(this); }
    std::shared_ptr<WsMapping> distinctCopy() const override
    {
        auto copy = construct<ChannelMapping>(*this);
        // The copy constructor took the channel along. Without the reset the copy would count as
        // awake in a channel that never woke it.
        copy->m_channel.reset();
        return copy;
    }
    std::shared_ptr<WsMapping> copyForChannel(const std::shared_ptr<WsAbstractChannel>& channel) const override
    {
        // Carries over the parameter alone: the result is asleep, and its savedValue is back at
        // -1. The channel must not be null.
        return construct<ChannelMapping>(*channel, m_parameter);
    }
    bool isEqual(const Object& other) const override
    {
        // A mapping of another class gives null here and so is unequal. The saved value and being
        // awake do not count.
        const auto* mapping = dynamic_cast<const ChannelMapping*>(&other);
        return mapping && mapping->m_id->isEqual(*m_id) && mapping->m_parameter == m_parameter;
    }

    std::shared_ptr<WsChannelID> channelID() const override { return m_id; }
    std::shared_ptr<WsAbstractChannel> channel() const override { return m_channel.lock(); }
    void awakeInChannel(const std::shared_ptr<WsAbstractChannel>& channel) override
    {
        // Waking twice in the same channel is allowed, but moving to another one needs
        // sleepInChannel() in between.
        EXPECT_TRUE(!this->channel() || this->channel() == channel) << "awake already";
        m_channel = channel;
    }
    void sleepInChannel() override
    {
        // A channel that is already destroyed also counts as asleep, because m_channel is weak.
        EXPECT_NE(channel(), nullptr) << "asleep already";
        m_channel.reset();
    }

    void encodeWithCoder(Coder& coder) const override
    {
        // The keys must match those in initWithCoder(). The channel is not written, so a decoded
        // mapping has to be woken again.
        WsParameterMapping::encodeWithCoder(coder);
        coder.encodeObjectForKey(m_id, "channelID");
        coder.encodeIntForKey(m_parameter, "parameter");
        coder.encodeIntForKey(savedValue, "savedValue");
    }
    std::shared_ptr<Object> initWithCoder(Coder& coder) override
    {
        m_id = coder.decodeObjectForKey<WsChannelID>("channelID");
        m_parameter = coder.decodeIntForKey("parameter");
        savedValue = coder.decodeIntForKey("savedValue");
        return WsParameterMapping::initWithCoder(coder);
    }

    int savedValue = -1;
    bool isParameter = true;

private:
    std::shared_ptr<WsChannelID> m_id;
    int m_parameter = 0;
    // Weak, so that a mapping never keeps its channel alive.
    std::weak_ptr<WsAbstractChannel> m_channel;
};

class ConcertForTests : public testing::Test {
protected:
    ConcertForTests()
    {
        // Runs again for each test, as the framework builds a new fixture every time.
        registerClasses();
        registerClass<Strip, WsAbstractChannel>("Strip");
        registerClass<ChannelMapping, WsParameterMapping>("ChannelMapping");
        registerCenteredControllers();
        // Comes before any strip is made, so that strips get the document.
        mixer->document = &document;
        document.setMixerModel(mixer);
    }

    std::shared_ptr<WsPatch> addPatch(const QString& name, WsAbstractFolder& folder)
    {
        const auto patch = WsPatch::patchWithNameAndDocument(name, &document);
        folder.addPatch(patch);
        return patch;
    }
    std::shared_ptr<WsSet> addSet(const QString& name)
    {
        const auto set = make<WsSet>(&document);
        // Named on the engine node before the set joins the concert, and not by an edit of the set
        // itself.
        set->engineNode()->setName(name);
        concert->addSet(set);
        return set;
    }
    std::shared_ptr<Strip> addStrip(WsAbstractNode& node, WsChannelType type = WsChannelType::Instrument)
    {
        // Goes past createChannelWithType(), so a strip can be added even while isFull is set.
        const auto strip = mixer->strip(type);
        node.addChannelInteractively(strip, false);
        return strip;
    }
    static QString names(const auto& objects)
    {
        // Makes order and content comparable as one string, such as "1 2 3". Objects whose names
        // contain spaces would blur it.
        QStringList names;
        for (const auto& object : objects)
            names.append(object->name());
        return names.join(' ');
    }
    // What comes now is another action of the user, for undo.
    static void endAction() { QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete); }
    static std::shared_ptr<WsPluginIdentity> control(const QString& name)
    {
        return std::make_shared<WsPluginIdentity>(name);
    }
    // To a MIDI controller; equal numbers give equal mappings.
    static std::shared_ptr<WsMapping> midi(int number)
    {
        return WsTranslatingMIDIParameterMapping::midiMappingWithIndexAndController(
            0, WsController(WsMIDIPortReference::all(), 0, number, WsController::Absolute, 0, 7));
    }

    // Must stay the first member: undo and concert are initialised from it, and it is destroyed
    // after them.
    WsDocument document;
    UndoManager& undo = *document.undoManager();
    std::shared_ptr<Mixer> mixer = make<Mixer>();
    std::shared_ptr<WsConcert> concert = document.concert();
};

}  // namespace corvina_tests
