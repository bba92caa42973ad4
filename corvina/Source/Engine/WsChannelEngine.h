// The engine's side of a mixer channel: where its events go, and how they are changed on the way. A channel and its
// aliases share one. The main thread edits it; the performance engine reads it on its own threads.
//
// Made with make<WsChannelEngine>(id).
#pragma once

#include <atomic>
#include <memory>
#include <vector>

#include "corvina/Source/Mixer/Models/WsChannelID.h"
#include "platform/base/Published.h"
#include "platform/midi/Midi.h"
#include "platform/midi/WsMIDIPortReference.h"

class WsKeyboardLayer;

class WsChannelEngine : public Object {
public:
    explicit WsChannelEngine(const std::shared_ptr<WsChannelID>& channelID);
    void init() override;

    // Always returns the same object, so ids can be compared by pointer.
    const std::shared_ptr<WsChannelID>& channelID() const { return m_channelID; }
    bool hasMIDIInput() const { return ::hasMIDIInput(m_channelID->type()); }

    // Null for a channel without MIDI input. It is replaced only while the channel is being read from an archive,
    // before other threads know it.
    const std::shared_ptr<WsKeyboardLayer>& keyboardLayer() const { return m_keyboardLayer; }
    void setKeyboardLayer(const std::shared_ptr<WsKeyboardLayer>& layer);

    // Unique among all channels of this run, even if they used the same strip one after another.
    const uint32_t number = ++s_lastNumber;

    // The number of the channel's strip in the engine framework, to which events are sent; -1 without a strip.
    std::atomic<qint32> instID = -1;

    // Where an external instrument listens: a port, and a channel from 1 to 16 or -1 for none.
    std::atomic<WsMIDIPortReference> MIDIOutputPort = WsMIDIPortReference::none();
    std::atomic<qint32> MIDIOutputChannel = -1;
    // The program that it is set to when it comes into play, from 0 to 127, or -1 for none.
    std::atomic<qint32> MIDIOutputProgram = -1;

    // The instrument plays by itself, such as a backing track. It has no place on a keyboard.
    std::atomic<bool> ignoresMIDIInput = false;

    // Messages that are not sent to the channel.
    std::atomic<bool> shouldFilterPitchBend = false;
    std::atomic<bool> shouldFilterSustain = false;
    std::atomic<bool> shouldFilterModulation = false;
    std::atomic<bool> shouldFilterExpression = false;
    std::atomic<bool> shouldFilterAftertouch = false;

    // Controller `In` is sent to the channel as controller `Out`. The table gives an output from 0 to 1 for each of the
    // 128 input values; null leaves them unchanged. It is read on the main thread, and on the MIDI thread while an
    // event is processed.
    std::atomic<quint8> controllerTransformIn = midi::Expression;
    std::atomic<quint8> controllerTransformOut = midi::Expression;
    const std::vector<double>* transformGraphData() const { return m_transformGraphData.get(); }
    // Anything but 128 outputs removes the table.
    void setTransformGraphData(std::vector<double> outputs);

private:
    static inline std::atomic<uint32_t> s_lastNumber = 0;

    const std::shared_ptr<WsChannelID> m_channelID;
    std::shared_ptr<WsKeyboardLayer> m_keyboardLayer;
    Published<std::vector<double>> m_transformGraphData;
};
