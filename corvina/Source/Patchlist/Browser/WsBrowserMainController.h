// Shows the tree below a root item in the browser, and has done what the user chooses there. Several of these share one
// browser; the last that was fully reloaded has it. Main thread only.
//
//     WsBrowserMainController settings(browser, document, std::make_shared<WsCSTParentItem>());
//     settings.reload(browserObject(mixerViewController));
//     settings.findInBrowser("piano");
//
// A chosen row first runs its item's own action, or else that of the root item. This happens after the time that the
// setting "browserKeyboardDelay" names, so that moving on with the arrow keys loads nothing on the way.
#pragma once

#include <QPointer>
#include <vector>

#include "corvina/Source/Patchlist/Browser/BrowserFolders.h"
#include "corvina/Source/Patchlist/Browser/WsBrowserItem.h"
#include "corvina/Source/UI/Foundation/WsFSEventController.h"
#include "platform/model/application/DelayedCalls.h"

class WsBrowser;
struct WsBrowserCell;
class WsDocument;

// A controller or pane as the object that a browser shows things for; other objects are handed on as ObjectRefs.
inline QVariant browserObject(QObject* object)
{
    return object ? QVariant::fromValue(QPointer<QObject>(object)) : QVariant();
}
// It, when it is a T and still there, else null.
template <typename T>
T* browserObjectIn(const QVariant& object)
{
    return dynamic_cast<T*>(object.value<QPointer<QObject>>().data());
}

class WsBrowserMainController : public WsFSEventDelegate {
public:
    // The browser must live as long as this.
    WsBrowserMainController(
        WsBrowser& browser, WsDocument* document, const std::shared_ptr<WsBrowserItem>& parentController);
    ~WsBrowserMainController() override;
    WsBrowserMainController(const WsBrowserMainController&) = delete;
    WsBrowserMainController& operator=(const WsBrowserMainController&) = delete;

    bool isValidForObject(const QVariant& object) { return m_parentController->isValidForObject(object); }
    // Shows what there is for the object, and selects the row that the root item chooses. Without a full reload the
    // columns stay as they are. `maintainSelection` keeps the row that the last search has come to.
    void reload(const QVariant& rootInfo) { reloadMaintainSelectionNeedsFullReload(rootInfo, false, true); }
    void reloadMaintainSelectionNeedsFullReload(const QVariant& rootInfo, bool maintainSelection, bool needsFullReload);
    // Makes all columns anew, if the browser shows those of this controller. What is open stays open, also when the
    // user has gone into a folder in which nothing is chosen.
    void reloadWhatIsOpen();
    // While this is on, reloads are ignored. It is on while the action of a row runs; an action may switch it off.
    bool reloadBlocked() const { return m_reloadBlocked; }
    void setReloadBlocked(bool blocked) { m_reloadBlocked = blocked; }

    // Selects the row with that tag and reference, or else one with the tag and no reference. Returns its item, or null
    // and changes nothing.
    std::shared_ptr<WsBrowserItem> setSelectionWithTagAndReference(int tag, const QVariant& reference);
    int selectionTag() const { return m_selectionTag; }
    const QVariant& selectionRef() const { return m_selectionRef; }
    // The items from the first column to the one with the selected row.
    WsBrowserItems selectedObjectPath();
    // The row as the browser has it; none when nothing is selected, or something of another controller.
    WsBrowserRow selectedRow() const;
    // See WsBrowserItem::selectObject().
    std::shared_ptr<WsBrowserItem> selectObject(const QVariant& object);

    // Selects the first leaf that contains the text, and the next one; after the last comes the first. False when there
    // is none, which clears the selection.
    bool findInBrowser(const QString& text);
    bool findNext();

    // Forgets a choice that still waits for its action.
    void clearActionDelay();

    WsDocument* document() const;
    const QVariant& rootInfo() const { return m_rootInfo; }
    const std::shared_ptr<WsBrowserItem>& rootItem() const { return m_parentController; }
    // For items that list files.
    BrowserFolders& folders() { return m_folders; }

    // ---- For the browser -------------------------------------------------------------------------------------------

    int numberOfRowsInColumn(int column);
    void willDisplayCell(WsBrowserCell& cell, int row, int column);
    QString textWithoutRows() const { return m_parentController->textWithoutRows(); }
    // The user has chosen the row that is selected.
    void action();

    void fsPathUpdatedPath(WsFSEventController* controller, const QString& path) override;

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
    // What was chosen or found last; valid until a row is selected in another way.
    bool m_clickSelectionValid = false;
    int m_clickSelectionTag = 0;
    QVariant m_clickSelectionRef;

    QString m_searchTerm;
    WsBrowserMatch m_lastMatch;
    bool m_reloadBlocked = false;
    bool m_isReloading = false;  // the columns still show what was
    double m_loadDelay;
    DelayedCalls m_delayed;
};
