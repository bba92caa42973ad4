// The loops that a search has found, as the rows of a table, sorted by one of its columns. Main thread only.
//
//     m_results.setSearchResults(engine.doSearch());
//     table->setModel(&m_results);
#pragma once

#include <QAbstractTableModel>
#include <QStringList>
#include <array>
#include <string>
#include <unordered_set>
#include <vector>

#include "kxloopmanagement/loop/DfSearchEngineWrapper.h"

class LoopResults : public QAbstractTableModel {
    Q_OBJECT
public:
    enum Column { Icon, Favorites, Name, Tempo, Key, Beats, Match, ColumnCount };

    // Besides the paths of the files, a drag of loops carries them under this type, as a property list.
    static constexpr char loopsMimeType[] = "BrimbleInternalPasteboardFlavorType LoopBrowser";

    explicit LoopResults(QObject* parent = nullptr) : QAbstractTableModel(parent) {}

    void setSearchResults(DfSearchEngineWrapper::Results loops);
    // Recalculates the match of each loop.
    void updateMatches(const std::function<int(int rootNote, int tempo)>& match);
    // The loops whose box is checked. The user can change them in the table.
    void setFavoritePaths(const QStringList& paths);
    // Marks the loop that is playing; empty: none.
    void setPlayingPath(const QString& path);

    const DfSearchEngineResultItem& loop(int row) const { return m_rows.at(size_t(row)).loop; }
    QString path(int row) const;               // empty for a row that is not there
    int rowOfPath(const QString& path) const;  // or -1
    static bool isFileThere(const DfSearchEngineResultItem& loop);

    int rowCount(const QModelIndex& parent = {}) const override { return parent.isValid() ? 0 : int(m_rows.size()); }
    int columnCount(const QModelIndex& parent = {}) const override { return parent.isValid() ? 0 : ColumnCount; }
    QVariant data(const QModelIndex& index, int role) const override;
    bool setData(const QModelIndex& index, const QVariant& value, int role) override;
    Qt::ItemFlags flags(const QModelIndex& index) const override;
    QVariant headerData(int section, Qt::Orientation orientation, int role) const override;
    void sort(int column, Qt::SortOrder order) override;
    // Only contains loops that exist on this disk; null if there are none.
    QMimeData* mimeData(const QModelIndexList& indexes) const override;

signals:
    void favoriteChanged(const QString& path, bool isFavorite);

private:
    struct Row {
        DfSearchEngineResultItem loop;
        QString sortName;  // file name, case-folded for sorting
        bool isFavorite = false;
    };
    int compare(const Row& a, const Row& b) const;
    std::vector<size_t> sortedOrder() const;

    std::vector<Row> m_rows;
    std::unordered_set<std::string> m_favoritePaths;
    std::string m_playingPath;
    int m_sortColumn = Name;
    std::array<Qt::SortOrder, ColumnCount> m_sortOrders {};  // per column
};
