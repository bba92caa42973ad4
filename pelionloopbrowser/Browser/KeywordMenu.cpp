/*
 * Builds the nested menu of genres, instruments and descriptors, and hands the keyword that the
 * user picks to `choose`. The resource lists hold real keywords; the search engine turns them into
 * localized ones, which supply the titles and are what the callback gets.
 */
#include "pelionloopbrowser/Browser/KeywordMenu.h"

#include <QMenu>

#include "pelionloopbrowser/LBResourceProvider.h"
#include "pelionloopbrowser/Library/SharedSearchEngine.h"

namespace {

using Choose = std::function<void(const DfLocalizedKeyword&)>;

DfSearchEngineWrapper::Keywords localizedKeywords(const QStringList& keywords)
{
    std::vector<std::string> texts;
    for (const auto& keyword : keywords)
        texts.push_back(keyword.toStdString());
    return sharedSEWrapper().localizedKeywordsForRealKeywords(texts);
}

// An ampersand would underline the next letter.
QString menuTitle(const DfLocalizedKeyword& keyword)
{
    return QString::fromStdString(keyword.localizedKeyword()).replace('&', "&&");
}

void addKeywords(const QStringList& keywords, QMenu& menu, const Choose& choose)
{
    for (const auto& keyword : localizedKeywords(keywords)) {
        auto* item = menu.addAction(menuTitle(keyword));
        // Both are captured by value, as the item can be triggered long after this loop and the
        // caller's arguments are gone.
        QObject::connect(item, &QAction::triggered, &menu, [choose, keyword] { choose(keyword); });
    }
}

}  // namespace

QMenu* customButtonMenu(QWidget* parent, const Choose& choose)
{
    auto* menu = new QMenu(parent);
    menu->setAttribute(Qt::WA_DeleteOnClose);
    addKeywords(
        LBResourceProvider::genreKeywords(), *menu->addMenu(LBResourceProvider::localizedString("Genre")), choose);
    auto& instruments = *menu->addMenu(LBResourceProvider::localizedString("Instruments"));
    for (const auto& [instrument, kinds] : LBResourceProvider::instrumentKeywords().asKeyValueRange()) {
        if (kinds.isEmpty()) {
            addKeywords({instrument}, instruments, choose);
            continue;
        }
        // A submenu's title can't be chosen, so the instrument also comes first inside it, before
        // its kinds. The real keyword serves as the title if the search engine returns nothing for
        // it.
        const auto title = localizedKeywords({instrument});
        auto& submenu = *instruments.addMenu(title.empty() ? instrument : menuTitle(title.front()));
        addKeywords(QStringList(instrument) + kinds, submenu, choose);
    }
    addKeywords(
        LBResourceProvider::moodKeywords(), *menu->addMenu(LBResourceProvider::localizedString("Descriptors")), choose);
    return menu;
}
