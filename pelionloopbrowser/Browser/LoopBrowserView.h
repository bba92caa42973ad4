// The view of a loop browser: search options, keywords, results and playback controls. The controller fills it and
// handles user actions. Main thread only.
#pragma once

#include <memory>

#include "pelionloopbrowser/Browser/DfDropView.h"
#include "pelionloopbrowser/Browser/LoopResults.h"

class DfProBrowser;
class DfProSETableView;
class DfProSlider;
class LBLoopBrowserController;
class LBProSplitView;
class LoopKeywordMatrix;
class QComboBox;
class QLabel;
class QLineEdit;
class QStackedWidget;
class SegmentedControl;

class LoopBrowserView : public DfDropView {
    Q_OBJECT
public:
    explicit LoopBrowserView(QWidget* parent = nullptr);
    ~LoopBrowserView() override;

    // The controller is owned by the view.
    LBLoopBrowserController* loopBrowserController() const { return m_controller.get(); }
    void setLoopBrowserController(std::unique_ptr<LBLoopBrowserController> controller);

    LoopResults results;
    SegmentedControl* const modes;
    QComboBox* const libraries;  // which content packs are searched
    QComboBox* const scale;      // an item's data is the key type
    QComboBox* const signature;  // an item's data is its place in signaturePopUpAction()'s list
    LBProSplitView* const split;
    QStackedWidget* const keywords;  // holds the next two
    LoopKeywordMatrix* const matrix;
    DfProBrowser* const browser;
    DfProSETableView* const table;
    QComboBox* const playKey;  // an item's data is an LBPrelistenKey or a note
    DfProSlider* const volume;
    QLineEdit* const searchField;
    QLabel* const itemCount;

private:
    QLayout* searchRow();
    QLayout* listeningRow();

    std::unique_ptr<LBLoopBrowserController> m_controller;
};
