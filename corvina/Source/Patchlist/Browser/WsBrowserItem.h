// What a browser shows: an item contributes some rows to a column, and says which items form the next column when one
// of them is chosen. Main thread only.
//
//     class WsAlphabetItem : public WsBrowserItem {
//     public:
//         using WsBrowserItem::WsBrowserItem;
//         int count() override { return 26; }
//         void updateCellAtIndex(WsBrowserCell& cell, int index) override { cell.title = QChar('A' + index); }
//         QVariant selectionReferenceAtIndex(int index) override { return index; }
//     };
//
// A row is identified by the tag of its item and its own reference. Items are created again whenever a column is shown;
// a browser's root item lives as long as its WsBrowserMainController.
#pragma once

#include <QList>
#include <QSet>
#include <QVariant>
#include <climits>
#include <functional>
#include <memory>

#include "platform/model/application/Picture.h"
#include "platform/model/values/Object.h"

struct WsBrowserCell;
class WsBrowserItem;
class WsBrowserMainController;

using WsBrowserItems = QList<std::shared_ptr<WsBrowserItem>>;

// A row, as it is passed to actions.
struct WsBrowserRow {
    std::shared_ptr<WsBrowserItem> item;
    int tag = 0;
    QVariant reference = {};  // invalid for a row that has none

    explicit operator bool() const { return item != nullptr; }
};

// The path from the first column to a row.
struct WsBrowserPath {
    QList<int> rows;             // the selected row in each column
    WsBrowserItems items;        // the items that contain them
    QSet<QString> folders = {};  // folders that the search has visited, because links can lead in a circle
};

// The position of a text search. Initially there is no match.
struct WsBrowserMatch {
    static constexpr int none = INT_MIN;  // no item's tag

    int tag = none;
    QVariant reference = {};
    QSet<QString> folders = {};  // as above
};

class WsBrowserItem : public Object {
public:
    explicit WsBrowserItem(WsBrowserMainController* parent, const QString& title = {}, int tag = 0,
        const Picture& image = {}, const QVariant& reference = {})
        : m_parent(parent), m_title(title), m_image(image), m_reference(reference), m_tag(tag)
    {
    }

    // ---- For root items --------------------------------------------------------------------------------------------

    // True if this browser has anything to show for the object; see WsBrowserMainController::reload().
    virtual bool isValidForObject(const QVariant& /*object*/) { return true; }
    // Reads the object's present state, and selects its row with the parent's setSelectionWithTagAndReference().
    virtual void reload(const QVariant& /*object*/) {}
    // Carries out the choice of a row whose item has no action of its own. Returns false if there is nothing to do.
    virtual bool action(const WsBrowserRow& /*row*/) { return false; }
    // The text that the browser shows if the first column has no rows.
    virtual QString textWithoutRows() const { return {}; }
    // Selects the row of an object; null if there is none.
    virtual std::shared_ptr<WsBrowserItem> selectObject(const QVariant& /*object*/) { return nullptr; }

    // ---- The rows --------------------------------------------------------------------------------------------------

    virtual int count() { return 1; }
    // A row that is not a leaf has a next column: then childrenAtIndex() must be overridden, too.
    virtual bool isLeafAtIndex(int /*index*/) { return true; }
    virtual WsBrowserItems childrenAtIndex(int index);
    // Called when the row is first shown.
    virtual void updateCellAtIndex(WsBrowserCell& cell, int index);
    virtual QVariant selectionReferenceAtIndex(int /*index*/) { return m_reference; }
    virtual bool isEqualWithTagAndReferenceAtIndex(int tag, const QVariant& reference, int index);
    // True if the row contains the text.
    virtual bool findInItemAtIndex(const QString& text, int index);

    // ---- Searching: depth first, by item and row ------------------------------------------------------------------

    // Returns the item with that row, or null. Adds the path to it at the front of the path; `index` is set to the
    // row's own index.
    virtual std::shared_ptr<WsBrowserItem> setSelectionWithTagAndReferenceAndReturnPath(
        int tag, const QVariant& reference, WsBrowserPath& path, int* index = nullptr);
    // Returns the item with the next leaf that contains the text, and sets `match` to that leaf. Null if there are no
    // more matches, or the last match no longer exists.
    std::shared_ptr<WsBrowserItem> searchForItem(const QString& text, WsBrowserMatch& match);

    // Runs the item's own action. Returns false if it has none.
    bool performAction(const WsBrowserRow& row) const;

    WsBrowserMainController* parent() const { return m_parent; }
    void setParent(WsBrowserMainController* parent) { m_parent = parent; }
    int tag() const { return m_tag; }
    const QString& title() const { return m_title; }
    void setTitle(const QString& title) { m_title = title; }
    const Picture& image() const { return m_image; }
    void setImage(const Picture& image) { m_image = image; }
    const QVariant& reference() const { return m_reference; }
    void setReference(const QVariant& reference) { m_reference = reference; }
    // True if the row can be chosen.
    bool enabled() const { return m_isEnabled; }
    void setEnabled(bool enabled) { m_isEnabled = enabled; }

    // ---- Offered: Corvina does not call these ----

    void setTag(int tag) { m_tag = tag; }
    void setAction(std::function<void(const WsBrowserRow&)> action) { m_action = std::move(action); }

protected:
    // True if a row with that tag can be in the row's column or below. The search skips all others without creating
    // their items.
    virtual bool mayHoldTagAtIndex(int /*tag*/, int /*index*/) { return true; }
    // True if a text search should look into the row's column. Adds the visited folders to `folders`.
    virtual bool isWorthSearchingAtIndex(int /*index*/, QSet<QString>& /*folders*/) { return true; }

private:
    WsBrowserMainController* m_parent;
    QString m_title;
    Picture m_image;
    QVariant m_reference;
    int m_tag;
    bool m_isEnabled = true;
    std::function<void(const WsBrowserRow&)> m_action;
};
