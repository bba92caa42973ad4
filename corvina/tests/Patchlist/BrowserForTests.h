// A browser on the screen that shows what lies in a temporary folder.
#pragma once

#include <QListView>

#include "corvina/Source/Patchlist/Browser/WsBrowser.h"
#include "corvina/Source/Patchlist/Browser/WsBrowserFileSystemItem.h"
#include "corvina/Source/Patchlist/Browser/WsBrowserMainController.h"
#include "platform/testing/Screen.h"
#include "platform/testing/TemporaryFolder.h"
#include "platform/ui/ObjectModel.h"

inline namespace corvina_tests {

// What a column shows: "Keys> Piano".
inline QString titlesIn(const WsBrowser& browser, int column)
{
    QStringList titles;
    const auto* model = browser.matrixInColumn(column)->model();
    for (int row = 0; row < model->rowCount(); ++row) {
        const auto cell = objectIn<JxBrowserCell>(model->index(row, 0).data(rowObjectRole));
        titles.append(cell->title + (cell->isLeaf ? "" : ">"));
    }
    return titles.join(' ');
}

// What is selected from column to column: "Keys/Piano".
inline QString selectionIn(const WsBrowser& browser)
{
    QStringList titles;
    for (int column = 0; column <= browser.selectedColumn(); ++column)
        titles.append(browser.selectedRows(column).front()->title);
    return titles.join('/');
}

// Clicks the row with that title in the column, as a user does.
inline void clickRow(const WsBrowser& browser, const QString& title, int column)
{
    auto* view = browser.matrixInColumn(column);
    for (int row = 0; row < view->model()->rowCount(); ++row) {
        const auto index = view->model()->index(row, 0);
        if (index.data().toString() != title)
            continue;
        view->scrollTo(index);
        Mouse {*view->viewport()}.click(view->visualRect(index).center());
        return settle();
    }
    FAIL() << title.toStdString() << " is not in column " << column << ": " << titlesIn(browser, column).toStdString();
}

}  // namespace corvina_tests
