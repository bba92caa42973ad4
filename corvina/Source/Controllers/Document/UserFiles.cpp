#include "corvina/Source/Controllers/Document/UserFiles.h"

#include <QCoreApplication>
#include <filesystem>

#include "corvina/Source/Controllers/Document/ConcertPackage.h"
#include "corvina/Source/Patchlist/Models/WsAbstractFolder.h"
#include "platform/model/archives/Coder.h"
#include "platform/model/files/FileWrapper.h"

namespace fs = std::filesystem;

namespace {

// Some disks return accented letters in another Unicode normalisation than they were given.
QString comparable(const QString& path) { return path.normalized(QString::NormalizationForm_C); }

}  // namespace

// ---- Whose folders there are ----

UserFiles::UserFiles(const std::shared_ptr<WsAbstractNode>& concert, const FileWrapper& package)
{
    remember(package, {}, ownersOfFolders(concert, package));
}

UserFiles::Owners UserFiles::ownersOfFolders(const std::shared_ptr<WsAbstractNode>& concert, const FileWrapper& package)
{
    Owners owners;
    const std::function<void(const std::shared_ptr<WsAbstractNode>&, FileWrapper&)> add = [&](const auto& node,
                                                                                              FileWrapper& folder) {
        owners[&folder] = node;
        const auto* parent = dynamic_cast<const WsAbstractFolder*>(node.get());
        const auto names = concertPackage::foldersOfChildren(folder);
        for (qsizetype i = 0; i < names.size(); ++i) {
            if (const auto child = folder.memberWithEquivalentName(names[i]))
                add(parent ? parent->childAtIndex(i) : nullptr, *child);
        }
    };
    if (const auto nodes = package.member(concertPackage::nodesMember))
        add(concert, *nodes);
    return owners;
}

// `path` is that of the folder in the concert, with a slash at the end, or empty.
void UserFiles::remember(const FileWrapper& folder, const QString& path, const Owners& owners)
{
    for (const auto& [name, member] : folder.members()) {
        if (const auto owner = owners.find(member.get()); owner != owners.end()) {
            m_nodes.insert(comparable(path + name), owner->second);
            remember(*member, path + name + '/', owners);
        }
    }
}

void UserFiles::moveTo(const FileWrapper& package)
{
    UserFiles files(nullptr, package);
    for (auto [path, node] : files.m_nodes.asKeyValueRange())
        node = m_nodes.value(path);
    *this = files;
}

// ---- Saving ----

class UserFiles::Adding {
public:
    Adding(const UserFiles& files, const QString& concertPath, Owners& owners)
        : m_files(files), m_concertPath(concertPath.toStdString()), m_owners(owners)
    {
        for (const auto& [folder, node] : owners)
            m_folders[node.get()] = folder;
    }

    // `folder` is a path in the concert, with a slash at the end, or empty.
    void add(const QString& folder, FileWrapper& to)
    {
        std::error_code error;
        const auto place = m_concertPath / folder.toStdString();
        for (fs::directory_iterator item(place, error); !error && item != end(item); item.increment(error))
            addItem(*item, folder, to);
        if (error && error != std::errc::no_such_file_or_directory) {
            throw ArchiveError(QCoreApplication::translate("WsDocument", "\"%1\" cannot be read: %2")
                                   .arg(QString::fromStdString(place), QString::fromStdString(error.message())));
        }
    }

private:
    void addItem(const fs::directory_entry& item, const QString& folder, FileWrapper& to)
    {
        std::error_code ignored;
        const bool isFolder = fs::is_directory(item.symlink_status(ignored));  // a link's target is not the concert's
        const auto name = QString::fromStdString(item.path().filename());
        const auto path = folder + name;
        const auto owner = isFolder ? m_files.m_nodes.constFind(comparable(path)) : m_files.m_nodes.constEnd();
        if (owner != m_files.m_nodes.constEnd())
            addFilesOfNode(owner->lock(), path + '/', name, to);
        else if (const auto layout = to.member(name); isFolder && layout && path == concertPackage::layoutMember)
            add(path + '/', *layout);
        else if (isFolder || !concertPackage::isPrograms(path))
            to.addFromDisk(item);
    }

    void addFilesOfNode(
        const std::shared_ptr<WsAbstractNode>& node, const QString& path, const QString& name, FileWrapper& to)
    {
        if (const auto folder = m_folders.find(node.get()); node && folder != m_folders.end())
            return add(path, *folder->second);
        // The node is deleted, but its folder stays as long as there are files in it.
        const auto folder = std::make_shared<FileWrapper>();
        add(path, *folder);
        if (folder->members().empty())
            return;
        to.add(name, folder);
        m_owners[folder.get()] = node;  // the user may undo the deletion
    }

    const UserFiles& m_files;
    const fs::path m_concertPath;
    std::map<const WsAbstractNode*, FileWrapper*> m_folders;  // in the new package
    Owners& m_owners;
};

UserFiles UserFiles::addTo(
    FileWrapper& package, const std::shared_ptr<WsAbstractNode>& concert, const QString& path) const
{
    auto owners = ownersOfFolders(concert, package);
    if (!path.isEmpty())
        Adding(*this, path, owners).add({}, package);
    UserFiles next;
    next.remember(package, {}, owners);
    return next;
}
