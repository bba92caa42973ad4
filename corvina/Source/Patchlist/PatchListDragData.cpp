/*
 * Offers dragged nodes in three forms at once, two of which are stored in the constructor. The
 * third, a list of file URLs, is only announced by formats() and produced by retrieveData() on the
 * first request. The packages for it are built in the constructor, so a late request still gets
 * the nodes as they were when the drag began.
 */
#include "corvina/Source/Patchlist/PatchListDragData.h"

#include <QFileInfo>
#include <QTemporaryDir>
#include <QTimer>
#include <QUrl>
#include <algorithm>
#include <optional>

#include "corvina/Source/Controllers/Document/WsDocument.h"
#include "corvina/Source/Patchlist/PatchFile.h"
#include "corvina/Source/Patchlist/WsPatchListController.h"
#include "platform/base/HeldFolder.h"
#include "platform/model/application/UserSettings.h"
#include "platform/model/files/FileWrapper.h"
#include "platform/ui/Alert.h"

namespace {

constexpr QLatin1StringView fileListType {"text/uri-list"};

// Returns an empty path if the folder cannot be created.
QString newFolderForPromisedFiles()
{
    // Being static, the outer folder is removed with its contents when the program ends.
    static std::optional<QTemporaryDir> all;
    // Many systems delete temporary files after some days. Somebody else can take the name then.
    if (!all || !HeldFolder(all->path().toStdString()).isOwn())
        all.emplace();
    if (!all->isValid())
        return {};
    QTemporaryDir folder(all->filePath("XXXXXX"));
    // The inner folder must outlive this local object. It goes when the outer one is removed.
    folder.setAutoRemove(false);
    return folder.path();
}

}  // namespace

PatchListDragData::PatchListDragData(const WsNodes& nodes, const QByteArray& archive, WsDocument& document)
    : m_document(&document), m_nodes(nodes.begin(), nodes.end())
{
    // The count is taken from the cover so that a patch selected together with its set is not
    // counted twice.
    const auto cover = WsAbstractNode::minimumNodeCoverFromNodesInArray(nodes);
    for (const auto& node : cover)
        m_draggedCount += node->allNodes().size();
    setData(pasteboardType::patchList, {});
    setData(pasteboardType::nodes, archive);
    setData(pasteboardType::dragKind, std::ranges::any_of(nodes, &WsAbstractNode::isSet) ? "Set" : "Patch");

    const bool isNumbered = nodes.size() > 1 && UserSettings::standard().boolForKey("exportPatchWithNumber");
    // The width of the number in the file names: 12 dragged nodes give 2 digits, and 0 means no
    // number.
    const int digits = isNumbered ? int(QString::number(m_draggedCount).size()) : 0;
    for (const auto& node : nodes)
        m_promisedFiles.append(
            {WsPatchListController::fileNameOf(*node, digits), patchFile::packageOf({node}, document)});
}

WsDocument* PatchListDragData::document() const { return m_document; }

WsNodes PatchListDragData::draggedNodes() const
{
    WsNodes nodes;
    // The weak pointers do not keep a deleted node alive. A node that still exists but has no
    // parent is left out too.
    for (const auto& dragged : m_nodes)
        if (const auto node = dragged.lock(); node && node->parent())
            nodes.append(node);
    return nodes;
}

QStringList PatchListDragData::formats() const { return QMimeData::formats() << fileListType; }

QVariant PatchListDragData::retrieveData(const QString& type, QMetaType preferredType) const
{
    if (type != fileListType)
        return QMimeData::retrieveData(type, preferredType);
    // The result is kept even if it is empty, so repeated requests neither write the files again
    // nor repeat the alert.
    if (!m_urls)
        m_urls = writePromisedFiles();
    return *m_urls;
}

QVariantList PatchListDragData::writePromisedFiles() const
{
    const auto folder = newFolderForPromisedFiles();
    QVariantList urls;
    for (const auto& [name, package] : m_promisedFiles) {
        auto path = folder + '/' + name + ".patch";
        // Nodes can share a name. Three called "Lead" become Lead.patch, Lead-1.patch and
        // Lead-2.patch.
        for (int number = 1; QFileInfo::exists(path); ++number)
            path = folder + '/' + name + '-' + QString::number(number) + ".patch";
        // Without a folder the path would begin at the root of the disk, so nothing is written
        // then.
        const auto error = folder.isEmpty() ? std::make_error_code(std::errc::io_error) : package->write(path);
        if (error) {
            // Show the alert later, because the other program is still waiting for the data.
            QTimer::singleShot(0, qApp, [text = tr("\"%1\" could not be exported.").arg(name), error] {
                Alert(Alert::Warning, text, QString::fromStdString(error.message())).runModal();
            });
            // One failure withdraws the whole list, including files already written, so the
            // receiver does not get a part of the drag.
            return {};
        }
        urls.append(QUrl::fromLocalFile(path));
    }
    return urls;
}
