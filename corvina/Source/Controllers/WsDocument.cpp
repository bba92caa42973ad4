/*
 * Pairs engine nodes with model nodes for lookup, tracks the main window controller and marks
 * unsaved changes; closing drops the pairs and the controller pointer.
 */
#include "corvina/Source/Controllers/WsDocument.h"

#include "corvina/Source/Controllers/WsMainWindowController.h"
#include "platform/base/Log.h"

WsDocument::WsDocument() = default;

WsDocument::~WsDocument()
{
    // Runs again if the document was closed before, so close() must bear a second call.
    close();
}

QString WsDocument::displayName() const
{
    return filePath().isEmpty() ? tr("Untitled Concert") : Document::displayName();
}

void WsDocument::makeWindowControllers()
{
    auto controller = std::make_unique<WsMainWindowController>();
    // Taken before the move, which leaves the unique_ptr empty.
    m_mainWindowController = controller.get();
    addWindowController(std::move(controller));
}

void WsDocument::close()
{
    Document::close();
    // The map shares ownership of both nodes in a pair, so without removeEngineNode() they live at
    // least until here.
    m_nodeEngineTranslator.clear();
    m_mainWindowController = nullptr;
}

void WsDocument::setNodeForEngineNode(
    const std::shared_ptr<WsAbstractNode>& node, const std::shared_ptr<WsNodeEngine>& twin)
{
    m_nodeEngineTranslator[twin] = node;
}

void WsDocument::removeEngineNode(const std::shared_ptr<WsNodeEngine>& twin)
{
    m_nodeEngineTranslator.erase(twin);
}

std::shared_ptr<WsAbstractNode> WsDocument::nodeFromEngineNode(const std::shared_ptr<WsNodeEngine>& twin) const
{
    // A null twin gives null without a log entry; only an unknown one is logged.
    if (!twin)
        return nullptr;
    if (const auto found = m_nodeEngineTranslator.find(twin); found != m_nodeEngineTranslator.end())
        return found->second;
    logMessage("No valid node found for engine node %p.", static_cast<const void*>(twin.get()));
    return nullptr;
}

void WsDocument::setDirty(bool dirty)
{
    // False leaves the change count as it is.
    if (dirty)
        updateChangeCount(ChangeKind::Done);
}

void WsDocument::setDocValueForKey(const QVariant& value, const QString& key)
{
    m_windowProperties[key] = value;
    setHalfDirty(true);
}
