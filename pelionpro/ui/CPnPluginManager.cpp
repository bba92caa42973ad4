#include "pelionpro/ui/CPnPluginManager.h"

#include <QApplication>
#include <utility>

#include "pelionpro/core/Strips/PnStrip.h"
#include "pelionpro/ui/CPnPluginWindow.h"
#include "platform/model/observing/NotificationCenter.h"
#include "platform/ui/ClearedScreen.h"

std::unique_ptr<CPnPluginManager> CPnPluginManager::pluginManagerWithDocument(PNDOCUMENT document)
{
    return std::unique_ptr<CPnPluginManager>(new CPnPluginManager(document));
}

CPnPluginManager::CPnPluginManager(PNDOCUMENT document)
    : setBypass([document](int32_t instance, int32_t slot, bool bypasses) {
          PnStripSetParam(document, instance, -1, kPnBypass + slot, bypasses);
      }),
      changeSetting([](int32_t, int32_t, const auto& load) { return load(); }),
      m_document(document)
{
}

CPnPluginManager::~CPnPluginManager() { closeAllPlugins(); }

QList<CPnPluginWindow*> CPnPluginManager::pluginControllers() const
{
    auto windows = m_windows;
    windows.removeIf([](const auto* window) { return !window->hasPlugIn(); });
    return windows;
}

CPnPluginWindow* CPnPluginManager::windowFor(int32_t instance, int32_t slot) const
{
    const auto found = std::ranges::find_if(
        m_windows, [&](const auto* window) { return window->channelStripIndex() == instance && window->insert() == slot; });
    return found == m_windows.end() ? nullptr : *found;
}

// Returns the linked window to reuse, preferably one that shows the same slot of another strip; null if there is none.
CPnPluginWindow* CPnPluginManager::linkedWindowFor(int32_t slot) const
{
    auto linked = m_windows;
    linked.removeIf([](const auto* window) { return !window->isSlaved(); });
    const auto sameSlot = std::ranges::find(linked, slot, &CPnPluginWindow::insert);
    return sameSlot != linked.end() ? *sameSlot : linked.value(0);
}

// If the main window fills the screen, window managers would place the new window in a corner, over the menus.
void CPnPluginManager::placeWindow(QWidget& window) const
{
    constexpr int step = 24;
    constexpr int numSteps = 6;
    if (!mainWindow)
        return;
    window.adjustSize();
    const int shift = int(m_windows.size() - 1) % numSteps * step;
    const auto frame = mainWindow->geometry();
    const auto free = frame.size() - window.size();
    window.move(frame.topLeft() + QPoint(std::max(free.width(), 0), std::max(free.height(), 0)) / 2 + QPoint(shift, shift));
}

CPnPluginWindow* CPnPluginManager::makeWindow(int32_t instance, int32_t slot)
{
    auto* window = m_windows.emplace_back(new CPnPluginWindow({m_document, instance, slot}, mainWindow));
    window->changeSetting = [this, window](const auto& load) {
        return changeSetting(window->channelStripIndex(), window->insert(), load);
    };
    connect(window, &QObject::destroyed, this, [this, window] { m_windows.removeOne(window); });
    connect(window, &CPnPluginWindow::closed, this, [this, window] {
        m_windows.removeOne(window);
        if (QApplication::activeWindow() == window)
            activateLastWindow();
        window->deleteLater();
    });
    connect(window, &CPnPluginWindow::linkPressed, this, [this, window](bool isLinked) {
        NotificationCenter::defaultCenter().post(linkButtonPressedNotification, this, {window, isLinked});
    });
    connect(window, &CPnPluginWindow::bypassPressed, this, [this, window](bool bypasses) {
        setBypass(window->channelStripIndex(), window->insert(), bypasses);
        NotificationCenter::defaultCenter().post(plugInBypassPressedNotification, this, {window, bypasses});
    });
    placeWindow(*window);
    return window;
}

// Otherwise the main window would get the focus, and the next Ctrl+W would close the concert.
void CPnPluginManager::activateLastWindow() const
{
    if (m_areHidden || m_windows.isEmpty())
        return;
    m_windows.last()->raise();
    m_windows.last()->activateWindow();
}

bool CPnPluginManager::openPlugin(int32_t instance, int32_t slot)
{
    if (!PnInsertGet(m_document, instance, slot))
        return false;
    if (m_areHidden)
        showAllPlugins();
    CPnPluginWindow* window = windowFor(instance, slot);
    if (!window)
        window = linkedWindowFor(slot);
    if (window)
        window->setPlace({m_document, instance, slot});
    else
        window = makeWindow(instance, slot);
    window->show();
    window->raise();
    window->activateWindow();  // some window managers would leave the focus with the main window
    return true;
}

bool CPnPluginManager::showInLinkedWindow(int32_t instance, int32_t slot)
{
    auto* window = linkedWindowFor(slot);
    if (!window || !PnInsertGet(m_document, instance, slot))
        return false;
    if (const auto* present = windowFor(instance, slot); !present || present == window)
        window->setPlace({m_document, instance, slot});
    return true;
}

bool CPnPluginManager::closePlugin(int32_t instance, int32_t slot)
{
    auto* window = windowFor(instance, slot);
    return window && window->close();
}

bool CPnPluginManager::togglePlugin(int32_t instance, int32_t slot)
{
    return (!m_areHidden && closePlugin(instance, slot)) || openPlugin(instance, slot);
}

// The project may be deleted next. The windows themselves are deleted later: if another concert's window is just being
// activated, Qt still has to tell the former active window.
void CPnPluginManager::closeAllPlugins()
{
    for (auto* window : std::exchange(m_windows, {})) {
        window->close();
        window->leavePlugIn();
        window->deleteLater();
    }
}

void CPnPluginManager::hideAllPlugins()
{
    m_areHidden = true;
    for (auto* window : std::as_const(m_windows))
        ClearedScreen::hide(*window);  // also when the stage leaves full screen
}

void CPnPluginManager::showAllPlugins()
{
    m_areHidden = false;
    for (auto* window : QList(m_windows))
        window->hasPlugIn() ? window->show() : void(window->close());
}
