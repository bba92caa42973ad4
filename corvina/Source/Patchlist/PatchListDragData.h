// The data of a drag out of the patch list: the nodes themselves for the same list, their archive for another one, and
// a patch file for each node for other programs. Main thread only.
#pragma once

#include <QMimeData>
#include <QPointer>
#include <optional>

#include "corvina/Source/Patchlist/Models/WsAbstractNode.h"

class FileWrapper;
class WsDocument;

namespace pasteboardType {

// A keyed archive of nodes, in drags and on the clipboard.
inline constexpr QLatin1StringView nodes {"WsAbstractNodesPboardType"};
// Without data. It marks a drag that began in a patch list.
inline constexpr QLatin1StringView patchList {"WsPatchListPboardType"};
// "Set" when there is a set among the nodes, else "Patch".
inline constexpr QLatin1StringView dragKind {"WsDragNodePBoardType"};

}  // namespace pasteboardType

class PatchListDragData : public QMimeData {
    Q_OBJECT
public:
    // Copies everything that other programs may request, because they can do so after the drag. Throws ArchiveError.
    PatchListDragData(const WsNodes& nodes, const QByteArray& archive, WsDocument& document);

    static bool holdsSet(const QMimeData& data) { return data.data(pasteboardType::dragKind) == "Set"; }
    // The dragged nodes that still belong to the concert.
    WsNodes draggedNodes() const;
    // The number of dragged nodes, including the patches of dragged sets.
    qsizetype draggedCount() const { return m_draggedCount; }
    WsDocument* document() const;

    QStringList formats() const override;

protected:
    // Writes the files when they are first asked for, into a folder that lives as long as the program.
    QVariant retrieveData(const QString& type, QMetaType preferredType) const override;

private:
    struct PromisedFile {
        QString name;  // without the extension
        std::shared_ptr<FileWrapper> package;
    };
    QVariantList writePromisedFiles() const;

    QPointer<WsDocument> m_document;
    QList<std::weak_ptr<WsAbstractNode>> m_nodes;
    qsizetype m_draggedCount = 0;
    QList<PromisedFile> m_promisedFiles;
    mutable std::optional<QVariantList> m_urls;
};
