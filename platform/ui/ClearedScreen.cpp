/*
 * Each object hides the other windows on its stage's screen and shows them again when it is
 * destroyed. The static functions look through the list of living objects, so that a window shown
 * meanwhile waits with the stage that it would cover.
 */
#include "platform/ui/ClearedScreen.h"

#include <QApplication>
#include <QWidget>
#include <QWindow>
#include <algorithm>
#include <utility>

namespace {

// One for each stage that fills a screen, the latest last: a concert that was closed may not be deleted yet.
std::vector<ClearedScreen*> g_cleared;

constexpr char staysProperty[] = "staysAboveStage";

// A new window opens on the screen of the window that it belongs to.
const QScreen* screenFor(const QWidget& window)
{
    // Before a window is shown, its own screen may not yet be the one where it will open, so that
    // of its transient parent is taken.
    const auto* handle = window.windowHandle();
    const auto* above = handle && !window.isVisible() ? handle->transientParent() : nullptr;
    return above ? above->screen() : window.screen();
}

}  // namespace

ClearedScreen::ClearedScreen(QWidget& stage, const std::function<bool(const QWidget& window)>& mayStay) : m_stage(stage)
{
    for (auto* other : QApplication::topLevelWidgets()) {
        const auto type = other->windowType();
        // Popups, tool tips and other types are left alone.
        const bool isOfUser = type == Qt::Window || type == Qt::Dialog || type == Qt::Tool;
        if (other == &stage || !isOfUser || !other->isVisible() || other->screen() != stage.screen()
            || other->property(staysProperty).toBool() || mayStay(*other))
            continue;
        m_hidden.push_back({other, other->pos()});
        other->hide();
    }
    g_cleared.push_back(this);
}

ClearedScreen::~ClearedScreen()
{
    // Leaves the list first, so that a show() during the loop below does not queue a window here.
    std::erase(g_cleared, this);
    if (m_hidden.empty() || !m_stage.isVisible())
        return;
    // Iterates over a moved copy, as hide() may call forget() on m_hidden while windows reappear.
    for (const auto& [window, place] : std::exchange(m_hidden, {})) {
        if (!window)
            continue;
        // Windows queued by show() have no former place.
        if (place)
            window->move(*place);
        window->show();
    }
    m_stage.activateWindow();
}

void ClearedScreen::keepAbove(QWidget& window) { window.setProperty(staysProperty, true); }

void ClearedScreen::show(QWidget& window)
{
    // Searches backwards, so the latest stage on that screen gets the window.
    const auto found = std::find_if(g_cleared.rbegin(), g_cleared.rend(),
        [screen = screenFor(window)](const ClearedScreen* cleared) { return cleared->m_stage.screen() == screen; });
    if (found == g_cleared.rend())
        return window.show();
    (*found)->forget(window);
    (*found)->m_hidden.push_back({&window, std::nullopt});
}

void ClearedScreen::hide(QWidget& window)
{
    // The window may wait in any of the objects, and none of them may bring it back.
    for (auto* cleared : g_cleared)
        cleared->forget(window);
    window.hide();
}

void ClearedScreen::forget(const QWidget& window)
{
    std::erase_if(m_hidden, [&](const Hidden& hidden) { return hidden.window == &window; });
}
