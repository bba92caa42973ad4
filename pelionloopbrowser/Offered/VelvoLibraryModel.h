// The libraries of settings as a table with a check box for each. Put it into any QTreeView.
#pragma once

#include <QAbstractTableModel>

#include "pelionloopbrowser/Packs/VelvoLibrary.h"
#include "platform/model/observing/Observation.h"

class DfVelvoManager;

class VelvoLibraryModel : public QAbstractTableModel {
    Q_OBJECT
public:
    enum Column { Use, Description, Manufacturer, Path, ColumnCount };

    // The manager must outlive the model.
    explicit VelvoLibraryModel(DfVelvoManager& manager, QObject* parent = nullptr);

    int rowCount(const QModelIndex& parent = {}) const override;
    int columnCount(const QModelIndex& parent = {}) const override;
    QVariant data(const QModelIndex& index, int role = Qt::DisplayRole) const override;
    bool setData(const QModelIndex& index, const QVariant& value, int role = Qt::EditRole) override;
    Qt::ItemFlags flags(const QModelIndex& index) const override;

private:
    void reload();

    DfVelvoManager& m_manager;
    QList<VelvoLibrary> m_libraries;
    Observation m_observation;
};
