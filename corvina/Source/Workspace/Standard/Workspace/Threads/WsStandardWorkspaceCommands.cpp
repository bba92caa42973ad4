/*
 * Turns calls on the stage into render commands and passes them to the drawing queue. Commands
 * that need a creator are dropped with a log entry if it is missing. The commands go through
 * addRenderItemToQueue(), so each joins the calling thread's open group if there is one, and
 * otherwise wakes the draw thread, provided there is a renderer.
 */
#include "corvina/Source/Workspace/Standard/Workspace/WsStandardWorkspaceParts.h"
#include "platform/base/Log.h"

namespace {

// Commands without a creator would all be taken for one instance.
bool isPresent(WsCreator creator, const char* missingText)
{
    if (creator == WsCreator::None)
        logText(missingText);
    return creator != WsCreator::None;
}

}  // namespace

void WsStandardWorkspace::addRenderNodeOfClassParentClass(
    const WsRenderClass& nodeClass, const WsRenderClass& parentClass)
{
    addRenderItemToQueue({.operation = RIS_ADDNODE, .nodeClass = nodeClass, .parentClass = parentClass});
}

void WsStandardWorkspace::addRenderDrawItemOfClassParentClassInBoundsRect(
    WsRTItem& item, const WsRenderClass& nodeClass, const WsRenderClass& parentClass, const QRectF& bounds)
{
    if (!isPresent(item.creatorPtr, "Missing creator pointer (add)."))
        return;
    addRenderItemToQueue({RIS_ADDDRAWITEM, item.clone(), nodeClass, parentClass, bounds});
    // Cleared only after the clone is made, so that the clone is taken while the flags still tell
    // what has changed.
    item.clearChangeFlags();
}

void WsStandardWorkspace::removeRenderCreatorPtr(WsCreator creator)
{
    if (isPresent(creator, "Missing creator pointer (remove)."))
        enqueueRenderCommand(RIS_REMOVECREATOR, creator);
}

void WsStandardWorkspace::deleteRenderCreatorPtr(WsCreator creator)
{
    if (isPresent(creator, "Missing creator pointer (delete)."))
        enqueueRenderCommand(RIS_DELETECREATOR, creator);
}

void WsStandardWorkspace::updateMatrixCommand(const WsMatrix& matrix, WsRenderOperation operation)
{
    // Any other operation would travel with a matrix as its payload, so it is not queued.
    if (satisfied(operation == RIS_MODELVIEWMATRIX || operation == RIS_PROJECTIONMATRIX
                || operation == RIS_PROJECTIONFULLMATRIX || operation == RIS_ORTHOMATRIX,
            "operation == RIS_MODELVIEWMATRIX || operation == RIS_PROJECTIONMATRIX || "
            "operation == RIS_PROJECTIONFULLMATRIX || operation == RIS_ORTHOMATRIX"))
        enqueueRenderCommand(operation, matrix);
}

void WsStandardWorkspace::enqueueRenderCommand(WsRenderOperation operation, renderItemStore::Payload object)
{
    // The bounds are those of the view at the time of the call, not at the time of the frame that
    // draws the command.
    addRenderItemToQueue({.operation = operation, .payload = std::move(object), .bounds = viewBoundsRect()});
}

void WsStandardWorkspace::addRenderItemToQueue(renderItemStore command)
{
    m_threads->drawQueue.add(std::move(command));
}

void WsStandardWorkspace::beginRenderGroup() { m_threads->drawQueue.beginGroup(); }

void WsStandardWorkspace::endRenderGroup() { m_threads->drawQueue.endGroup(); }
