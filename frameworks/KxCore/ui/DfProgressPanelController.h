// The panel that tells how far a long task has come and lets the user cancel it. On its own, or as the sheet of a
// window, which cannot be used meanwhile. Main thread only, but for doubleValue() and canceled(), which the task may ask
// from its own thread.
//
//     m_progress.setLowerText(tr("Importing Loops"));
//     m_progress.openProgressSheetForWindow(window);
//     while (!m_progress.canceled() && copyNext())
//         ...
//     m_progress.closeProgressSheet();
#pragma once

#include <QString>
#include <atomic>
#include <memory>

class QWidget;

class DfProgressPanelController {
public:
    explicit DfProgressPanelController(const QString& title = {});
    ~DfProgressPanelController();

    // Each starts again at 0. A cancelled task stays so until the panel was closed.
    void openProgressPanel(QWidget* inFrontOf = nullptr) { open(inFrontOf, false); }
    void openProgressSheetForWindow(QWidget* window) { open(window, true); }
    void closeProgressSheet();

    // Says what is being done now.
    void setLowerText(const QString& text);
    // From 0 to 100; a lower value than the present one changes nothing.
    void setIncreasedValueForNumber(int value);
    double doubleValue() const { return m_value; }

    // While the bar is animated, it does not tell how far the task has come.
    void startAnimation();
    void stopAnimation();

    void setCancelButtonDisabled(bool isDisabled);
    void setCancelButtonHidden(bool isHidden);
    bool canceled() const { return m_isCanceled; }

private:
    void open(QWidget* window, bool isSheet);

    class Panel;
    std::unique_ptr<Panel> m_panel;
    std::atomic<int> m_value = 0;
    std::atomic<bool> m_isCanceled = false;
};
