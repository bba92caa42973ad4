/*
 * Saves a browser's column widths, imposes equal ones for as long as it is the controller's
 * delegate, and puts the saved widths back at the end.
 */
#include "corvina/Source/Workspace/Controls/Inspectors/BorrowedBrowser.h"

#include <utility>

namespace {

constexpr int defaultWidth = -1;  // stands for all columns without a width of their own

}  // namespace

void BorrowedBrowser::take(WsBrowserController* controller)
{
    if (!controller || !controller->browser() || m_controller)
        return;
    m_controller = controller;
    int column = defaultWidth;
    // Reads columns -1 to 3, and must do so before the update below overwrites the first three
    // widths.
    for (int& width : m_columnWidths)
        width = controller->browser()->columnWidth(column++);
    controller->setDelegate(this);
    controller->browser()->setAllowsColumnResizing(false);
    browserControllerDidUpdate(*controller);
}

void BorrowedBrowser::browserControllerDidUpdate(WsBrowserController& controller)
{
    constexpr int width = 234;
    for (const int column : {defaultWidth, 0, 1})
        if (controller.browser())
            controller.browser()->setColumnWidth(column, width);
    if (didUpdate)
        didUpdate();
}

void BorrowedBrowser::giveBack()
{
    // Clearing the pointer first makes a second call harmless, such as the destructor's after an
    // explicit one.
    const auto controller = std::exchange(m_controller, nullptr);
    if (!controller)
        return;
    // Another delegate may have taken over since, and it must stay.
    if (controller->delegate() == this)
        controller->setDelegate(nullptr);
    if (!controller->browser())
        return;
    controller->browser()->setAllowsColumnResizing(true);
    int column = defaultWidth;
    for (const int width : m_columnWidths)
        controller->browser()->setColumnWidth(column++, width);
}
