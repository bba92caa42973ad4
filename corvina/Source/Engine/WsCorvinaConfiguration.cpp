#include "corvina/Source/Engine/WsCorvinaConfiguration.h"

#include "corvina/Source/Engine/WsCorvinaEngine.h"
#include "corvina/Source/Engine/WsFolderEngine.h"

bool WsCorvinaConfiguration::followsMIDITempo() const
{
    const auto concert = m_engine.concertNode();
    return concert && concert->followMIDITempo();
}

void WsCorvinaConfiguration::update(UpdateMode mode)
{
    const std::lock_guard lock(m_lock);
    const bool setsTempo = m_didSetNewTempo.exchange(false) || mode == PatchChange;
    const auto node = m_engine.currentNode();
    if (!node)
        return;
    if (setsTempo && !followsMIDITempo())
        m_tempo = node->tempo();
    m_timeSignature = node->timeSignature();
}

int32_t WsCorvinaConfiguration::getTransposeOffsetForKeyboardIndex(int32_t index) const
{
    const auto place = static_cast<size_t>(index);
    return place < m_transposeOffsets.size() ? m_transposeOffsets[place].load() : 0;
}

void WsCorvinaConfiguration::setTransposeOffsetForKeyboardIndex(int32_t offset, int32_t index)
{
    const auto place = static_cast<size_t>(index);
    if (place < m_transposeOffsets.size())
        m_transposeOffsets[place] = offset;
}
