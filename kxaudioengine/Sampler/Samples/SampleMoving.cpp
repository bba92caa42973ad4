// Copies and moves sample files for the host, for instance to collect all files of a project. Part of the interface for
// other hosts; not used by Corvina.
#include "kxaudioengine/Engine/Host/CMDPelionInterface.h"
#include "kxaudioengine/Sampler/Instrument/CSamplerFile.h"
#include "kxfiles/Source/CFileUtil.h"
#include "platform/base/HeldFolder.h"

namespace {

// The parameter is a copy, so SetToParent() leaves the caller's reference as it was.
CFileRef folderOf(CFileRef file)
{
    file.SetToParent();
    return file;
}

}  // namespace

// A true result means that the folder holds the sample's file, whether it was put there now or an
// equal one was there before. takeNew decides if the sample then refers to a copy or to an equal
// file that was found; after a real move it always refers to the new place.
bool CSamplerFile::CopyMove(const CFileRef& folder, int& askAgain, bool copy, bool takeNew)
{
    CFileRef source;
    if (!GetFileRef(source) || !source.Exists()) {
        // A zero in askAgain keeps this quiet. The answer is written back, so a caller that passes
        // the same variable for many samples can stop the messages.
        if (askAgain != 0)
            askAgain = CMDPelionInterface::MDalert(kMsgSampleMissing, name());
        return false;
    }
    CFileRef target = folder;
    target.AddToPath(source);
    if (target == source)
        return true;

    if (target.Exists()) {
        // Static, so one answer other than 1 silences this message for all later calls, too. The
        // call still fails, and the file with the taken name is not overwritten.
        static bool doTellOfTakenNames = true;
        if (!CFileUtilEquals(source, target)) {
            if (doTellOfTakenNames)
                doTellOfTakenNames = CMDPelionInterface::MDalert(kMsgSampleNameTaken, name()) == 1;
            return false;
        }
        if (takeNew)
            SetFileRef(target);
        return true;
    }

    const HeldFolder before(std::string {folderOf(source)});
    // If the file cannot be moved directly, it is copied below, and replaceSource() removes the
    // original.
    if (!copy && !before.moveTo(HeldFolder(std::string(folder)), source.GetFileName())) {
        SetFileRef(target);
        CFileUtilDeleteDirIfEmpty(folderOf(source), false);
        return true;
    }
    auto status = CFileUtilCopyFile(&target, source);
    if (status == kFileOk && copy && takeNew)
        SetFileRef(target);
    if (status == kFileOk && !copy)
        status = replaceSource(source, target);
    if (status != kFileOk)
        CMDPelionInterface::CheckOSError(short(status));
    return status == kFileOk;
}

// Deletes the original after a copy to another volume.
Long CSamplerFile::replaceSource(const CFileRef& source, const CFileRef& target)
{
    // The lock is lifted first, as it could prevent the deletion, and is given to the new file at
    // the end.
    const bool wasLocked = CFileUtilUnLock(source);
    const Long status = CMDPelionInterface::DeleteSampleFile(source);
    CFileUtilDeleteDirIfEmpty(folderOf(source), false);
    // Done even if the deletion failed, because the copy is complete by now. The status still
    // tells the caller about the failure.
    SetFileRef(target);
    if (wasLocked)
        CFileUtilLock(target);
    return status;
}
