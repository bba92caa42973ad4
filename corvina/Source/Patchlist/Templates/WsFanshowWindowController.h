// The template chooser: the window in which a new concert begins. It shows templates and recently opened concerts by
// category, as a grid or one at a time, and remembers the last choice. Main thread only.
//
//     m_templatePicker.didSelectTemplate = [this](const QString& path, bool newDocument) { ... };
//     m_templatePicker.show();
#pragma once

#include <QDialog>
#include <functional>
#include <memory>

#include "corvina/Source/Foundation/WsFSEventController.h"

class QPushButton;
class QStackedLayout;
class SegmentedControl;
class CPnZoomSlider;
class WsFanshowTableView;
class WsFanshowTemplateCatalog;
class WsImageBrowserSubtitleView;
class WsImageBrowserView;
class WsImageFlowView;
class WsTemplateDisplay;

class WsFanshowWindowController : public QDialog, public WsFSEventDelegate {
    Q_OBJECT
public:
    WsFanshowWindowController();
    ~WsFanshowWindowController() override;

    // Called after the window has closed, with the path that the user has chosen. `newDocument`: the concert is a
    // template, to be copied. If the user wants to open a concert with the file panel, the path is empty, and the
    // window is still open.
    std::function<void(const QString& path, bool newDocument)> didSelectTemplate;

    // What is selected first: the latest concert, if there is one, or the template that was chosen last.
    enum class Offer { RecentConcerts, Templates };
    // Returns at once. The window is application-modal.
    void show(Offer offer);
    bool isShown() const { return m_catalog != nullptr; }
    // To be called when the list of recently opened concerts was cleared.
    void updateRecentItems();

    // True if there is anything to choose in the category.
    bool allowSelection() const;

    void fsPathsWereUpdated() override;

public slots:
    void chooseTemplate();
    void openExistingConcert();
    void minZoom();
    void maxZoom();

protected:
    void done(int result) override;
    void keyPressEvent(QKeyEvent* event) override;

private:
    enum Mode { Grid = 0, Flow = 1 };

    WsTemplateDisplay& currentView() const;
    void changeView(int mode);
    void focusCurrentView();
    void adjustZoom();
    void selectFirstCategory(Offer offer);
    void selectCategory(int row);
    void showCategory();
    void showTemplates();
    void selectRememberedItem();
    void didSelect(int index);
    void updateSelection();

    std::unique_ptr<WsFanshowTemplateCatalog> m_catalog;  // while it is shown
    std::shared_ptr<WsFSEventController> m_watcher;
    WsFanshowTableView* m_categoryTable;
    WsImageBrowserView* m_browserView;
    WsImageBrowserSubtitleView* m_subtitleView;
    WsImageFlowView* m_flowView;
    QStackedLayout* m_contentView;
    SegmentedControl* m_modeSelector;
    CPnZoomSlider* m_zoomSlider;
    QWidget* m_zoomControls;  // the slider between a button for each of its ends
    QPushButton* m_chooseButton;
};
