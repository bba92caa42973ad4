/*
 * Gives a channel with MIDI input its keyboard layer, and replaces the table for its controller
 * values as a whole.
 */
#include "corvina/Source/Engine/WsChannelEngine.h"

#include "corvina/Source/Engine/LiveMIDI.h"
#include "corvina/Source/Mixer/Models/WsKeyboardLayer.h"

WsChannelEngine::WsChannelEngine(const std::shared_ptr<WsChannelID>& channelID)
    : m_channelID(channelID), m_transformGraphData(midiGracePeriod())
{
}

void WsChannelEngine::init()
{
    if (hasMIDIInput())
        setKeyboardLayer(make<WsKeyboardLayer>());
}

void WsChannelEngine::setKeyboardLayer(const std::shared_ptr<WsKeyboardLayer>& layer)
{
    // Link the layer before it is stored, so that keyboardLayer() does not return one that lacks
    // its engine.
    layer->setChannelEngine(self(this));
    m_keyboardLayer = layer;
}

void WsChannelEngine::setTransformGraphData(std::vector<double> outputs)
{
    const bool isTable = outputs.size() == 128;
    m_transformGraphData.publish(isTable ? std::make_unique<std::vector<double>>(std::move(outputs)) : nullptr);
}
