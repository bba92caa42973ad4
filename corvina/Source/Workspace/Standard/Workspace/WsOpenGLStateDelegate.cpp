/*
 * Helps with reading a stage from an archive: it detaches what was read if the reading fails,
 * decides whether an unknown class may be left out, and finds the stage for the objects being
 * read.
 */
#include "corvina/Source/Workspace/Standard/Workspace/WsOpenGLStateDelegate.h"

#include "corvina/Source/Workspace/Controls/Base/WsPluginFactory.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsShelf.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsWorkspaceManager.h"
#include "platform/base/Log.h"

void WsOpenGLStateDelegate::giveUpStage()
{
    // The exchange empties the member first, so a second call finds nothing to do and teardown()
    // cannot change the list during the loop. Controls that are gone already are skipped.
    for (const auto& read : std::exchange(m_controls, {}))
        if (const auto control = read.lock())
            control->teardown();
    for (const auto& read : std::exchange(m_shelves, {}))
        if (const auto shelf = read.lock())
            shelf->setStandardWorkspace(nullptr);
}

std::shared_ptr<WsCorvinaEngine> WsOpenGLStateDelegate::corvinaEngine() const
{
    return m_workspaceManager.corvinaEngine();
}

bool WsOpenGLStateDelegate::leavesOutUnknownClass(const QString& className)
{
    // Leniency is tied to the stage: as long as none is set, the answer is false and nothing is
    // logged.
    if (m_standardWorkspace)
        logMessage("The layout is read without an object of the unknown class \"%s\".", qPrintable(className));
    return m_standardWorkspace != nullptr;
}

WsOpenGLStateDelegate& stageOfCoder(const Coder& coder)
{
    auto* delegate = dynamic_cast<WsOpenGLStateDelegate*>(coder.delegate());
    if (!delegate || !delegate->standardWorkspace())
        throw ArchiveError(QStringLiteral("The archive is damaged: it holds a part of a stage without the stage."));
    return *delegate;
}
