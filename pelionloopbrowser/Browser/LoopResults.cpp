/*
 * Keeps the loops of the last search in sorted rows and serves them to a table view: text, icons,
 * colours, favourite boxes and drags. A search replaces the rows and sorts them by the column and
 * direction last chosen, while sort() reorders them in place and moves the view's indexes along.
 * Favourites and the playing loop are kept as engine paths apart from the rows, so they carry over
 * to the next search. Loops are compared in the engine's path form, so paths from outside are
 * converted first.
 */
#include "pelionloopbrowser/Browser/LoopResults.h"

#include <QFile>
#include <QFileInfo>
#include <QHash>
#include <QIcon>
#include <QLocale>
#include <QMimeData>
#include <QUrl>
#include <algorithm>
#include <cmath>
#include <compare>
#include <numeric>

#include "pelionloopbrowser/LBResourceProvider.h"
#include "pelionloopbrowser/Library/SharedSearchEngine.h"
#include "platform/base/HangingDisks.h"
#include "platform/midi/NoteNames.h"
#include "platform/model/archives/PropertyList.h"

namespace {

QString fileName(const DfSearchEngineResultItem& loop)
{
    const auto& path = loop.filename();
    // Without a slash, rfind() gives npos, and adding 1 wraps to 0, so the whole string is the
    // name.
    return QFile::decodeName(path.substr(path.rfind('/') + 1).c_str());
}

QString nameOfKey(int rootNote)
{
    // A root note outside the table, such as -1 for none, shows as a dash.
    const bool isKey = rootNote >= 0 && rootNote < std::ssize(midi::noteNames);
    return isKey ? LBResourceProvider::localizedString(midi::noteNames[size_t(rootNote)]) : "-";
}

QString textOfTempo(float tempo)
{
    // Whole tempos lose their decimal: 120.0 shows as 120, 98.46 as 98.5, with the decimal sign of
    // the user's locale. A negative tempo shows as zero.
    const bool isWhole = tempo == std::trunc(tempo);
    return QLocale().toString(double(std::max(tempo, 0.0F)), 'f', isWhole ? 0 : 1);
}

int imageOf(const DfSearchEngineResultItem& loop, bool isPlaying)
{
    // Web loops are tested first, so they keep their own picture whatever their format, and have
    // none for playing.
    if (loop.isWebLoop())
        return LBImage::WebLoop;
    if (loop.isMidiFile())
        return isPlaying ? LBImage::PlayingSoftwareLoop : LBImage::SoftwareLoop;
    return isPlaying ? LBImage::PlayingRealLoop : LBImage::RealLoop;
}

// Qt would tint the icon of a selected row until it cannot be seen there.
QIcon iconOf(const DfSearchEngineResultItem& loop, bool isPlaying)
{
    static QHash<int, QIcon> icons;
    // The view asks for icons at every repaint, so each picture is converted once and shared by
    // the rows that use it. The reference stays valid because nothing is inserted into the hash
    // before the return.
    auto& icon = icons[imageOf(loop, isPlaying)];
    if (icon.isNull()) {
        const auto picture = LBResourceProvider::shared().imageForID(imageOf(loop, isPlaying));
        icon = picture.icon();
        for (const int scale : {1, 2, 3})
            icon.addPixmap(QPixmap::fromImage(picture.image(scale)), QIcon::Selected);
    }
    return icon;
}

// The row colours are designed for a light table. On the dark one they are nearly transparent.
QVariant rowColor(const DfSearchEngineResultItem& loop, int row)
{
    const int id = loop.isWebLoop() ? LBColor::WebRow : loop.isMidiFile() ? LBColor::SoftwareRow : LBColor::AudioRow;
    const auto state = row % 2 ? JxState::Off : JxState::On;
    auto color = JxResourceProvider::defaultResourceProvider().colorForIDAndState(id, state);
    color.setAlphaF(color.alphaF() * 0.07F);
    // If nothing visible is left after scaling, an empty value lets the table paint its own
    // background.
    return color.alpha() > 0 ? QVariant(color) : QVariant();
}

// Integer and floating-point comparisons both convert to partial_ordering. An unordered result, as
// with a NaN tempo, counts as equal, and the name then decides.
int sign(std::partial_ordering order) { return std::is_lt(order) ? -1 : std::is_gt(order) ? 1 : 0; }

}  // namespace

void LoopResults::setSearchResults(DfSearchEngineWrapper::Results loops)
{
    // A reset makes views discard their indexes and selection, so no mapping from old to new rows
    // is needed here, unlike in sort().
    beginResetModel();
    m_rows.clear();
    m_rows.reserve(loops.size());
    for (auto& loop : loops) {
        const bool isFavorite = !m_favoritePaths.empty() && m_favoritePaths.contains(loop.filename());
        // The name and the favourite state must be read before the loop is moved into its row.
        auto sortName = fileName(loop).toCaseFolded();
        m_rows.push_back({std::move(loop), std::move(sortName), isFavorite});
    }
    std::vector<Row> sorted;
    sorted.reserve(m_rows.size());
    for (const size_t row : sortedOrder())
        sorted.push_back(std::move(m_rows[row]));
    m_rows = std::move(sorted);
    endResetModel();
}

void LoopResults::updateMatches(const std::function<int(int, int)>& match)
{
    if (m_rows.empty())
        return;
    for (auto& [loop, sortName, isFavorite] : m_rows)
        loop.updateFileMatch(match);
    // Rows stay where they are even if the table is sorted by match; the new values take effect on
    // the order at the next sort or search.
    emit dataChanged(index(0, Match), index(rowCount() - 1, Match));
}

void LoopResults::setFavoritePaths(const QStringList& paths)
{
    const auto favorites = enginePaths(paths);
    // The set is kept even without rows, so that the next search can check its boxes.
    // favoriteChanged is not emitted here; it reports changes made through setData().
    m_favoritePaths = {favorites.begin(), favorites.end()};
    if (m_rows.empty())
        return;
    for (auto& row : m_rows)
        row.isFavorite = m_favoritePaths.contains(row.loop.filename());
    emit dataChanged(index(0, Favorites), index(rowCount() - 1, Favorites));
}

void LoopResults::setPlayingPath(const QString& path)
{
    m_playingPath = enginePath(path);
    // The whole column is announced, which covers both the loop that was playing and the new one
    // without looking up either.
    if (!m_rows.empty())
        emit dataChanged(index(0, Icon), index(rowCount() - 1, Icon), {Qt::DecorationRole});
}

QString LoopResults::path(int row) const
{
    return row >= 0 && row < rowCount() ? pathFromEngine(loop(row).filename()) : QString();
}

int LoopResults::rowOfPath(const QString& path) const
{
    const auto wanted = enginePath(path);
    // The search is linear and needs an exact match of the engine paths.
    const auto found = std::ranges::find_if(m_rows, [&](const Row& row) { return row.loop.filename() == wanted; });
    return found == m_rows.end() ? -1 : int(found - m_rows.begin());
}

bool LoopResults::isFileThere(const DfSearchEngineResultItem& loop) { return isThere(loop.filename()); }

QVariant LoopResults::data(const QModelIndex& index, int role) const
{
    if (!index.isValid())
        return {};
    const auto& [loop, sortName, isFavorite] = m_rows.at(size_t(index.row()));
    const int column = index.column();
    switch (role) {
    case Qt::DisplayRole:
        switch (column) {
        // Only the last extension is cut: "Funk.v2.wav" shows as "Funk.v2". The tooltip has the
        // full file name.
        case Name: return QFileInfo(fileName(loop)).completeBaseName();
        case Tempo: return textOfTempo(loop.tempo());
        case Key: return nameOfKey(loop.rootNote());
        // A beat count is shown only if the tempo is known too; otherwise the cell has a dash.
        case Beats: return loop.numberOfBeats() > 0 && loop.tempo() > 0 ? QString::number(loop.numberOfBeats()) : "-";
        case Match: return loop.fileMatch();
        default: return {};
        }
    case Qt::DecorationRole:
        return column == Icon ? QVariant(iconOf(loop, loop.filename() == m_playingPath)) : QVariant();
    case Qt::CheckStateRole:
        // Other columns return an empty value, because a valid check state would make the view
        // draw a box there.
        return column == Favorites ? QVariant(isFavorite ? Qt::Checked : Qt::Unchecked) : QVariant();
    case Qt::ToolTipRole:
        if (column == Favorites)
            return LBResourceProvider::localizedString("Add this loop to the favorites list.");
        return column == Name ? QVariant(fileName(loop)) : QVariant();
    case Qt::AccessibleTextRole:
        if (column != Icon)
            return {};
        return loop.filename() == m_playingPath ? tr("Playing")
            : loop.isWebLoop()                  ? tr("Not on this disk")
            : loop.isMidiFile()                 ? tr("MIDI loop")
                                                : tr("Audio loop");
    // This relies on the order of Column: Tempo, Key, Beats and Match come last and are aligned
    // right.
    case Qt::TextAlignmentRole: return int(Qt::AlignVCenter | (column >= Tempo ? Qt::AlignRight : Qt::AlignLeft));
    case Qt::BackgroundRole: return rowColor(loop, index.row());
    default: return {};
    }
}

bool LoopResults::setData(const QModelIndex& index, const QVariant& value, int role)
{
    // The flags turn away invalid indexes, other columns and web loops, so the row can be accessed
    // without a further check.
    if (role != Qt::CheckStateRole || !(flags(index) & Qt::ItemIsUserCheckable))
        return false;
    auto& row = m_rows[size_t(index.row())];
    row.isFavorite = value.toInt() == Qt::Checked;
    // The set changes with the row; otherwise the next search would bring back the old state of
    // the box.
    if (row.isFavorite)
        m_favoritePaths.insert(row.loop.filename());
    else
        m_favoritePaths.erase(row.loop.filename());
    emit dataChanged(index, index);
    emit favoriteChanged(path(index.row()), row.isFavorite);
    return true;
}

Qt::ItemFlags LoopResults::flags(const QModelIndex& index) const
{
    if (!index.isValid())
        return Qt::NoItemFlags;
    const auto row = Qt::ItemIsSelectable | Qt::ItemIsEnabled | Qt::ItemNeverHasChildren;
    if (loop(index.row()).isWebLoop())  // it cannot be a favourite, or be dragged
        return index.column() == Favorites ? Qt::ItemIsSelectable | Qt::ItemNeverHasChildren : row;
    return row | (index.column() == Favorites ? Qt::ItemIsUserCheckable : Qt::ItemIsDragEnabled);
}

QVariant LoopResults::headerData(int section, Qt::Orientation orientation, int role) const
{
    // The titles follow the order of Column. Icon and Favorites have none and get a tooltip and
    // accessible text below instead.
    static constexpr const char* titles[] = {"", "", "Name", "Tempo", "Key", "Beats", "Match"};
    if (orientation != Qt::Horizontal || section < 0 || section >= ColumnCount)
        return {};
    if (role == Qt::DisplayRole)
        return LBResourceProvider::localizedString(titles[section]);
    if (role == Qt::AccessibleTextRole || role == Qt::ToolTipRole)
        return section == Icon ? tr("Kind of loop") : section == Favorites ? tr("Favorite") : QVariant();
    // The header uses this when the user clicks another column, so each column comes back in the
    // direction it last had.
    return role == Qt::InitialSortOrderRole ? QVariant(m_sortOrders[size_t(section)]) : QVariant();
}

// ---- Order ---------------------------------------------------------------------------------------------------------

// Rows that are alike in the sorted column are sorted by name.
int LoopResults::compare(const Row& a, const Row& b) const
{
    int order = 0;
    switch (m_sortColumn) {
    // Ascending order puts audio before MIDI, as false is less than true. Web loops are not
    // grouped apart.
    case Icon: order = sign(a.loop.isMidiFile() <=> b.loop.isMidiFile()); break;
    case Favorites: order = sign(a.isFavorite <=> b.isFavorite); break;
    case Tempo: order = sign(a.loop.tempo() <=> b.loop.tempo()); break;
    case Key: order = sign(a.loop.rootNote() <=> b.loop.rootNote()); break;
    case Beats: order = sign(a.loop.numberOfBeats() <=> b.loop.numberOfBeats()); break;
    case Match: order = sign(a.loop.fileMatch() <=> b.loop.fileMatch()); break;
    // Name needs no case: the order stays 0 and the names are compared next.
    default: break;
    }
    if (order == 0)
        order = a.sortName.compare(b.sortName);
    // The path decides between equal names in different folders. That gives one definite order,
    // which matters because std::sort does not keep equal elements in place.
    return order != 0 ? order : a.loop.filename().compare(b.loop.filename());
}

std::vector<size_t> LoopResults::sortedOrder() const
{
    // The result lists old rows in their new order: rows named C, A, B give {1, 2, 0}.
    std::vector<size_t> order(m_rows.size());
    std::iota(order.begin(), order.end(), 0);
    const bool isDescending = m_sortOrders[size_t(m_sortColumn)] == Qt::DescendingOrder;
    std::sort(order.begin(), order.end(), [&](size_t a, size_t b) {
        // Descending order swaps the operands. Negating the result instead would make equal
        // elements precede each other, which std::sort does not allow. Names within equal values
        // are reversed as well.
        return isDescending ? compare(m_rows[b], m_rows[a]) < 0 : compare(m_rows[a], m_rows[b]) < 0;
    });
    return order;
}

void LoopResults::sort(int column, Qt::SortOrder order)
{
    if (column < 0 || column >= ColumnCount)
        return;
    m_sortColumn = column;
    m_sortOrders[size_t(column)] = order;
    // This must come before the rows move, so that views can save what they hold by index.
    emit layoutAboutToBeChanged({}, VerticalSortHint);
    const auto newOrder = sortedOrder();
    std::vector<int> newRows(m_rows.size());
    std::vector<Row> sorted;
    sorted.reserve(m_rows.size());
    for (const size_t row : newOrder) {
        // This is the inverse of newOrder, from old row to new: {1, 2, 0} becomes {2, 0, 1}, so
        // the loop from row 0 is now in row 2.
        newRows[row] = int(sorted.size());
        sorted.push_back(std::move(m_rows[row]));
    }
    m_rows = std::move(sorted);
    const auto former = persistentIndexList();  // the selection stays with its loops
    QModelIndexList moved;
    for (const auto& row : former)
        moved.append(index(newRows[size_t(row.row())], row.column()));
    changePersistentIndexList(former, moved);
    emit layoutChanged({}, VerticalSortHint);
}

// ---- Dragging loops out --------------------------------------------------------------------------------------------

QMimeData* LoopResults::mimeData(const QModelIndexList& indexes) const
{
    QList<int> rows;
    for (const auto& index : indexes)
        rows.append(index.row());
    // A selected row arrives once for each of its cells. Sorting puts the repeats side by side for
    // std::unique, so 5, 5, 2, 2 becomes 2, 5, and the files are dragged in table order.
    std::ranges::sort(rows);
    rows.erase(std::unique(rows.begin(), rows.end()), rows.end());

    QList<QUrl> urls;
    QVariantList paths;
    for (const int row : rows) {
        if (loop(row).isWebLoop() || !isFileThere(loop(row)))
            continue;
        urls.append(QUrl::fromLocalFile(path(row)));
        paths.append(path(row));
    }
    if (urls.isEmpty())
        return nullptr;
    auto* data = new QMimeData;
    data->setUrls(urls);
    data->setData(loopsMimeType, writePropertyList(paths, PropertyListFormat::Xml));
    return data;
}
