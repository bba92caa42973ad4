#include "corvina/Source/Engine/WsCorvinaConfiguration.h"

#include "corvina/Source/Engine/WsCorvinaEngine.h"
#include "corvina/Source/Engine/WsFolderEngine.h"
#include "corvina/Source/Engine/WsMIDILayer.h"
#include "corvina/Source/Mappings/WsHardwareSetup.h"

bool WsCorvinaConfiguration::followsMIDITempo() const
{
    const auto concert = m_engine.concertNode();
    return concert && concert->followMIDITempo();
}

void WsCorvinaConfiguration::setPelionDocument(PNDOCUMENT document)
{
    m_pelionDocument = document;
    WsMIDIEvents().wait();
}

void WsCorvinaConfiguration::setHardwareSetup(const std::shared_ptr<WsHardwareSetup>& setup)
{
    const std::lock_guard lock(m_lock);
    m_hardwareSetup = setup;
}

void WsCorvinaConfiguration::update(UpdateMode mode)
{
    const std::lock_guard lock(m_lock);
    const auto node = m_engine.currentNode();
    const bool setsTempo = m_didSetNewTempo.exchange(false) || mode == PatchChange;
    if (node && setsTempo && !followsMIDITempo())
        m_tempo = node->tempo();
    if (node)
        m_timeSignature = node->timeSignature();
    const bool endsOthers = mode == PatchChange && node && node->instantlyKillsPatches();
    m_engine.partPlayer().perform(
        makePerformance(node.get(), m_engine.concertNode().get(), m_hardwareSetup.get()), endsOthers);
}

int32_t WsCorvinaConfiguration::getTransposeOffsetForKeyboardIndex(int32_t index) const
{
    return m_engine.partPlayer().transposition(index);
}

void WsCorvinaConfiguration::setTransposeOffsetForKeyboardIndex(int32_t offset, int32_t index)
{
    m_engine.partPlayer().setTransposition(index, offset);
}
