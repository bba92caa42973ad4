// A progress dialog with a cancel button, either free-standing or modal for a window. Main thread only, except
// doubleValue() and canceled(), which are thread-safe.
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

    // These reset the progress to 0. canceled() stays true until the panel is closed.
    void openProgressPanel(QWidget* inFrontOf = nullptr) { open(inFrontOf, false); }
    void closeProgressSheet();
    bool isVisible() const;

    // Sets the text for the current step.
    void setLowerText(const QString& text);
    // From 0 to 100; values below the current one are ignored.
    void setIncreasedValueForNumber(int value);
    double doubleValue() const { return m_value; }

    // Shows an indeterminate, animated bar.
    void startAnimation();
    void stopAnimation();

    void setCancelButtonDisabled(bool isDisabled);
    bool canceled() const { return m_isCanceled; }

    // ---- Offered: Corvina does not call these ----

    void setCancelButtonHidden(bool isHidden);
    void openProgressSheetForWindow(QWidget* window) { open(window, true); }

private:
    void open(QWidget* window, bool isSheet);

    class Panel;
    std::unique_ptr<Panel> m_panel;
    std::atomic<int> m_value = 0;
    std::atomic<bool> m_isCanceled = false;
};
