/*
 * Mirrors a hierarchy of objects as a tree of rows, whose addresses the model indexes carry. Rows
 * are loaded on demand: rowCount() asks for the objects below a row once, and later calls use the
 * stored rows. reload() matches the loaded rows with the current objects by id and emits a signal
 * for each step, so that persistent indexes, and with them the selection, follow the rows that
 * remain. Values are not stored here, but read from and written to the objects.
 */
#include "platform/ui/ObjectModel.h"

#include <algorithm>

#include "platform/model/observing/Observable.h"

// Each row is allocated separately, because indexes point to it and changes among its siblings
// must not relocate it. `position` repeats its place in the parent's `rows`, so that indexOf()
// needs no search; call renumber() after each change of order. Only the root has no parent.
struct ObjectModel::Row {
    QVariant object = {};
    Key id = {};
    Row* parent = nullptr;
    int position = 0;
    bool isLeaf = false;
    bool isLoaded = false;  // whether its child rows were requested
    std::vector<std::unique_ptr<Row>> rows = {};

    void renumber()
    {
        for (size_t i = 0; i < rows.size(); ++i)
            rows[i]->position = int(i);
    }
};

ObjectModel::ObjectModel(QObject* parent) : QAbstractItemModel(parent), m_root(std::make_unique<Row>()) {}

ObjectModel::~ObjectModel() = default;

void ObjectModel::reload()
{
    reload(*m_root);
    // The content of rows may have changed, too. Unlike dataChanged(), this keeps the text in an open editor.
    emit layoutAboutToBeChanged();
    emit layoutChanged();
}

// Updates the rows below `row` to the current children of its object, and emits the signals for each step.
void ObjectModel::reload(Row& row)
{
    // Nobody has asked for these rows yet. load() will fetch the objects that are current then.
    if (!row.isLoaded)
        return;
    const auto objects = objectsBelow(row);
    // Stays valid to the end: only rows below `row` change here, and its own siblings were settled
    // before the recursion reached it.
    const auto index = indexOf(row, 0);
    auto& rows = row.rows;
    // Both bounds are included. Positions are corrected before endRemoveRows(), since views query
    // the model in response to it.
    const auto remove = [&](int first, int last) {
        beginRemoveRows(index, first, last);
        rows.erase(rows.begin() + first, rows.begin() + last + 1);
        row.renumber();
        endRemoveRows();
    };

    QSet<Key> wanted;
    for (const auto& object : objects)
        wanted.insert(idOf(object));
    QSet<Key> known;
    // Runs backwards, so that a removal does not shift rows still to be checked, and removes
    // neighbours in one step. With rows A X Y B and only A and B wanted, the first pass keeps B;
    // the second starts at last = 2, stops at first = 0, removes 1 to 2 and keeps A.
    for (int last = int(rows.size()) - 1; last >= 0; --last) {
        int first = last;
        while (first >= 0 && !wanted.contains(rows[size_t(first)]->id))
            --first;
        if (first < last)
            remove(first + 1, last);
        if (first >= 0)
            known.insert(rows[size_t(first)]->id);
        last = first;
    }

    // At each start, the rows before `position` already match the objects. With rows A B C and
    // objects C A B, C moves from 2 to 0, and then A and B are in place.
    for (int position = 0; position < int(objects.size()); ++position) {
        const auto& object = objects[position];
        const auto id = idOf(object);
        const auto here = rows.begin() + position;
        // New ids skip the linear search. It starts at `here`, so that a repeated id cannot take
        // the row already given to its first occurrence.
        const auto found = known.contains(id)
            ? std::find_if(here, rows.end(), [&](const auto& other) { return other->id == id; })
            : rows.end();
        if (found == rows.end()) {
            beginInsertRows(index, position, position);
            rows.insert(here, makeRow(object, row));
            row.renumber();
            endInsertRows();
        } else if (found != here) {
            const int from = int(found - rows.begin());
            // The row comes from further down, so the destination index is also its final
            // position.
            beginMoveRows(index, from, from, index, position);
            std::rotate(here, found, found + 1);
            row.renumber();
            endMoveRows();
        }
        // Rows that were kept need this too: an object with the same id may have been recreated or
        // have become a leaf.
        rows[size_t(position)]->object = object;
        rows[size_t(position)]->isLeaf = !isLeaf || isLeaf(object);
    }
    // Surplus rows remain if an id occurs more often in the rows than in the objects, such as A A
    // against a single A.
    if (rows.size() > size_t(objects.size()))
        remove(int(objects.size()), int(rows.size()) - 1);
    for (const auto& child : rows)
        reload(*child);
}

void ObjectModel::load(Row& row) const
{
    if (row.isLoaded)
        return;
    // Set before `children` is called, so that a nested request for the same row returns at once.
    // No insert signals are needed, as the rows are first reported by the rowCount() that loads
    // them.
    row.isLoaded = true;
    for (const auto& object : objectsBelow(row))
        row.rows.push_back(makeRow(object, row));
    row.renumber();
}

QVariant ObjectModel::object(const QModelIndex& index) const
{
    return rowAt(index).object;
}

QModelIndex ObjectModel::indexOf(const QVariant& object, int column) const
{
    const auto id = idOf(object);
    // Searches depth first through the loaded rows only. If rows under different parents share an
    // id, the first one found wins.
    const std::function<const Row*(const Row&)> find = [&](const Row& parent) -> const Row* {
        for (const auto& row : parent.rows) {
            if (row->id == id)
                return row.get();
            if (const auto* found = find(*row))
                return found;
        }
        return nullptr;
    };
    const auto* found = find(*m_root);
    return found ? indexOf(*found, column) : QModelIndex();
}

ObjectModel::Row& ObjectModel::rowAt(const QModelIndex& index) const
{
    return index.isValid() ? *static_cast<Row*>(index.internalPointer()) : *m_root;
}

QModelIndex ObjectModel::indexOf(const Row& row, int column) const
{
    return row.parent ? createIndex(row.position, column, &row) : QModelIndex();
}

Key ObjectModel::idOf(const QVariant& object) const
{
    return id ? id(object) : Key::fromVariant(object);
}

QVariantList ObjectModel::objectsBelow(const Row& row) const
{
    return row.isLeaf || !children ? QVariantList() : children(row.object);
}

std::unique_ptr<ObjectModel::Row> ObjectModel::makeRow(const QVariant& object, Row& parent) const
{
    return std::make_unique<Row>(
        Row {.object = object, .id = idOf(object), .parent = &parent, .isLeaf = !isLeaf || isLeaf(object)});
}

QModelIndex ObjectModel::index(int row, int column, const QModelIndex& parent) const
{
    // hasIndex() calls rowCount(), which loads the parent's rows before they are accessed here.
    return hasIndex(row, column, parent) ? createIndex(row, column, rowAt(parent).rows[size_t(row)].get())
                                         : QModelIndex();
}

QModelIndex ObjectModel::parent(const QModelIndex& index) const
{
    // A valid index never refers to the root, so its row has a parent. Parent indexes use column
    // 0, as only that column has children.
    return index.isValid() ? indexOf(*rowAt(index).parent, 0) : QModelIndex();
}

int ObjectModel::rowCount(const QModelIndex& parent) const
{
    if (parent.column() > 0)
        return 0;
    auto& row = rowAt(parent);
    load(row);
    return int(row.rows.size());
}

int ObjectModel::columnCount(const QModelIndex&) const
{
    return int(columns.size());
}

bool ObjectModel::hasChildren(const QModelIndex& parent) const
{
    // Decides by isLeaf without loading the children, so a view can offer to expand a row that
    // turns out to be empty. Only the top level is loaded to find out.
    return parent.column() <= 0 && (parent.isValid() ? !rowAt(parent).isLeaf : rowCount() > 0);
}

QVariant ObjectModel::data(const QModelIndex& index, int role) const
{
    if (!index.isValid())
        return {};
    const auto object = rowAt(index).object;
    if (role == rowObjectRole)
        return object;
    if (dataFor) {
        if (const auto special = dataFor(object, index.column(), role); special.isValid())
            return special;
    }
    if (role != Qt::DisplayRole && role != Qt::EditRole)
        return {};
    const auto& key = columns[size_t(index.column())].key;
    const auto* observable = observableIn(object);
    // Without a key, or if the object is not observable, the cell shows the object itself as text.
    return observable && !key.isEmpty() ? observable->valueForKey(key) : object.toString();
}

bool ObjectModel::setData(const QModelIndex& index, const QVariant& value, int role)
{
    const auto object = index.isValid() && role == Qt::EditRole ? rowAt(index).object : QVariant();
    auto* observable = observableIn(object);
    const QPersistentModelIndex cell = index;  // the change may reload the model
    if (!observable || !observable->setValueForKey(value, columns[size_t(index.column())].key))
        return false;
    // The cell is invalid if the change has removed its row.
    if (cell.isValid())
        emit dataChanged(cell, cell);
    return true;
}

Qt::ItemFlags ObjectModel::flags(const QModelIndex& index) const
{
    if (!index.isValid())
        return Qt::NoItemFlags;
    return flagsFor ? flagsFor(rowAt(index).object, index.column()) : Qt::ItemIsEnabled | Qt::ItemIsSelectable;
}

QVariant ObjectModel::headerData(int section, Qt::Orientation orientation, int role) const
{
    if (role != Qt::DisplayRole || orientation != Qt::Horizontal || section < 0 || section >= int(columns.size()))
        return {};
    return columns[size_t(section)].title;
}
