// The plates that the inspector offers, as the cells of a square grid: first the factory plates, then, starting on a
// new row, the other plates in the folder. Main thread.
#pragma once

#include <QStringList>

#include "platform/model/application/Picture.h"

class PlateCatalog {
public:
    // The folder holds packages NAME.rbx; by default it is the program's own.
    explicit PlateCatalog(const QString& folder = {});

    // One name for each cell; empty for a blank cell.
    const QStringList& names() const { return m_names; }
    int columns() const { return m_columns; }
    // Returns an empty picture for a blank cell, and for a package without a preview, which is logged.
    Picture iconAtIndex(int index) const;

private:
    QString m_folder;
    QStringList m_names;
    int m_columns = 1;
};
