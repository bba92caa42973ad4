/*
 * Lists the plate packages of a folder as cells of a grid and loads their icons on request. The
 * constructor fixes the number of columns and the order of names, with blanks as fillers;
 * iconAtIndex() then finds a package by its cell. Without packages there are no cells.
 */
#include "corvina/Source/Workspace/Controls/Decoration/PlateCatalog.h"

#include <QDir>

#include "platform/base/Folders.h"
#include "platform/base/Log.h"

PlateCatalog::PlateCatalog(const QString& folder)
    : m_folder(folder.isEmpty() ? QString::fromStdString(resourceFolder() / "Corvina Plates") : folder)
{
    QStringList others;
    for (const auto& package : QDir(m_folder).entryInfoList({"*.rbx"}, QDir::Dirs, QDir::Name))
        others << package.completeBaseName();
    if (others.isEmpty())
        return;
    // The smallest square that holds all packages, factory plates included: 10 packages give 4
    // columns.
    while (m_columns * m_columns < others.size())
        ++m_columns;
    for (const char* look : {"Dark", "Medium", "Color01", "Color02", "Color03", "Color04", "Color05", "Color06"}) {
        // A missing factory plate leaves a blank cell, so the others keep their places.
        const auto name = QString("PanelBackground") + look;
        m_names << (others.removeOne(name) ? name : QString());
    }
    // Adds 1 to m_columns blanks: after the 8 factory cells, 1 blank with 3 columns, but a whole
    // blank row with 4.
    m_names += QStringList(m_columns - m_names.size() % m_columns, QString()) + others;
}

Picture PlateCatalog::iconAtIndex(int index) const
{
    // An index out of range gives an empty name too, and so an empty picture.
    const auto name = m_names.value(index);
    if (name.isEmpty())
        return {};
    const QDir package(m_folder + '/' + name + ".rbx");
    // The last file wins, so preview.png is preferred to a 64x64 icon.
    const auto files = package.entryList({"*64x64*"}, QDir::Files) + package.entryList({"preview.png"}, QDir::Files);
    const auto icon = files.isEmpty() ? Picture() : Picture::file(package.filePath(files.last()));
    if (!icon)
        logMessage("Error loading package resource: %s", qUtf8Printable(package.dirName()));
    return icon;
}
