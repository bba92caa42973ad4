// Patches and sets in a file of their own: a folder like those inside a concert. Main thread only.
//
//     Lead.patch/
//         nodes.plist   the version, the channels that the nodes have and those that their aliases stand for
//         Lead/         one package for each node
#pragma once

#include <functional>

#include "corvina/Source/Patchlist/Models/WsAbstractNode.h"

class FileWrapper;
class ImportQuestions;
class WsDocument;
class WsUnarchiverDelegate;

namespace patchFile {

constexpr int version = 25014;
constexpr int lastVersionOfFormerProgram = 20006;

bool hasExtension(const QString& path);
// The patch files in a folder and in all folders below it, by name.
QStringList findIn(const QString& folder);

// Throws ArchiveError.
std::shared_ptr<FileWrapper> packageOf(const WsNodes& nodes, WsDocument& document);

// Opens the file for the document, and returns the result of `decode`; an empty list while there is an unanswered
// question about the file. Throws ArchiveError, with a text for the user, if the file is damaged or its version cannot
// be read.
WsNodes read(const QString& path, WsDocument& document, ImportQuestions& questions,
    const std::function<WsNodes(Coder&)>& decode);

// For other archives of nodes, too: aliases bring their channels along. channelsOfAliases() returns the UUIDs of those
// that the archive does not contain itself. resolveAliases() lets the ones be created that the concert does not have
// either; it returns false until the user has agreed to that.
void encodeChannelUUIDs(const WsNodes& nodes, Coder& coder);
QSet<QString> channelsOfAliases(Coder& coder);
bool resolveAliases(Coder& coder, WsUnarchiverDelegate& delegate, ImportQuestions& questions);

}  // namespace patchFile
