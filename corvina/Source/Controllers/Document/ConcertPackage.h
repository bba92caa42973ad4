// What a concert looks like on the disk: a folder of small archives. The document writes and reads most of them; these
// are the parts that need no document. From one thread at a time.
//
//     concert.plist            the version, where concerts of older programs have it
//     base.plist               the version, and what belongs to the document itself
//     Nodes/                   the concert's node: base.plist, uidata.plist, mappings.plist, its channel strips, and a
//                              folder of the same kind for each set and patch
//     workspace.layout/        the layout
//     windowProperties.plist   the state of windows
//     mixer.plist              the channels
//     pelionData               the engine framework's project
//     isProject                there when the concert is a project
//     autosave.plist           only in copies that are kept in case of a crash: where the concert itself lies
//
// Compressed archives end in "plistZ", and "pelionData" becomes "pelionDataZ". Whatever else lies in the folder is the
// user's: scripts, pictures, the description of a template.
#pragma once

#include <QByteArray>
#include <QString>
#include <memory>
#include <optional>
#include <system_error>

#include "corvina/Source/Controllers/Document/FileVersion.h"
#include "corvina/Source/Models/DocumentError.h"
#include "platform/ui/FilePanels.h"

class FileWrapper;

namespace concertPackage {

constexpr int version = 26037;
constexpr const char* autosaveMember = "autosave.plist";
// Up to this one, some mappings have other names.
constexpr int lastVersionWithFormerMappings = 20019;

FileFate fateOfVersion(int version);

// The engine framework's project; none when the package lacks it.
std::optional<QByteArray> pelionData(const FileWrapper& package);
// The same of a concert on the disk, of which nothing else is read.
std::optional<QByteArray> pelionDataOfConcert(const QString& path);

// Reads what the program has written into the concert. What the user has put there can be of any size, and is not read.
std::shared_ptr<FileWrapper> read(const QString& path, std::error_code& error);
// Adds what the user has put there, as it lies on the disk. Throws ArchiveError when that cannot be told.
void addUserMembers(const QString& path, FileWrapper& package);

// The first member at the package's top that a concert needs and this one lacks; empty when it has them all.
QString missingMember(const FileWrapper& package);

DocumentError isCorrupted();
// The same, with the names of the concert and of what it lacks below the text.
DocumentError lacksMember(const QString& concertPath, const QString& member);

// The name of the first concert in the folder that is a project; empty when there is none.
QString findProjectConcertInFolder(const QString& folder);

// How file panels show concerts, and the folder in which they begin: the last one used, or that of the user's music.
PackageType panelType();
QString panelFolder();

}  // namespace concertPackage
