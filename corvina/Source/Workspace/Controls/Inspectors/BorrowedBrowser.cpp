#include "corvina/Source/Workspace/Controls/Inspectors/BorrowedBrowser.h"

#include <utility>

void BorrowedBrowser::take(WsBrowserController* controller)
{
    if (!controller || !controller->browser() || m_controller)
        return;
    m_controller = controller;
    int column = -1;
    for (int& width : m_columnWidths)
        width = controller->browser()->columnWidth(column++);
    controller->setDelegate(this);
    controller->browser()->setAllowsColumnResizing(false);
    browserControllerDidUpdate(*controller);
}

void BorrowedBrowser::browserControllerDidUpdate(WsBrowserController& controller)
{
    constexpr int width = 234;
    for (const int column : {-1, 0, 1})
        if (controller.browser())
            controller.browser()->setColumnWidth(column, width);
    if (didUpdate)
        didUpdate();
}

void BorrowedBrowser::giveBack()
{
    const auto controller = std::exchange(m_controller, nullptr);
    if (!controller)
        return;
    if (controller->delegate() == this)
        controller->setDelegate(nullptr);
    if (!controller->browser())
        return;
    controller->browser()->setAllowsColumnResizing(true);
    int column = -1;
    for (const int width : m_columnWidths)
        controller->browser()->setColumnWidth(column++, width);
}
