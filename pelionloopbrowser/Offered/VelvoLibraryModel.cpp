/*
 * Shows the manager's libraries of settings as table rows, working on its own sorted copy of the
 * list. Ticking a check box does not touch that copy: setData() hands the new state to the
 * manager, which saves it and posts instrumentLibraryChangedNotification. The observer set up in
 * the constructor then calls reload(), which fetches a fresh list and resets the model.
 */
#include "pelionloopbrowser/Offered/VelvoLibraryModel.h"

#include "pelionloopbrowser/Packs/DfVelvoManager.h"
#include "platform/model/observing/NotificationCenter.h"

VelvoLibraryModel::VelvoLibraryModel(DfVelvoManager& manager, QObject* parent)
    : QAbstractTableModel(parent), m_manager(manager), m_libraries(manager.sortedInstrLibraries())
{
    m_observation = NotificationCenter::defaultCenter().addObserver(
        DfVelvoManager::instrumentLibraryChangedNotification, [this] { reload(); });
}

void VelvoLibraryModel::reload()
{
    // The list is exchanged between these two calls so that views drop their indexes into the old
    // one.
    beginResetModel();
    m_libraries = m_manager.sortedInstrLibraries();
    endResetModel();
}

int VelvoLibraryModel::rowCount(const QModelIndex& parent) const
{
    // Libraries have no children; without the zero, a tree view would repeat the table below the
    // rows.
    return parent.isValid() ? 0 : int(m_libraries.size());
}

int VelvoLibraryModel::columnCount(const QModelIndex& parent) const { return parent.isValid() ? 0 : ColumnCount; }

QVariant VelvoLibraryModel::data(const QModelIndex& index, int role) const
{
    const auto& library = m_libraries[index.row()];
    if (index.column() == Use && role == Qt::CheckStateRole)
        return library.hasInstrumentsEnabled ? Qt::Checked : Qt::Unchecked;
    if (role != Qt::DisplayRole)
        return {};
    switch (index.column()) {
    case Description: return DfVelvoManager::velvoDisplayNameOfLibrary(library, VelvoSide::Instruments);
    case Manufacturer: return DfVelvoManager::velvoManufacturerNameOfLibrary(library);
    case Path: return library.instrumentLibrary;
    default: return {};
    }
}

bool VelvoLibraryModel::setData(const QModelIndex& index, const QVariant& value, int role)
{
    if (index.column() != Use || role != Qt::CheckStateRole)
        return false;
    const auto changed = m_libraries[index.row()].key;
    const bool isOn = value.toInt() == Qt::Checked;
    // This sets every library of the side, so the others are given back their present state: if A
    // and B are on and B is unticked, A gets true and B false.
    m_manager.enableLibraries(VelvoSide::Instruments,
        [&](const VelvoLibrary& library) { return library.key == changed ? isOn : library.hasInstrumentsEnabled; });
    return true;
}

Qt::ItemFlags VelvoLibraryModel::flags(const QModelIndex& index) const
{
    const auto flags = QAbstractTableModel::flags(index);
    return index.column() == Use ? flags | Qt::ItemIsUserCheckable : flags;
}
