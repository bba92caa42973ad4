// What the template chooser shows: the templates that come with the program, those of the user, and recently opened
// concerts, in categories. Main thread only.
//
// The program's templates lie in "Corvina Concerts" among its resources, a folder for each category. The user's lie in
// folders of that name in the support folders; those that are in no folder of their own are "My Templates".
#pragma once

#include <QCoreApplication>
#include <QList>
#include <memory>

#include "corvina/Source/Patchlist/Templates/WsFanshowConcertItem.h"
#include "platform/model/application/Picture.h"

class WsFanshowTemplateCatalog {
    Q_DECLARE_TR_FUNCTIONS(WsFanshowTemplateCatalog)
public:
    using Item = std::shared_ptr<const WsFanshowConcertItem>;
    using Items = QList<Item>;
    struct Category {
        QString name;
        Picture image;  // null if the category has no picture of its own
        Items items;
    };
    static constexpr int notFound = 2147483647;

    WsFanshowTemplateCatalog() { reloadData(); }

    // Reads all folders again. The category of the same name stays selected.
    void reloadData();
    // Updates only the recently opened concerts.
    void updateRecents();

    // The first category contains everything.
    const QList<Category>& categories() const { return m_categories; }
    // The index of the category with all templates, if no category has the name.
    int indexOfCategoryWithDisplayName(const QString& name) const;
    int recentCategoryIndex() const { return m_recentCategoryIndex; }
    int selectedIndex() const { return m_selectedIndex; }
    void setSelectedIndex(int index);

    // The items of the selected category. Null for notFound and past the end.
    const Items& items() const { return m_categories.at(m_selectedIndex).items; }
    Item templateAtIndex(int index) const { return items().value(index); }
    // The index of the first item, if there is none with that path.
    int indexOfItemAtPath(const QString& path) const;
    // 0, or notFound in an empty category.
    int firstTemplateIndex() const { return items().isEmpty() ? notFound : 0; }

private:
    void loadRecents();
    void loadTemplatesFromPaths(const QStringList& paths, const QString& displayName = {});
    void add(const Items& items, const QString& path);
    void addToOwn(const Items& items, const QString& path, const QString& displayName);

    QList<Category> m_categories;
    Items m_recentItems;
    int m_recentCategoryIndex = 0;
    int m_selectedIndex = 0;
};
