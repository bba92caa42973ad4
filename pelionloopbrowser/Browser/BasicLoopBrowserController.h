// The search part of a loop browser: converts the user's choices to queries, and displays the results. The derived
// class LBLoopBrowserController adds playback of loops and communication with the host program. Main thread only.
//
// Keywords are chosen in one of two views. In the button view, all active buttons restrict the search; buttons without
// matching loops are disabled. In the column view, selecting a keyword shows the keywords that occur together with it.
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
    // Alerts the user if no loops are installed.
    void showNoLoopsInstalledWarning();

    // Searches with the active buttons. `sender` is the button that was pressed, if any.
    void sEngineSearchAction(const JxButtonCell* sender = nullptr);
    // Searches with the selected rows of the columns.
    void sEngineBrowserClicked();
    // Searches by the text in the search field: among the loops with the chosen keywords, or among all.
    void searchTextFieldAction();
    // Call it when a filter has changed: scale, signature or key.
    void filterChanged();

    virtual void updateSEInterface();

    // ---- Offered: Corvina does not call these ----

    // Adds a loop that the program has created, and shows it.
    void startImportSheetForCreatedLoop(const QString& path, bool movesFile);

protected:
    // Current state of the browser's controls, and values from the host program.
    virtual LoopSearchView selectedSEView() const = 0;
    virtual int selectedButtonLayout() const = 0;  // 0 or 1; each layout has its own keywords
    virtual DfSignature signature() const = 0;
    virtual int getGlobalKey() const = 0;
    // Plays a loop. Passing the current loop again, or an empty path, stops it. Returns whether a loop is now playing.
    enum class Prelisten {
        Always,  // if the loop cannot be played, the current one continues
        OnlyIfPlaying,
        OrStop,  // if the loop cannot be played, the current one is stopped
    };
    virtual bool preListenAudioFile(const QString& path, Prelisten when = Prelisten::Always) = 0;
    virtual QString getPreListenAudioFile() const = 0;  // empty for none

    // Starts or stops the selected loop.
    void togglePrelistenOfSelectedRow();
    void stopPrelistening() { preListenAudioFile({}, Prelisten::OnlyIfPlaying); }

    // The filter pop-ups call this.
    void filterPopUpAction();
    // Call it after the view or button layout has changed.
    void searchEngineViewSwitched(LoopSearchView formerView, int formerLayout);
    void searchEngineClosed();
    // Resets the buttons to their stored keywords, and starts a new search.
    void resetKeywordButtons();
    virtual void saveCustomKeywords(const QStringList& keywords);

    LoopBrowserView& m_view;

private:
    void setupTable();
    void setupDropping();
    void setupKeywords();
    void setupSearchField();
    void setupObservers();

    // Selected keywords.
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
    // Returns the loop's path if it can be played; otherwise alerts the user and returns an empty string.
    QString playablePath(int row);
    void showMissingLoopAlert(bool isWebLoop);
    // Selects the first imported loop at the end.
    void importLoops(const QStringList& paths, bool movesFiles);
    void showAddedLoop(const QString& path);
    void favoriteChanged(const QString& path, bool isFavorite);

    void loopLibraryWillChange();
    void loopLibraryChanged();
    void reloadLibrary();

    std::vector<Observation> m_observations;
    // Results for the keywords of the last column; stored here because another browser may run a search in between.
    std::map<std::string, DfSearchEngineWrapper::Results> m_loopsOfKeywords;
    QString m_lastClickedPath;
    bool m_clearsSearchField = true;  // whether a keyword search clears the search field
    bool m_searchesOnFilterChange = true;
    bool m_ignoresLibraryChanges = false;  // set while this object causes them
    bool m_isSelectingRow = false;         // set while a row is selected by code, not by the user

    // The selection before the library changed.
    QStringList m_formerKeywords;
    bool m_hadFavoritesOn = false;
    bool m_hadAllOn = false;
    QString m_formerSearchText;
    QVariantList m_formerRows[3];  // represented objects of the rows selected in each column
};
