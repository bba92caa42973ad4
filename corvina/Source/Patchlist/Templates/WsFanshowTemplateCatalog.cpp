#include "corvina/Source/Patchlist/Templates/WsFanshowTemplateCatalog.h"

#include <QDir>
#include <algorithm>

#include "corvina/Source/Controllers/Document/RecentConcerts.h"
#include "corvina/Source/Foundation/WsStringAdditions.h"
#include "corvina/Source/Models/WsPreferences.h"
#include "platform/base/FilesBelow.h"
#include "platform/base/Folders.h"
#include "platform/base/LargestSizes.h"
#include "platform/base/Log.h"
#include "platform/model/application/UserSettings.h"
#include "platform/model/files/LinkedFolders.h"

namespace {

constexpr const char* folderName = "Corvina Concerts";

void sort(QStringList& texts)
{
    std::ranges::sort(texts, [](const QString& a, const QString& b) { return numericCompare(a, b) < 0; });
}

// Whether it is a link that must not be followed: what a new concert takes from a template can get to those who share
// the library.
bool isPrivate(const QString& folder) { return QFileInfo(folder).isSymLink() && placeToRead(folder).isEmpty(); }

// The names of the subfolders, but no more than `most`. The chooser lists all templates whenever it opens, and the user
// may have copied any number of somebody else's.
QStringList subfoldersOf(const QString& path, int most)
{
    QStringList names;
    std::error_code gone;
    for (const auto& item : visibleItemsIn(path.toStdString())) {
        const auto name = QString::fromStdString(item.path().filename());
        if (!item.is_directory(gone) || isPrivate(path + '/' + name))
            continue;
        if (names.size() >= most) {
            logMessage("Only %d templates in %s are listed.", most, qUtf8Printable(path));
            break;
        }
        names.append(name);
    }
    return names;
}

// The subfolders, except those whose names start with the text in the preference.
QStringList foldersIn(const QString& path)
{
    const auto filter = UserSettings::standard().value("filterTemplateCategories").toString();
    QStringList folders;
    for (const auto& name : subfoldersOf(path, largest::templates)) {
        if (filter.isEmpty() || !name.startsWith(filter))
            folders.append(path + '/' + name);
    }
    return folders;
}

bool isConcert(const QString& path) { return QFileInfo(path).suffix() == "concert"; }

// The concert at that path, or in the project folder at that path; null if there is neither.
WsFanshowTemplateCatalog::Item templateAt(const QString& path)
{
    if (isConcert(path))
        return std::make_shared<WsFanshowConcertItem>(path, true);
    for (const auto& name : QDir(path).entryList({"*.concert"}, QDir::Dirs | QDir::NoDotAndDotDot)) {
        const auto concert = path + '/' + name;
        if (QFileInfo::exists(concert + "/isProject") && !isPrivate(concert))
            return std::make_shared<WsFanshowConcertItem>(concert, true);
    }
    return nullptr;
}

Picture pictureOf(const QString& folder) { return Picture::file(folder + "/template.tiff"); }

}  // namespace

void WsFanshowTemplateCatalog::reloadData()
{
    const auto selectedName = m_categories.value(m_selectedIndex).name;
    m_categories = {{tr("All"), Picture::named("TemplatePicker_Icon_All"), {}}};
    m_recentCategoryIndex = 0;
    m_selectedIndex = 0;

    const auto programsFolder = QString::fromStdString((resourceFolder() / folderName).string());
    auto programs = foldersIn(programsFolder);
    sort(programs);
    loadTemplatesFromPaths(programs);
    loadRecents();

    QStringList users;
    auto folders = WsPreferences::buildSupportFolderListWithDocumentCreateUserFolder(folderName, false, false);
    folders.removeAll(programsFolder);
    for (const auto& folder : folders)
        users += foldersIn(folder);
    users.removeDuplicates();
    sort(users);
    loadTemplatesFromPaths(users, tr("My Templates"));
    updateRecents();
    m_selectedIndex = indexOfCategoryWithDisplayName(selectedName);
}

void WsFanshowTemplateCatalog::loadTemplatesFromPaths(const QStringList& paths, const QString& displayName)
{
    int room = largest::templates;
    for (const auto& path : paths) {
        if (const auto item = templateAt(path)) {
            displayName.isEmpty() ? add({item}, path) : addToOwn({item}, path, displayName);
            continue;
        }
        // A large folder leaves room for those behind it.
        auto names = subfoldersOf(path, (room + 1) / 2);
        room -= int(names.size());
        sort(names);
        Items items;
        for (const auto& name : names) {
            if (const auto item = templateAt(path + '/' + name))
                items.append(item);
        }
        add(items, path);
    }
}

// Adds a category with the folder's name.
void WsFanshowTemplateCatalog::add(const Items& items, const QString& path)
{
    const QFileInfo file(path);
    m_categories.append({isConcert(path) ? file.completeBaseName() : file.fileName(), pictureOf(path), items});
    m_categories.first().items += items;
}

// Adds the items to the category for templates outside of any folder. It comes after the recent concerts.
void WsFanshowTemplateCatalog::addToOwn(const Items& items, const QString& path, const QString& displayName)
{
    const int index = indexOfCategoryWithDisplayName(displayName);
    if (index > 0)
        m_categories[index].items += items;
    else
        m_categories.insert(m_recentCategoryIndex + 1, {displayName, pictureOf(path), items});
    m_categories.first().items += items;
}

void WsFanshowTemplateCatalog::updateRecents()
{
    m_categories.first().items.removeIf([&](const Item& item) { return m_recentItems.contains(item); });
    m_categories.removeAt(m_recentCategoryIndex);
    loadRecents();
}

void WsFanshowTemplateCatalog::loadRecents()
{
    m_recentItems.clear();
    for (const auto& path : recentConcerts())
        m_recentItems.append(std::make_shared<WsFanshowConcertItem>(path));
    if (m_recentCategoryIndex == 0)
        m_recentCategoryIndex = int(m_categories.size());
    m_categories.insert(
        m_recentCategoryIndex, {tr("Recent Concerts"), Picture::named("TemplatePicker_Icon_Recent"), m_recentItems});
    m_categories.first().items += m_recentItems;
}

int WsFanshowTemplateCatalog::indexOfCategoryWithDisplayName(const QString& name) const
{
    const auto found = std::ranges::find(m_categories, name, &Category::name);
    return found == m_categories.end() ? 0 : int(found - m_categories.begin());
}

void WsFanshowTemplateCatalog::setSelectedIndex(int index)
{
    m_selectedIndex = std::clamp(index, 0, int(m_categories.size()) - 1);
}

int WsFanshowTemplateCatalog::indexOfItemAtPath(const QString& path) const
{
    const auto found = std::ranges::find(items(), path, [](const Item& item) { return item->path(); });
    return path.isEmpty() || found == items().end() ? firstTemplateIndex() : int(found - items().begin());
}
