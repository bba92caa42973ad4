// An item model for lists and trees of model objects: outlines, tables, search results and browsers. Main thread only.
//
//     m_model.columns = {{tr("Name"), "name"}};
//     m_model.children = [this](const QVariant& node) { return childrenOf(node); };
//     m_model.isLeaf = [](const QVariant& node) { return objectIn<WsPatch>(node) != nullptr; };
//     m_model.reload();
//     m_outline->setModel(&m_model);
//
// Call reload() after any change of rows or their content. Selection, expanded rows and an open editor are kept for
// each object. An object that has moved to another parent counts as a new row: select it again.
//
// If selecting a row changes the model and vice versa, a flag prevents endless recursion:
//     QScopedValueRollback guard(m_isUpdatingSelection, true);
#pragma once

#include <QAbstractItemModel>
#include <functional>
#include <memory>
#include <vector>

#include "platform/model/values/Key.h"

// data() returns the row's object for this role.
constexpr int rowObjectRole = Qt::UserRole;

class ObjectModel : public QAbstractItemModel {
    Q_OBJECT
public:
    explicit ObjectModel(QObject* parent = nullptr);
    ~ObjectModel() override;

    // A column shows a key of the row's object, and writes to it after editing. Without a key it shows the object
    // itself, such as a string.
    struct Column {
        QString title = {};
        QString key = {};
    };
    std::vector<Column> columns {{}};

    // Returns the child rows of an object, or the top-level rows for an invalid QVariant. Objects are ObjectRefs or
    // plain values. Called lazily.
    std::function<QVariantList(const QVariant& parent)> children;
    // Whether an object never has children. By default all objects are leaves.
    std::function<bool(const QVariant& object)> isLeaf;
    // Identifies a row among its siblings across reloads, for objects that are recreated each time. By default the
    // object itself.
    std::function<Key(const QVariant& object)> id;
    // Data that keys cannot provide: icons, tool tips, number ranges. Return an invalid QVariant for the default.
    std::function<QVariant(const QVariant& object, int column, int role)> dataFor;
    // Which cells can be selected, edited, dragged and dropped on. By default all can be selected.
    std::function<Qt::ItemFlags(const QVariant& object, int column)> flagsFor;

    void reload();

    QVariant object(const QModelIndex& index) const;
    // Returns the index of an object's row; invalid if the rows of its parent have not been loaded yet.
    QModelIndex indexOf(const QVariant& object, int column = 0) const;

    QModelIndex index(int row, int column, const QModelIndex& parent = {}) const override;
    QModelIndex parent(const QModelIndex& index) const override;
    int rowCount(const QModelIndex& parent = {}) const override;
    int columnCount(const QModelIndex& parent = {}) const override;
    bool hasChildren(const QModelIndex& parent = {}) const override;
    QVariant data(const QModelIndex& index, int role = Qt::DisplayRole) const override;
    bool setData(const QModelIndex& index, const QVariant& value, int role = Qt::EditRole) override;
    Qt::ItemFlags flags(const QModelIndex& index) const override;
    QVariant headerData(int section, Qt::Orientation orientation, int role = Qt::DisplayRole) const override;

private:
    struct Row;

    Row& rowAt(const QModelIndex& index) const;
    QModelIndex indexOf(const Row& row, int column) const;
    Key idOf(const QVariant& object) const;
    QVariantList objectsBelow(const Row& row) const;
    std::unique_ptr<Row> makeRow(const QVariant& object, Row& parent) const;
    void load(Row& row) const;
    void reload(Row& row);

    std::unique_ptr<Row> m_root;
};
