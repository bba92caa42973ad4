// All mappings of a mixer control on the current node, a row for each: what it drives, its range and graph, and what
// happens when the patch changes. The selected row is the inspector's current mapping. Main thread only.
#pragma once

#include <QAbstractTableModel>

#include "corvina/Source/Patchlist/Models/MappingSlots.h"
#include "corvina/Source/Workspace/Controls/Inspectors/WsMappingTableView.h"
#include "platform/model/observing/Observation.h"

class WsPMixerController;

// Observes all changes of the inspector, and keeps the inspector alive.
class MappingTableModel : public QAbstractTableModel {
    Q_OBJECT
public:
    enum Column { Mapping, RangeLow, RangeHigh, Transform, OnPatchChange, InvertRange, ColumnCount };

    explicit MappingTableModel(std::shared_ptr<WsPMixerController> inspector, QObject* parent = nullptr);

    std::shared_ptr<WsParameterMapping> mappingAt(int row) const;

    int rowCount(const QModelIndex& parent = {}) const override
    {
        return parent.isValid() ? 0 : int(m_mappings.size());
    }
    int columnCount(const QModelIndex& parent = {}) const override { return parent.isValid() ? 0 : ColumnCount; }
    QVariant headerData(int section, Qt::Orientation orientation, int role) const override;
    QVariant data(const QModelIndex& index, int role = Qt::DisplayRole) const override;
    bool setData(const QModelIndex& index, const QVariant& value, int role = Qt::EditRole) override;
    Qt::ItemFlags flags(const QModelIndex& index) const override;

signals:
    void reloaded();

private:
    void reload();
    QVariant valueAt(const QModelIndex& index) const;
    bool isEditable(const WsParameterMapping& mapping) const;

    const std::shared_ptr<WsPMixerController> m_inspector;
    WsMappings m_mappings;
    Observation m_observation;
    bool m_isReloadDue = false;
};

class InspectorMappingTable : public WsMappingTableView {
    Q_OBJECT
public:
    explicit InspectorMappingTable(std::shared_ptr<WsPMixerController> inspector, QWidget* parent = nullptr);

protected:
    void showEvent(QShowEvent* event) override;

private:
    void selectCurrentMapping();
    void selectionDidChange();
    void openMapping();

    const std::shared_ptr<WsPMixerController> m_inspector;
    MappingTableModel m_model;
    bool m_settingCurrentIndex = false;
};
