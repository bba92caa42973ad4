/*
 * Turns a tree of sets and patches into one or two columns of names and finds the node under a
 * point. The tree is flattened into entry lists, which are handed to the columns, while a separate
 * list remembers the parent of each patch. With that list, choosing a patch also highlights its
 * set. layOut() stores the size from which row scale and column places are computed, so it must
 * run before nodeAtPoint().
 */
#include "corvina/Source/Workspace/Controls/Selector/WsPSDisplay.h"

#include <algorithm>

namespace {

constexpr float margin = 0.00075F;  // around a column, at the scale of the rows
constexpr float widestMargin = 0.025F;  // of the width: high rows leave as much room for names as low ones

// Only an empty row has no name at all.
QString shown(const QString& name) { return name.isNull() ? QStringLiteral("") : name; }

}  // namespace

WsPSDisplay::WsPSDisplay(WsPSSPlugin& selector, const Settings& settings)
    : m_settings(settings), m_patches(selector), m_sets(selector)
{
    m_patches.setLinesToDisplay(settings.itemsToDisplay);
    m_sets.setLinesToDisplay(settings.itemsToDisplay);
}

// ---- The list ----

void WsPSDisplay::setDisplayObjects(const std::optional<WsListEntries>& nodes)
{
    m_setsOfPatches.clear();
    // No list at all gives placeholders, while an empty list gives empty columns.
    nodes ? addNodes(*nodes, {}) : addPlaceholders();
    // The exchange leaves the member empty for the next call.
    m_patches.setEntries(std::exchange(m_patchEntries, {}));
    m_sets.setEntries(std::exchange(m_setEntries, {}));
}

void WsPSDisplay::addNodes(const WsListEntries& nodes, const WsListValue& parent)
{
    // Goes depth first, so a set is followed by its own patches. If sets are not shown, their
    // patches are still added.
    for (const auto& node : nodes) {
        if (node.isLeaf) {
            addPatch(node.uniqueValue, node.label);
            m_setsOfPatches.emplace_back(node.uniqueValue, parent);
        } else if (m_settings.showsSets()) {
            addSet(node.uniqueValue, node.label);
        }
        addNodes(node.children, node.uniqueValue);
    }
}

void WsPSDisplay::addPlaceholders()
{
    const auto patch = m_settings.showsSets() ? tr("Patch Name") : tr("Patch Names or Markers");
    constexpr int rowsOfSet = 4;
    for (int row = 0; row < m_settings.itemsToDisplay; ++row) {
        // In a single column, rows 0, 4 and 8 are sets, with three patches after each. With two
        // columns, each row gets both.
        const bool isSet = m_settings.showsSets() && (m_settings.hasTwoColumns() || row % rowsOfSet == 0);
        // Bypasses addSet(), which would put empty rows between the patches.
        if (isSet && m_settings.hasTwoColumns())
            m_setEntries.push_back({{}, tr("Set Name"), m_settings.setJustification});
        else if (isSet)
            addSet({}, tr("Set Name"));
        if (!isSet || m_settings.hasTwoColumns())
            addPatch({}, patch);
    }
}

void WsPSDisplay::addPatch(const WsListValue& value, const QString& name)
{
    const bool isIndented = m_settings.showsSets() && !m_settings.hasTwoColumns();
    m_patchEntries.push_back({value, shown(name), m_settings.patchJustification, isIndented});
}

void WsPSDisplay::addSet(const WsListValue& value, const QString& name)
{
    if (!m_settings.hasTwoColumns()) {
        m_patchEntries.push_back({value, shown(name), m_settings.setJustification, false, true});
        return;
    }
    // The patches of two sets are kept apart by an empty row.
    if (!m_patchEntries.empty())
        m_patchEntries.emplace_back();
    m_setEntries.push_back({value, shown(name), m_settings.setJustification});
}

void WsPSDisplay::setCurrentNodeValue(const WsListValue& value, bool isInLayout)
{
    // Without a value the first patch is highlighted, but the first set only in the layout state;
    // otherwise the sets lose their highlight.
    if (value == WsListValue()) {
        m_patches.highlightFirstRow();
        isInLayout ? m_sets.highlightFirstRow() : m_sets.setCurrentNodeValue(value);
        return;
    }
    m_patches.setCurrentNodeValue(value);
    const auto patch = std::ranges::find(m_setsOfPatches, value, &std::pair<WsListValue, WsListValue>::first);
    // A value that is not a patch may be a set, so it is looked up among the sets itself.
    m_sets.setCurrentNodeValue(patch == m_setsOfPatches.end() ? value : patch->second);
}

// ---- Layout ----

bool WsPSDisplay::advance(float seconds)
{
    // Both columns must advance, so the first result is stored before the || below.
    const bool hasMoved = m_patches.advance(seconds);
    return m_sets.advance(seconds) || hasMoved;
}

float WsPSDisplay::rowScale() const
{
    const float rows = WsPSColumn::rowHeight(1) * float(m_settings.itemsToDisplay);
    const auto height = float(m_size.height());
    // The margins are taken at height / rows, slightly more than the final scale, so rows and
    // margins together stay just within the height. The number of items must be above zero.
    return (height - 2 * margin * height / rows) / rows;
}

WsPSColumn::Place WsPSDisplay::placeOf(bool isSetColumn, const WsMatrix& matrix) const
{
    const float scale = rowScale();
    const float side = std::min(margin * scale, widestMargin * float(m_size.width()));
    const float width = float(m_size.width()) - 2 * side;
    const auto place = [&](float center, float columnWidth) -> WsPSColumn::Place {
        return {matrix * WsMatrix::translation(side + center, -margin * scale), columnWidth - side, scale};
    };
    if (!m_settings.hasTwoColumns())
        return place(width / 2, width);
    const float aside = side / 2;  // the line between the columns has some room
    // With a total width of 104 and a side of 2, width is 100. The sets are centered at 26 and
    // reach from 2 to 50; the patches are centered at 78 and reach from 54 to 102.
    return isSetColumn ? place(width / 4 - aside, width / 2) : place(width * 3 / 4 + aside, width / 2);
}

void WsPSDisplay::layOut(const WsMatrix& matrix, const QSizeF& size, WsRTPatchSelectorItem& selectorItem)
{
    // Must come first, because placeOf() reads it.
    m_size = size;
    const auto patches = placeOf(false, matrix), sets = placeOf(true, matrix);
    m_patches.layOut(patches);
    selectorItem.firstColumn = m_patches.highlight(patches);
    // Cleared so that no highlight remains from an earlier layout with two columns.
    selectorItem.secondColumn = {};
    if (m_settings.hasTwoColumns()) {
        m_sets.layOut(sets);
        selectorItem.secondColumn = m_sets.highlight(sets);
    }
}

WsListValue WsPSDisplay::nodeAtPoint(const QPointF& point) const
{
    const float scale = rowScale();
    // Takes off the upper margin, then counts in rows. Points in either margin give an empty
    // value.
    const float rows = (float(point.y()) - margin * scale) / WsPSColumn::rowHeight(scale);
    if (rows < 0 || rows >= float(m_settings.itemsToDisplay))
        return {};
    const bool isInSets = m_settings.hasTwoColumns() && point.x() < m_size.width() / 2;
    return (isInSets ? m_sets : m_patches).nodeValueAt(rows);
}
