#include "corvina/Source/Engine/WsChannelEngine.h"

#include "corvina/Source/Mixer/Models/WsKeyboardLayer.h"

void WsChannelEngine::init()
{
    if (hasMIDIInput())
        setKeyboardLayer(make<WsKeyboardLayer>());
}

void WsChannelEngine::setKeyboardLayer(const std::shared_ptr<WsKeyboardLayer>& layer)
{
    layer->setChannelEngine(self(this));
    m_keyboardLayer = layer;
}

std::vector<double> WsChannelEngine::transformGraphData() const
{
    const std::lock_guard lock(m_transformLock);
    return m_transformGraphData;
}

void WsChannelEngine::setTransformGraphData(std::vector<double> outputs)
{
    const std::lock_guard lock(m_transformLock);
    m_transformGraphData.swap(outputs);
}
