/*
 * Shows one preferences pane at a time and swaps it when the tool bar or a key asks for another.
 * Each way to a pane leads to selectPreferencesPane, which finds the name in a table, builds a new
 * pane and passes it to switchToPane, which retires the former one. A pane learns from
 * awakeFromNib that it is in use, and from removeFromWindow that it is being replaced or the
 * window is closing. The constructor already selects a pane, so later calls can use m_pane without
 * a check.
 */
#include "corvina/Source/Controllers/Preferences/WsPreferencesController.h"

#include <QAction>
#include <QBoxLayout>
#include <QComboBox>
#include <QEventLoopLocker>
#include <QKeyEvent>
#include <QListView>

#include "corvina/Source/Controllers/Document/WsDocument.h"
#include "corvina/Source/Controllers/Document/WsDocumentController.h"
#include "corvina/Source/Controllers/Preferences/SettingsPanes.h"
#include "corvina/Source/Controllers/Preferences/WsPreferencesAudio.h"
#include "corvina/Source/Controllers/Preferences/WsPreferencesGlobal.h"
#include "corvina/Source/Controllers/Preferences/WsPreferencesMIDI.h"
#include "corvina/Source/Controllers/WsApplication.h"
#include "corvina/Source/Controllers/WsMainWindowController.h"
#include "pelionpro/core/Engine/PnAudio.h"
#include "platform/base/Log.h"
#include "platform/model/application/UserSettings.h"
#include "platform/model/observing/NotificationCenter.h"
#include "platform/ui/ToolBar.h"
#include "platform/ui/closeByKey.h"
#include "platform/ui/ignoreUndoKeys.h"
#include "platform/ui/notifyScreenReader.h"
#include "platform/ui/stayAbove.h"

namespace {

using PaneMaker = PreferencesPane* (*)();

template <typename Pane>
PreferencesPane* make()
{
    return new Pane;
}

// 1 or -1 if the key leads to the next or previous pane, else 0.
int directionOf(const QKeyEvent& event)
{
    // Shift is not tested: Qt reports Ctrl+Shift+Tab as Key_Backtab, which gives -1.
    if (!(event.modifiers() & Qt::ControlModifier))
        return 0;
    switch (event.key()) {
    case Qt::Key_PageDown:
    case Qt::Key_Tab: return 1;
    case Qt::Key_PageUp:
    case Qt::Key_Backtab: return -1;
    default: return 0;
    }
}

// The names must equal the data of the tool bar's items. The makers are functions, so a pane is
// built only when it is selected.
constexpr std::pair<const char*, PaneMaker> panes[] {
    {"WsPreferencesGlobal", make<WsPreferencesGlobal>},
    {"WsPreferencesAudio", make<WsPreferencesAudio>},
    {"WsPreferencesMIDI", make<WsPreferencesMIDI>},
    {"WsPreferencesDisplay", make<WsPreferencesDisplay>},
    {"WsPreferencesDebug", make<WsPreferencesDebug>},
};

}  // namespace

WsPreferencesController::WsPreferencesController() : m_toolBar(new ToolBar("WsPreferences", this))
{
    setWindowTitle(tr("Preferences"));
    closeByKey(*this);
    ignoreUndoKeys(*this);
    auto* layout = new QVBoxLayout(this);
    layout->setContentsMargins({});
    layout->setSpacing(0);
    layout->setSizeConstraint(QLayout::SetFixedSize);  // the window has the size of its pane
    layout->addWidget(m_toolBar);
    // Read once, so a later change does not affect this window. selectPaneBeside also skips the
    // item hidden here.
    const bool isDebugging = UserSettings::standard().boolForKey("debugMenu");
    for (auto* item : m_toolBar->actions())
        item->setVisible(isDebugging || item->data() != "WsPreferencesDebug");

    auto& center = NotificationCenter::defaultCenter();
    const auto changed = [this](const auto&) { outputMenuChanged(); };
    m_observations.push_back(center.addObserver(audioDriverChangeNotification, nullptr, changed));
    m_observations.push_back(center.addObserver(audioDevicesMovedNotification, nullptr, changed));
    m_observations.push_back(center.addObserver(WsDocument::didBecomeMainNotification, nullptr, changed));
    m_observations.push_back(center.addObserver(WsDocument::didResignMainNotification, nullptr, changed));
    connect(this, &QDialog::finished, this, &WsPreferencesController::windowWillClose);
    // Must come after the layout is set up, because switchToPane adds the pane to it.
    selectPreferencesPane(m_toolBar->actions().first()->data().toString());
}

// ---- The window ----------------------------------------------------------------------------------------------------

void WsPreferencesController::closeWithConcert()
{
    // m_keepsRunning is set from showWindow() until windowWillClose(), so it also marks an open
    // window that is hidden at the moment. accept() gives a result other than Rejected, so no
    // templates are offered.
    for (auto* window : QApplication::topLevelWidgets()) {
        if (auto* controller = qobject_cast<WsPreferencesController*>(window); controller && controller->m_keepsRunning)
            controller->accept();  // also if the stage has hidden it
    }
}

void WsPreferencesController::setVisible(bool isVisible)
{
    // A filter on the application sees the events of all its objects, so it is installed only
    // while the window is visible.
    isVisible ? qApp->installEventFilter(this) : qApp->removeEventFilter(this);
    QDialog::setVisible(isVisible);
}

void WsPreferencesController::showWindow()
{
    // The pane gave up its observations when the window closed and must start again. At the first
    // showing this is its second awakeFromNib(), after the one in switchToPane, so panes have to
    // tolerate repeated calls.
    if (!isVisible()) {
        m_keepsRunning = std::make_shared<QEventLoopLocker>();
        m_pane->awakeFromNib();
    }
    const auto* controller = WsApplication::mainWindowController();
    openAbove(*this, controller ? controller->window() : nullptr);
}

void WsPreferencesController::windowWillClose(int result)
{
    m_pane->removeFromWindow();
    const bool isClosedByUser = result == Rejected;
    // The lambda takes over the lock, so the program cannot quit for lack of windows before the
    // queued call has run. Emptying m_keepsRunning also tells closeWithConcert that this window is
    // closed.
    const auto offerTemplates = [isClosedByUser, keepsRunning = std::exchange(m_keepsRunning, nullptr)] {
        auto* documents = WsDocumentController::sharedDocumentController();
        if (isClosedByUser && documents && documents->documents().empty()
            && UserSettings::standard().intForKey("StartupAction") >= 0)
            documents->newDocument();
    };
    QMetaObject::invokeMethod(this, offerTemplates, Qt::QueuedConnection);
}

// ---- Panes ---------------------------------------------------------------------------------------------------------

void WsPreferencesController::selectPreferencesPane(const QString& identifier)
{
    const auto found = std::ranges::find(panes, identifier, [](const auto& pane) { return QString(pane.first); });
    if (!satisfied(found != std::end(panes), "PrefPane a subclass of PreferencesPane"))
        return;
    // Set before the tool bars are validated, because validate() checks the item that equals
    // m_identifier.
    m_identifier = identifier;
    auto* pane = found->second();
    for (const auto* item : m_toolBar->actions()) {
        if (item->data() == identifier)
            pane->setAccessibleName(item->text());
    }
    switchToPane(pane);
    Commands::validateToolBars();
}

void WsPreferencesController::selectPreferencesPaneUsingToolbar(QObject* sender)
{
    if (const auto* item = qobject_cast<const QAction*>(sender))
        selectPreferencesPane(item->data().toString());
}

void WsPreferencesController::switchToPane(PreferencesPane* pane)
{
    if (m_pane) {
        m_pane->removeFromWindow();
        layout()->removeWidget(m_pane);
        // The deletion comes later, so without this the old pane would still be visible beside the
        // new one.
        m_pane->hide();
        m_pane->deleteLater();  // deferred, as a button of this pane may have selected the other one
    }
    m_pane = pane;
    layout()->addWidget(pane);
    setFocus();  // the previous pane may have had the focus, which also directs the tool bar's commands to this window
    pane->awakeFromNib();
}

void WsPreferencesController::selectPaneBeside(int direction)
{
    QStringList identifiers;
    for (const auto* item : m_toolBar->actions()) {
        if (item->isVisible())
            identifiers.append(item->data().toString());
    }
    const auto count = identifiers.size();
    // Adding count keeps the dividend from being negative. With four visible panes, going back
    // from index 0 gives (0 - 1 + 4) % 4 = 3, and going on from 3 gives (3 + 1 + 4) % 4 = 0.
    selectPreferencesPane(identifiers[(identifiers.indexOf(m_identifier) + direction + count) % count]);
    notifyScreenReader(m_pane->accessibleName());
    // focusNextChild() passes over hidden widgets, so the pane must be visible first.
    m_pane->show();  // the layout would only do so later
    focusNextChild();
}

// Takes the keys before the control that has the focus, such as a slider, and before the main window's menus.
bool WsPreferencesController::eventFilter(QObject* receiver, QEvent* event)
{
    const bool isPress = event->type() == QEvent::KeyPress;
    // Qt sends a key to the native window object before the widget. The cast drops that first
    // delivery, so one press moves by one pane only.
    const auto* widget =
        isPress || event->type() == QEvent::ShortcutOverride ? qobject_cast<QWidget*>(receiver) : nullptr;
    const int direction = widget && widget->window() == this ? directionOf(static_cast<QKeyEvent&>(*event)) : 0;
    if (!direction)
        return QDialog::eventFilter(receiver, event);
    // Accepting ShortcutOverride makes Qt deliver the key as a normal press instead of triggering
    // a shortcut. Only that press then switches the pane.
    event->accept();
    if (isPress)
        selectPaneBeside(direction);
    return true;
}

bool WsPreferencesController::validate(const QString&, QAction& item)
{
    item.setCheckable(true);
    item.setChecked(item.data() == m_identifier);
    return true;
}

// ---- Outputs -------------------------------------------------------------------------------------------------------

void WsPreferencesController::configureOutputPopUpWithSelectedIndex(QComboBox& popUp, int selectedIndex)
{
    const int pairCount = PnAudioGetNumOutputPairs();
    // Pairs count from 0 but their labels from 1: pair 0 is "1-2", pair 3 is "7-8".
    const auto add = [&](int pair) { popUp.addItem(tr("%1-%2").arg(2 * pair + 1).arg(2 * pair + 2), pair); };
    popUp.clear();
    for (int pair = 0; pair < pairCount; ++pair)
        add(pair);
    if (pairCount <= 0) {
        popUp.addItem(tr("No Outputs"), -1);
    } else if (selectedIndex >= pairCount) {
        // With two pairs and a selected index of 5, this adds "11-12". Its row is hidden in the
        // list, but it can still be the current item.
        add(selectedIndex);
        if (auto* list = qobject_cast<QListView*>(popUp.view()))
            list->setRowHidden(popUp.count() - 1, true);
    }
    popUp.setEnabled(pairCount > 0);
    // findData() gives -1 for an unknown pair. With outputs this leaves nothing selected; without
    // them the maximum is 0, which shows "No Outputs".
    popUp.setCurrentIndex(std::max(popUp.findData(selectedIndex), pairCount > 0 ? -1 : 0));
}

void WsPreferencesController::outputMenuChanged()
{
    NotificationCenter::defaultCenter().post(outputMenuChangedNotification, this);
}
