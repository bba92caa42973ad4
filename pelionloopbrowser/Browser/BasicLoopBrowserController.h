// Searches loops: turns what the user chooses in a loop browser into questions to the search interface, and shows what
// it returns. How loops are heard, and what the program outside says, is added by LBLoopBrowserController. Main thread
// only.
//
// Keywords are chosen in one of two views. In the button view the buttons that are on narrow the search; buttons whose
// keyword no found loop has are disabled. In the column view, keywords of a category lead to those that occur with
// them.
#pragma once

#include <QObject>
#include <map>
#include <string>
#include <vector>

#include "frameworks/KxCore/ui/DfBrowserControl.h"
#include "kxloopmanagement/loop/DfSearchEngineWrapper.h"
#include "platform/model/observing/Observation.h"

class JxButtonCell;
class JxMovableButtonCell;
class LoopBrowserView;

enum class LoopSearchView { Buttons = 0, Columns = 1 };

class BasicLoopBrowserController : public QObject {
    Q_OBJECT
public:
    explicit BasicLoopBrowserController(LoopBrowserView& view);
    ~BasicLoopBrowserController() override;

    // Called once, before the view is shown.
    virtual void setupSearchEngineController();
    // Tells the user when there are no loops at all.
    void showNoLoopsInstalledWarning();

    // Searches by the buttons that are on. `sender` is the one that was pressed, if any.
    void sEngineSearchAction(const JxButtonCell* sender = nullptr);
    // Searches by the rows that are selected in the columns.
    void sEngineBrowserClicked();
    // Searches by the text in the search field: among the loops with the chosen keywords, or among all.
    void searchTextFieldAction();
    // To be called when another filter was chosen: scale, signature or key.
    void filterChanged();

    virtual void updateSEInterface();

    // Adds a loop that the program has made, and shows it.
    void startImportSheetForCreatedLoop(const QString& path, bool movesFile);

protected:
    // What stands in the browser, and what the program outside says.
    virtual LoopSearchView selectedSEView() const = 0;
    virtual int selectedButtonLayout() const = 0;  // 0 or 1: each has keywords of its own
    virtual DfSignature signature() const = 0;
    virtual int getGlobalKey() const = 0;
    // Plays a loop; the one that is heard is stopped by asking for it again, or for none. Returns whether a loop is
    // heard.
    enum class Prelisten {
        Always,  // a loop that cannot be played leaves the one that is heard
        OnlyIfPlaying,
        OrStop,  // a loop that cannot be played silences the one that is heard
    };
    virtual bool preListenAudioFile(const QString& path, Prelisten when = Prelisten::Always) = 0;
    virtual QString getPreListenAudioFile() const = 0;  // empty for none

    // Plays the selected loop, or stops it.
    void togglePrelistenOfSelectedRow();
    void stopPrelistening() { preListenAudioFile({}, Prelisten::OnlyIfPlaying); }

    // The filter pop-ups call this.
    void filterPopUpAction();
    // After another view or other buttons were chosen.
    void searchEngineViewSwitched(LoopSearchView formerView, int formerLayout);
    void searchEngineClosed();
    // Gives the buttons the keywords that are stored for them, and starts a new search.
    void resetKeywordButtons();
    virtual void saveCustomKeywords(const QStringList& keywords);

    LoopBrowserView& m_view;

private:
    void setupTable();
    void setupDropping();
    void setupKeywords();
    void setupSearchField();
    void setupObservers();

    // Of the keyword search.
    struct Choice;
    Choice takeChoice(const JxButtonCell* sender);
    void setSearchParameters(const Choice& choice);
    void enableKeywordsOfResult(const Choice& choice, const DfSearchEngineWrapper::Results& loops);
    void fillKeywordButtons();

    DfBrowserControl::Rows categories() const;
    DfBrowserControl::Rows keywordsOfCategory() const;
    DfBrowserControl::Rows keywordsOfResult();

    void showKeywordMenu(JxMovableButtonCell& button, const QPoint& position);
    void changeButtonKeyword(JxMovableButtonCell& button, const DfLocalizedKeyword& keyword);
    QStringList customKeywords() const;

    void sEngineTableClicked(int row);
    void tableViewSelectionDidChange(int row);
    void selectRow(int row);
    // Returns the loop's path if it can be played; else tells the user why not, and returns none.
    QString playablePath(int row);
    void showMissingLoopAlert(bool isWebLoop);
    // Shows the first of them in the end.
    void importLoops(const QStringList& paths, bool movesFiles);
    void showAddedLoop(const QString& path);
    void favoriteChanged(const QString& path, bool isFavorite);

    void loopLibraryWillChange();
    void loopLibraryChanged();
    void reloadLibrary();

    std::vector<Observation> m_observations;
    // Under the keywords of the last column; another browser may have searched since.
    std::map<std::string, DfSearchEngineWrapper::Results> m_loopsOfKeywords;
    QString m_lastClickedPath;
    bool m_clearsSearchField = true;  // a search by keywords empties it
    bool m_searchesOnFilterChange = true;
    bool m_ignoresLibraryChanges = false;  // which it causes itself
    bool m_isSelectingRow = false;         // and not the user

    // What was chosen before the library changed.
    QStringList m_formerKeywords;
    bool m_hadFavoritesOn = false;
    bool m_hadAllOn = false;
    QString m_formerSearchText;
};
