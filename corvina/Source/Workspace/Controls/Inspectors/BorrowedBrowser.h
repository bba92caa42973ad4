// The library browser while an inspector shows a list in it, with columns of one width that cannot be dragged. When the
// inspector goes, the browser gets back what it had. Main thread only.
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

    // Null, or one without a browser, changes nothing.
    void take(WsBrowserController* controller);
    void giveBack();

    // Called when it shows something else, or may have other rows.
    std::function<void()> didUpdate;

private:
    void browserControllerDidUpdate(WsBrowserController& controller) override;

    QPointer<WsBrowserController> m_controller;
    std::array<int, 5> m_columnWidths = {};  // those that the user gave them, from column -1 on
};
