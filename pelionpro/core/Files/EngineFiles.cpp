/*
 * Registers three static callbacks with the engine, which look up the shared runtime at each call,
 * so installing them once is enough even if the active project changes.
 */
#include "pelionpro/core/Files/EngineFiles.h"

#include "kxaudioengine/Engine/Host/CMDPelionInterface.h"
#include "kxfiles/Source/CFileUtilDesktop.h"
#include "kxfiles/Source/FileStatus.h"
#include "pelionpro/core/Engine/EngineMessages.h"
#include "pelionpro/core/Files/ProjectFolder.h"
#include "pelionpro/core/PnAlert.h"
#include "pelionpro/core/PnRuntime.h"
#include "pelionpro/core/Project/PnDocument.h"
#include "pelionpro/core/Project/PnProject.h"

namespace pelion {

namespace {

CFileRef* projectFolder()
{
    // Null stands for a document that is no project or has no path yet. Otherwise each call
    // creates a new object, which nothing here keeps or deletes: it is the caller's.
    const PNDOCUMENT project = PnRuntime::shared().activeProject;
    if (!PnDocumentGetFlag(project, kPnIsProject) || project->path.empty())
        return nullptr;
    return new CFileRef(ProjectFolder(project->path).path.c_str(), true);
}

// Only the main thread can ask the user; on other threads the file is kept.
short throwSampleAway(const CFileRef& file)
{
    const bool mayGo = PnRuntime::shared().isMainThread()
        && showAlert("Move the sample \"%@\" to the trash?", {file.GetFileName()}, "Cancel", "Move to Trash");
    return short(mayGo ? CFileUtilMoveToTrash(file) : int32_t(kFileUserCancelled));
}

}  // namespace

void installFileAnswers()
{
    using Host = CMDPelionInterface;
    Host::SetCopyProjectFolderPathCB(projectFolder);
    Host::SetDeleteSampleFileCB(throwSampleAway);
    Host::SetCheckOSErrorCB([](short status) -> unsigned char {
        // A cancelled deletion, as throwSampleAway() returns it, is no success either, but the
        // user knows of it and gets no message about the disk.
        if (status != kFileOk && status != kFileUserCancelled)
            answerEngineMessage(kMsgDiskFails, Long(status), {});
        return status == kFileOk;
    });
}

}  // namespace pelion
