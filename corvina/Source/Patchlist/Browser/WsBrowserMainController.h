// Shows the tree below a root item in the browser, and carries out the user's choices. Several controllers share one
// browser; it shows the one that was last fully reloaded. Main thread only.
//
//     WsBrowserMainController settings(browser, document, std::make_shared<WsCSTParentItem>());
//     settings.reload(browserObject(mixerViewController));
//     settings.findInBrowser("piano");
//
// A chosen row first runs its item's own action, or else that of the root item. The action is delayed by the setting
// "browserKeyboardDelay", so that moving through the rows with the arrow keys does not load each of them.
#pragma once

#include <QPointer>
#include <vector>

#include "corvina/Source/Foundation/WsFSEventController.h"
#include "corvina/Source/Patchlist/Browser/BrowserFolders.h"
#include "corvina/Source/Patchlist/Browser/WsBrowserItem.h"
#include "platform/model/application/DelayedCalls.h"

class WsBrowser;
struct WsBrowserCell;
class WsDocument;

// Wraps a controller or pane as the object for which a browser shows something. Other objects are passed as ObjectRefs.
inline QVariant browserObject(QObject* object)
{
    return object ? QVariant::fromValue(QPointer<QObject>(object)) : QVariant();
}
// The object if it is a T and still exists, else null.
template <typename T>
T* browserObjectIn(const QVariant& object)
{
    return dynamic_cast<T*>(object.value<QPointer<QObject>>().data());
}

class WsBrowserMainController : public WsFSEventDelegate {
public:
    // The browser must outlive this object.
    WsBrowserMainController(
        WsBrowser& browser, WsDocument* document, const std::shared_ptr<WsBrowserItem>& parentController);
    ~WsBrowserMainController() override;
    WsBrowserMainController(const WsBrowserMainController&) = delete;
    WsBrowserMainController& operator=(const WsBrowserMainController&) = delete;

    bool isValidForObject(const QVariant& object) { return m_parentController->isValidForObject(object); }
    // Shows the rows for the object, and selects the row that the root item chooses. Without a full reload the columns
    // stay as they are. `maintainSelection` keeps the row that the last search has found.
    void reload(const QVariant& rootInfo) { reloadMaintainSelectionNeedsFullReload(rootInfo, false, true); }
    void reloadMaintainSelectionNeedsFullReload(const QVariant& rootInfo, bool maintainSelection, bool needsFullReload);
    // For actions that have loaded nothing: selects what the object has, in place of the row that was chosen.
    void returnSelection();
    // Recreates all columns, if the browser shows this controller. Open folders stay open, even if the user has not
    // chosen anything in them.
    void reloadWhatIsOpen();
    // Runs `reload`. If a folder was selected, opens it again afterwards, or as much of the way there as still exists.
    void keepFolderOpenDuring(const std::function<void()>& reload);
    // While this is on, reloads are ignored. It is on while the action of a row runs, but an action may switch it off.
    void setReloadBlocked(bool blocked) { m_reloadBlocked = blocked; }

    // Selects the row with that tag and reference, or else one with the tag and no reference. Returns its item. If
    // there is no such row, returns null and changes nothing.
    std::shared_ptr<WsBrowserItem> setSelectionWithTagAndReference(int tag, const QVariant& reference);
    int selectionTag() const { return m_selectionTag; }
    // The selected row. Empty if nothing is selected, or the browser shows another controller.
    WsBrowserRow selectedRow() const;
    // See WsBrowserItem::selectObject().
    std::shared_ptr<WsBrowserItem> selectObject(const QVariant& object);

    // Selects the first leaf that contains the text; the next call selects the next one, and after the last it
    // continues with the first. Returns false and clears the selection if there is none.
    bool findInBrowser(const QString& text);
    bool findNext();

    // Cancels a choice that still waits for its action.
    void clearActionDelay();

    WsDocument* document() const;
    const QVariant& rootInfo() const { return m_rootInfo; }
    // For items that list files.
    BrowserFolders& folders() { return m_folders; }

    // ---- For the browser -------------------------------------------------------------------------------------------

    int numberOfRowsInColumn(int column);
    void willDisplayCell(WsBrowserCell& cell, int row, int column);
    QString textWithoutRows() const { return m_parentController->textWithoutRows(); }
    // Called when the user has chosen the selected row.
    void action();

    void fsPathsWereUpdated() override;

    // ---- Offered: Corvina does not call these ----

    // The items from the first column to the one with the selected row.
    WsBrowserItems selectedObjectPath();
    bool reloadBlocked() const { return m_reloadBlocked; }
    const QVariant& selectionRef() const { return m_selectionRef; }
    const std::shared_ptr<WsBrowserItem>& rootItem() const { return m_parentController; }

private:
    struct Position {
        std::shared_ptr<WsBrowserItem> item;
        int index = 0;
    };
    Position selectedObjectAndIndexAtRowColumn(int row, int column) const;
    bool isBound() const;
    bool hasRootInfo() const;
    void bind();
    void runActionOf(WsBrowserRow row);

    WsBrowser& m_browser;
    QPointer<WsDocument> m_document;
    QVariant m_rootInfo;
    BrowserFolders m_folders {*this};
    std::shared_ptr<WsBrowserItem> m_parentController;
    std::vector<WsBrowserItems> m_columnCache;

    bool m_selectionValid = false;
    int m_selectionTag = 0;
    QVariant m_selectionRef;
    // The row that was chosen or found last; valid until a row is selected in another way.
    bool m_clickSelectionValid = false;
    int m_clickSelectionTag = 0;
    QVariant m_clickSelectionRef;

    QString m_searchTerm;
    WsBrowserMatch m_lastMatch;
    bool m_reloadBlocked = false;
    bool m_isReloading = false;  // the columns still show the previous rows
    double m_loadDelay;
    DelayedCalls m_delayed;
};
