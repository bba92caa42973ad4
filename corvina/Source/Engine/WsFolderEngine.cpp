/*
 * Keeps an ordered list of child nodes and answers queries from snapshots of it. A change copies
 * the list, edits the copy and stores it through setChildren(), which then tells the engine;
 * readers keep the list they already hold. A folder without a parent counts as the concert, whose
 * tempo can come from the configuration.
 */
#include "corvina/Source/Engine/WsFolderEngine.h"

#include <algorithm>
#include <mutex>

#include "corvina/Source/Engine/PortsInArchives.h"
#include "corvina/Source/Engine/WsCorvinaConfiguration.h"
#include "corvina/Source/Engine/WsCorvinaEngine.h"
#include "corvina/Source/Engine/WsMIDIPorts.h"
#include "platform/model/archives/Coder.h"

NodeEngines WsFolderEngine::children() const
{
    const std::shared_lock lock(m_childrenLock);
    return m_children;
}

void WsFolderEngine::insertChildrenAtIndex(const NodeEngines& children, size_t index)
{
    for (const auto& child : children)
        child->setParent(self(this));
    // Relies on there being a single writer: the lock is released between this read and
    // setChildren().
    auto all = this->children();
    // With two children, index 9 becomes 2, and two new nodes land at 2 and 3 in their given
    // order.
    auto place = qsizetype(std::min(index, size_t(all.size())));
    for (const auto& child : children)
        all.insert(place++, child);
    setChildren(all);
}

void WsFolderEngine::removeChildren(const NodeEngines& children)
{
    auto all = this->children();
    // A node that is not in the list keeps its parent.
    for (const auto& child : children)
        if (all.removeOne(child))
            child->setParent(nullptr);
    setChildren(all);
}

void WsFolderEngine::setChildren(const NodeEngines& children)
{
    {
        // Released before updatedNodes() runs, as calling children() on this thread under the
        // exclusive lock would deadlock.
        const std::unique_lock lock(m_childrenLock);
        m_children = children;
    }
    if (const auto engine = corvinaEngine())
        engine->updatedNodes();
}

// Recurses depth first. The folder's own disabled state is not checked, only that of the nodes
// below it.
NodeEngines WsFolderEngine::enabledChildren() const
{
    const auto all = children();
    NodeEngines patches;
    for (const auto& child : all) {
        if (child->disabled())
            continue;
        if (const auto folder = std::dynamic_pointer_cast<WsFolderEngine>(child))
            patches += folder->enabledChildren();
        else
            patches.append(child);
    }
    return patches;
}

NodeEngines WsFolderEngine::enabledChildFolders() const
{
    const auto all = children();
    NodeEngines folders;
    for (const auto& child : all)
        if (!child->disabled() && std::dynamic_pointer_cast<WsFolderEngine>(child))
            folders.append(child);
    return folders;
}

float WsFolderEngine::tempo() const
{
    const auto engine = corvinaEngine();
    // A set uses its ordinary tempo even if its own follow flag is on.
    return engine && followMIDITempo() && !parent() ? engine->corvinaConfiguration().tempo() : WsNodeEngine::tempo();
}

bool WsFolderEngine::hasTempo() const
{
    return !parent() || WsNodeEngine::hasTempo();
}

void WsFolderEngine::encodeWithCoder(Coder& coder) const
{
    WsNodeEngine::encodeWithCoder(coder);
    coder.encodeBoolForKey(m_followMIDITempo, "followMIDITempo");
    coder.encodeObjectForKey(WsMIDIPortToDictionary(m_programChangePort), "programChangePort");
    coder.encodeIntForKey(m_programChangeChannel, "programChangeChannel");
    coder.encodeObjectForKey(WsMIDIPortToDictionary(m_midiClockPort), "midiClockPort");
}

std::shared_ptr<Object> WsFolderEngine::initWithCoder(Coder& coder)
{
    m_followMIDITempo = coder.decodeBoolForKey("followMIDITempo");
    // Without the key, the port keeps its present value. Fields are written directly, as each
    // setter would request a configuration update.
    if (coder.containsValueForKey("programChangePort"))
        m_programChangePort = decodePort(coder, "programChangePort");
    m_programChangeChannel = coder.decodeIntForKey("programChangeChannel");
    if (coder.containsValueForKey("midiClockPort"))
        m_midiClockPort = decodePort(coder, "midiClockPort");
    return WsNodeEngine::initWithCoder(coder);
}
