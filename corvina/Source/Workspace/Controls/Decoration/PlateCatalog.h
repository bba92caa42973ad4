// The plates that the inspector offers, as the cells of a square grid: first the factory's, then from a new row on the
// others of the folder. Main thread.
#pragma once

#include <QStringList>

#include "platform/ui/Picture.h"

class PlateCatalog {
public:
    // The folder holds packages NAME.rbx; by default it is the program's own.
    explicit PlateCatalog(const QString& folder = {});

    // One for each cell; empty for a blank one.
    const QStringList& names() const { return m_names; }
    int columns() const { return m_columns; }
    // None for a blank cell; and, with a line in the log, for a package without a preview.
    Picture iconAtIndex(int index) const;

private:
    QString m_folder;
    QStringList m_names;
    int m_columns = 1;
};
