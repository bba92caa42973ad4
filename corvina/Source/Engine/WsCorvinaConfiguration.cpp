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
