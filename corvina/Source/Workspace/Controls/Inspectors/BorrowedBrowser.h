// Shows an inspector's list in the library browser, with columns of equal width that cannot be dragged. When the
// inspector goes, the browser's previous contents are restored. Main thread only.
#pragma once

#include <QPointer>
#include <array>
#include <functional>

#include "corvina/Source/Patchlist/Browser/WsBrowserController.h"

class BorrowedBrowser : private WsBrowserControllerDelegate {
public:
    BorrowedBrowser() = default;
    BorrowedBrowser(const BorrowedBrowser&) = delete;
    ~BorrowedBrowser() { giveBack(); }

    // Does nothing if the controller is null or has no browser.
    void take(WsBrowserController* controller);
    void giveBack();

    // Called when the browser shows something else, or its rows may have changed.
    std::function<void()> didUpdate;

private:
    void browserControllerDidUpdate(WsBrowserController& controller) override;

    QPointer<WsBrowserController> m_controller;
    std::array<int, 5> m_columnWidths = {};  // the widths set by the user, starting with column -1
};
