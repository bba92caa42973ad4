// Lists and trees whose rows are the program's own objects: outlines, tables, results and browsers. Main thread only.
//
//     m_model.columns = {{tr("Name"), "name"}};
//     m_model.children = [this](const QVariant& node) { return childrenOf(node); };
//     m_model.isLeaf = [](const QVariant& node) { return objectIn<WsPatch>(node) != nullptr; };
//     m_model.reload();
//     m_outline->setModel(&m_model);
//
// After any change, of rows or of what they show, call reload(): selection, folding and an open editor stay with
// their objects. An object that has moved to another parent is a new row there, which the caller selects anew.
//
// Where selecting a row changes the model and a change of the model selects a row, one flag keeps the two apart:
//     QScopedValueRollback guard(m_isUpdatingSelection, true);
#pragma once

#include <QAbstractItemModel>
#include <functional>
#include <memory>
#include <vector>

#include "platform/model/values/Key.h"

// Under this role every row answers its object.
constexpr int rowObjectRole = Qt::UserRole;

class ObjectModel : public QAbstractItemModel {
    Q_OBJECT
public:
    explicit ObjectModel(QObject* parent = nullptr);
    ~ObjectModel() override;

    // A column shows a key of the row's object and writes to it when a cell was edited. Without a key it shows the
    // object itself: a text, for instance.
    struct Column {
        QString title = {};
        QString key = {};
    };
    std::vector<Column> columns {{}};

    // The rows below an object; those of the top level for an invalid one. Objects are ObjectRefs or plain values.
    // Asked only when the rows are needed.
    std::function<QVariantList(const QVariant& parent)> children;
    // Whether an object never has rows below it. By default all are leaves.
    std::function<bool(const QVariant& object)> isLeaf;
    // What tells a row from its siblings, when its object is made anew for each reload. By default the object itself.
    std::function<Key(const QVariant& object)> id;
    // Whatever a key cannot tell: pictures, tool tips, the range of a number. An invalid answer means the usual.
    std::function<QVariant(const QVariant& object, int column, int role)> dataFor;
    // Which cells can be selected, edited, dragged and dropped on. By default all can be selected.
    std::function<Qt::ItemFlags(const QVariant& object, int column)> flagsFor;

    void reload();

    QVariant object(const QModelIndex& index) const;
    // The row of an object, if its parent's rows have been asked for; else an invalid index.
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
