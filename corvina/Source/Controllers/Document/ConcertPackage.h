// The format of a concert on disk: a folder of small archives. WsDocument reads and writes most of them; this file has
// the parts that need no document. Not thread-safe.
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
//     autosave.plist           only in copies that are kept in case of a crash: where the concert itself lies, and
//                              which of its folders belong to which in the copy
//
// Compressed archives have the extension "plistZ", and "pelionData" becomes "pelionDataZ". All other files in the
// folder, and in the folders in it, belong to the user (UserFiles.h): scripts, pictures, the description of a template.
#pragma once

#include <QByteArray>
#include <QSet>
#include <QString>
#include <filesystem>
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
constexpr const char* nodesMember = "Nodes";
constexpr const char* layoutMember = "workspace.layout";
// Every concert has one of these, with the engine framework's project.
constexpr const char* projectMembers[] = {"pelionData", "pelionDataZ", "documentData", "documentDataZ"};
// Up to this version, some mappings have other names.
constexpr int lastVersionWithFormerMappings = 20019;

FileFate fateOfVersion(int version);

// The engine framework's project; empty if the package has none.
std::optional<QByteArray> pelionData(const FileWrapper& package);
// The same for a concert on disk. Reads nothing else of it.
std::optional<QByteArray> pelionDataOfConcert(const std::filesystem::path& path);

// Reads the files that the program has written. The user's own files in the concert are not read, as they may be huge.
std::shared_ptr<FileWrapper> read(const QString& path, std::error_code& error);
// Reads a concert that is to be opened, with all its compressed files expanded. Main thread only, like mayOpen().
std::shared_ptr<FileWrapper> readToOpen(const QString& path, std::error_code& error);
// Whether the program writes a file of that name; `path` is relative to the concert.
bool isWrittenByProgram(const QString& path);
// True for names that the program gives to channel strips in the folder of a node, such as "000 Piano.cst". Very long
// ones are truncated.
bool isNamedLikeStrip(const QString& name);
// The comparable() names of the strips that the node's archive in this folder lists. All others are the user's.
QSet<QString> stripsOfNode(const QString& folder);
// Whether a file that begins like this has one of the formats in which the program writes these files. Somebody else
// can give their names to other files of the user.
bool hasFormatOfProgram(const QByteArray& beginning);
// For comparing such paths: some disks return accented letters in another Unicode normalisation than they were given.
QString comparable(const QString& path);
// The names of the folders that a node's folder has for the node's children, in their order. Empty for a patch.
QStringList foldersOfChildren(const FileWrapper& node);

// The first required member that is missing at the top of the package; empty if the package is complete.
QString missingMember(const FileWrapper& package);

// False if it is certain that the program cannot open a concert there: the file is missing, is no concert, lacks a
// member, or is too new. Reads all its files, but decodes only the version. True if the disk does not answer.
bool mayOpen(const QString& path);
// mayOpen() keeps what it has read for readToOpen(). Call this if the concert is not opened after all.
void forgetWhatMayOpen();

// Tells the user that a concert is damaged.
DocumentError corruptionError();
// An error with that text, followed by the names of the concert and of the missing member.
DocumentError missingMemberError(const QString& concertPath, const QString& member);

// The name of the first concert in the folder that is a project; empty if there is none.
QString findProjectConcertInFolder(const QString& folder);

// How file dialogs treat concerts, and their initial folder: the last one used, or the user's music folder.
PackageType panelType();
QString panelFolder();

}  // namespace concertPackage
