/*
 * Keeps a window in step with a plug-in slot by polling. A timer that runs while the window is
 * visible calls refresh(), which first adopts a place left by setPlace(), then compares what the
 * slot holds with m_shown, and rebuilds the content through replaceForm() on a difference or else
 * just updates it. The content is the plug-in's own view where possible, otherwise a form, or just
 * a message. Loading a setting or file goes through changeSetting, and its outcome to
 * showMessage().
 */
#include "pelionpro/ui/CPnPluginWindow.h"

#include <QAbstractSlider>
#include <QApplication>
#include <QBoxLayout>
#include <QFileInfo>
#include <QInputDialog>
#include <QKeyEvent>
#include <QLabel>
#include <QMenu>
#include <QMessageBox>
#include <QPushButton>
#include <QWindow>

#include "pelionpro/core/Files/PnProjectFiles.h"
#include "pelionpro/core/PlugIns/NeighbourSetting.h"
#include "pelionpro/core/PnRuntime.h"
#include "pelionpro/core/Strips/PnStrip.h"
#include "pelionpro/ui/AudioFileProblem.h"
#include "pelionpro/ui/PlugInForm.h"
#include "pelionpro/ui/PlugInOwnView.h"
#include "pelionpro/ui/ProgramKeys.h"
#include "platform/base/HangingDisks.h"
#include "platform/base/MovedFiles.h"
#include "platform/model/values/InOneLine.h"
#include "platform/ui/FileDialogs.h"
#include "platform/ui/TextField.h"
#include "platform/ui/closeByKey.h"
#include "platform/ui/leaveSpaceToWindow.h"

namespace {

constexpr std::chrono::milliseconds refreshInterval(33);

// Drops the folder and the last suffix only: "/a/Warm.v2.pst" gives "Warm.v2". An empty path gives
// an empty name.
QString settingName(const std::string& path) { return QFileInfo(QString::fromStdString(path)).completeBaseName(); }
// Qt takes a single "&" as the mark of a shortcut letter, so "Rock & Roll" must be passed as "Rock
// && Roll".
QString menuText(QString text) { return text.replace('&', "&&"); }

QPushButton* addButton(QBoxLayout& row, const QString& name, int stretch = 0)
{
    auto* button = new QPushButton(name);
    button->setAccessibleName(name);
    button->setFocusPolicy(Qt::TabFocus);
    row.addWidget(button, stretch);
    return button;
}

}  // namespace

CPnPluginWindow::CPnPluginWindow(const PlugInPlace& place, QWidget* mainWindow)
    : QWidget(mainWindow, Qt::Tool), m_place(place), m_nextPlace(place), m_message(new QLabel)
{
    // Closing this window does not count when Qt decides whether the last window has gone and the
    // program should quit.
    setAttribute(Qt::WA_QuitOnClose, false);
    setFocusPolicy(Qt::StrongFocus);
    closeByKey(*this);
    leaveSpaceToWindow(*this);

    auto* header = new QHBoxLayout;
    m_bypass = addButton(*header, tr("Bypass"));
    m_bypass->setCheckable(true);
    // clicked() comes from the user only, not from setChecked(), so the polling in refresh() does
    // not report a change of bypass.
    connect(m_bypass, &QPushButton::clicked, this, &CPnPluginWindow::bypassPressed);
    m_link = addButton(*header, tr("Link"));
    m_link->setCheckable(true);
    m_link->setToolTip(tr("Follow the selected channel strip"));
    connect(m_link, &QPushButton::clicked, this, &CPnPluginWindow::linkPressed);
    m_setting = addButton(*header, tr("Setting"), 1);
    auto* menu = new QMenu(this);
    // Filled each time it opens, so that it lists the settings that exist at that moment.
    connect(menu, &QMenu::aboutToShow, this, [this, menu] { fillSettingMenu(*menu); });
    m_setting->setMenu(menu);
    connect(addButton(*header, tr("Previous")), &QPushButton::clicked, this, [this] { stepSetting(-1); });
    connect(addButton(*header, tr("Next")), &QPushButton::clicked, this, [this] { stepSetting(1); });

    m_message->setAccessibleName(tr("Message"));
    m_message->setWordWrap(true);
    auto* column = new QVBoxLayout(this);
    column->addLayout(header);
    column->addWidget(m_message);

    m_timer.setInterval(refreshInterval);
    connect(&m_timer, &QTimer::timeout, this, &CPnPluginWindow::refresh);
    // Must come last: it uses the buttons, the message and the layout made above. The timer itself
    // starts in showEvent().
    refresh();
}

CPnPluginWindow::~CPnPluginWindow() { leavePlugIn(); }

// Stops the timer first, so that no refresh() can build new content. m_form is already null while
// the form's destructor runs.
void CPnPluginWindow::leavePlugIn()
{
    m_timer.stop();
    delete std::exchange(m_form, nullptr);  // pending text entry may still call the window
    endOwnView();
}

bool CPnPluginWindow::isSlaved() const { return m_link->isChecked(); }

// Only notes the place, so the last of several calls counts. Going from slot 1 to 2 and back to 1
// before a refresh() changes nothing.
void CPnPluginWindow::setPlace(const PlugInPlace& place)
{
    m_nextPlace = place;
    if (isVisible())  // or else when it is shown, so that a hidden one takes no time when patches change on stage
        refresh();
}

// While this is true, refresh() keeps m_place, so that a drag begun on one plug-in does not end on
// another. The search covers nested children, and so also the setting menu and the dialogs that
// have this window as parent.
bool CPnPluginWindow::isInUse() const
{
    if (m_ownView && PlugInOwnView::isAnyWaiting())
        return true;
    return std::ranges::any_of(findChildren<QWidget*>(), [](const QWidget* child) {
        const auto* slider = qobject_cast<const QAbstractSlider*>(child);
        const auto* button = qobject_cast<const QAbstractButton*>(child);
        const bool isWindow = child->windowType() == Qt::Popup || child->windowType() == Qt::Dialog;
        return (slider && slider->isSliderDown()) || (button && button->isDown()) || (isWindow && child->isVisible());
    });
}

bool CPnPluginWindow::event(QEvent* event)
{
    // Qt would give the keys to Bypass, and Space would silence the plug-in.
    if (event->type() == QEvent::WindowActivate && !(focusWidget() && focusWidget()->isVisible()))
        setFocus();
    return QWidget::event(event);
}

void CPnPluginWindow::showEvent(QShowEvent*)
{
    // The native window does not exist yet in the constructor. Installing the same filter again at
    // a later show does not make it run twice.
    windowHandle()->installEventFilter(this);
    m_timer.start();
    // For an empty slot refresh() would close the window in the middle of being shown. That is
    // left to the timer.
    if (hasPlugIn())
        refresh();
}

// Hiding just stops the polling. The form or own view stays, unlike in closeEvent().
void CPnPluginWindow::hideEvent(QHideEvent*) { m_timer.stop(); }

// The timer stops first, so that no refresh() comes in between. The own view ends before the
// plug-in's editor is closed, and closed() comes last, when receivers find both done.
void CPnPluginWindow::closeEvent(QCloseEvent*)
{
    m_timer.stop();
    endOwnView();
    m_place.call(PnPlugInCloseEditor);
    emit closed();
}

// ---- Keys

// The native window gets a key before the widget with the focus. During a performance a pedal's keys go to the main
// window, unless a menu is open or something is being typed.
bool CPnPluginWindow::eventFilter(QObject* receiver, QEvent* event)
{
    if (event->type() != QEvent::KeyPress || !PnRuntime::shared().isLive || !parentWidget()
        || QApplication::activePopupWidget() || hasTypedText(focusWidget()))
        return QWidget::eventFilter(receiver, event);
    const auto& key = *static_cast<QKeyEvent*>(event);
    // Keys of the number pad count too, but a key with Shift or another modifier does not. If the
    // main window does not handle the key, it takes its usual way to the focused widget.
    const bool isOfPedal = !(key.modifiers() & ~Qt::KeypadModifier) && std::ranges::count(pedalKeys, key.key()) > 0;
    return isOfPedal && QCoreApplication::sendEvent(parentWidget(), event);
}

// Forwards keys that are not shortcuts to the main window, such as Space for the transport.
void CPnPluginWindow::keyPressEvent(QKeyEvent* event)
{
    // The plug-in's own view has the first choice. A key that it handles does not reach the main
    // window.
    if (m_ownView && m_ownView->handleKey(*event))
        return;
    if (parentWidget())
        QCoreApplication::sendEvent(parentWidget(), event);
    else
        event->ignore();
}

// ---- What it shows

void CPnPluginWindow::refresh()
{
    // The editor is closed while m_place still names the old slot. Resetting m_shown forces a
    // rebuild even if both slots hold the same plug-in, whose Shown values would be equal.
    if (m_nextPlace != m_place && !isInUse()) {
        m_place.call(PnPlugInCloseEditor);
        m_place = m_nextPlace;
        m_shown.reset();
    }
    const auto insert = m_place.call(PnInsertGet);
    if (!insert) {
        close();
        return;
    }
    // A plug-in that becomes available changes -1 to its index, and one that hangs changes
    // isStuck. Either leads to new content.
    const Shown shown {insert->isLoaded ? insert->plugIn : -1, m_place.call(PnPlugInIsStuck)};
    // The new value is stored before replaceForm() runs, which reads m_shown->isStuck.
    if (std::exchange(m_shown, shown) != shown)
        replaceForm(*insert);
    else if (m_form)
        m_form->refresh();
    else if (m_ownView && !m_ownView->refresh())
        replaceOwnView();

    const auto strip = QString::fromStdString(PnPlugInWindowTitle(m_place.document, m_place.instance));
    const auto name = QString::fromStdString(insert->name).simplified();
    // Both names are filled in by one arg() call, so that a strip called "%2" is not taken for a
    // placeholder.
    setWindowTitle(strip.isEmpty() ? name : tr("%1: %2").arg(strip, name));
    // Also corrects the button after a click if the receiver of bypassPressed() did not change the
    // bypass.
    m_bypass->setChecked(PnStripGetParam(m_place.document, m_place.instance, -1, kPnBypass + m_place.slot) != 0);
    const auto setting = settingName(m_place.call(PnPlugInSettingPath));
    m_setting->setText(setting.isEmpty() ? tr("Setting") : menuText(setting));
}

// Removes the old content before it makes the new. A plug-in that is missing or stuck gets neither
// form nor own view, just the message.
void CPnPluginWindow::replaceForm(const PnInsert& insert)
{
    delete std::exchange(m_form, nullptr);
    endOwnView();
    const bool isUsable = insert.isLoaded && !m_shown->isStuck;
    // Clears the message before the form is added, because addForm() may put up one about a
    // missing file.
    if (isUsable)
        showMessage({});
    else if (insert.isLoaded)
        showMessage(tr("This plug-in does not respond. All else plays on without it. To load it anew with its "
                       "settings, choose it again."));
    else
        showMessage(tr("This plug-in is not available. Its settings are kept."));
    if (isUsable && PlugInOwnView::isPossibleFor(m_place)) {
        m_ownView = new PlugInOwnView(m_place);
        static_cast<QBoxLayout*>(layout())->addWidget(m_ownView, 1, Qt::AlignCenter);
        m_ownView->show();
        // The view is already in the layout and shown when it opens. If opening fails, the form
        // takes its place.
        if (!m_ownView->open())
            replaceOwnView();
    } else if (isUsable) {
        addForm();
    }
    adjustSize();
}

void CPnPluginWindow::endOwnView() { PlugInOwnView::end(std::exchange(m_ownView, nullptr)); }

// Falls back to the form when the own view cannot open, or when its refresh() fails later.
void CPnPluginWindow::replaceOwnView()
{
    endOwnView();
    addForm();
    adjustSize();
}

void CPnPluginWindow::addForm()
{
    m_form = new PlugInForm(m_place);
    connect(m_form, &PlugInForm::failed, this, &CPnPluginWindow::showMessage);
    connect(m_form, &PlugInForm::instrumentChosen, this, &CPnPluginWindow::playInstrument);
    connect(m_form, &PlugInForm::fileChosen, this, [this](int index, const QString& path) {
        const bool isTaken = changeSetting([&] { return m_place.call(PnPlugInSetFile, index, path.toStdString()); });
        // Read after the attempt, as another file may change the list. The index is therefore
        // checked against the new length.
        const auto files = m_place.call(PnPlugInFiles);
        const bool isPlayedBack = index < std::ssize(files) && files[size_t(index)].isPlayedBack;
        if (isTaken) {
            PnDocumentDidChooseFile(m_place.document, path.toStdString());
            const auto warnings =
                unheardChannels({path}) + ' ' + neededDisks({path}) + ' ' + filesInTemporaryFolders({path});
            // If there are no warnings, only the joining spaces remain, and trimmed() leaves an
            // empty text that hides the message.
            return showMessage(isPlayedBack ? warnings.trimmed() : QString());
        }
        showMessage(tr("The plug-in could not take \"%1\".").arg(fileNameInText(path))
            + (isPlayedBack ? ' ' + audioFileProblem(path) : QString()));
    });
    static_cast<QBoxLayout*>(layout())->addWidget(m_form, 1);
    m_form->show();
    // Files without a path are skipped. Each message replaces the one before, so of several
    // missing files the last is named.
    for (const auto& file : m_place.call(PnPlugInFiles))
        if (file.isPlayedBack && !file.path.empty() && !isThere(presentPath(file.path)))
            showMessage(tr("\"%1\" is missing.").arg(fileNameInText(QString::fromStdString(file.path))));
}

// Shows the message in the window, as an alert would interrupt a performance.
void CPnPluginWindow::showMessage(const QString& message)
{
    m_message->setText(message);
    m_message->setVisible(!message.isEmpty());
}

// ---- Settings

void CPnPluginWindow::fillSettingMenu(QMenu& menu)
{
    menu.clear();
    menu.addAction(tr("Load Setting…"), this, &CPnPluginWindow::askForSetting);
    menu.addAction(tr("Save Setting As…"), this, &CPnPluginWindow::askForName);
    const auto current = m_place.call(PnPlugInSettingPath);
    // Has no value at first, so that the first path also differs and gets a separator from the two
    // commands above. Paths ending in .pst, .pst and .aupreset, then one without a leading "/",
    // give separators before the first, third and fourth.
    std::optional<QString> kind;
    for (const auto& path : m_place.call(PnPlugInSettingPaths)) {
        // Settings, instruments, or factory presets.
        const auto itsKind = path.starts_with('/') ? QFileInfo(QString::fromStdString(path)).suffix() : QString();
        if (std::exchange(kind, itsKind) != itsKind)
            menu.addSeparator();
        // The path is captured by value, as the item is chosen long after this loop has ended.
        auto* item = menu.addAction(
            menuText(settingName(path)), this, [this, path] { loadSetting(QString::fromStdString(path)); });
        item->setCheckable(true);
        item->setChecked(path == current);
    }
}

bool CPnPluginWindow::load(const std::string& path)
{
    // The inner function refers to `path` of this call, so changeSetting must run it before
    // returning and must not keep it.
    return changeSetting([&] { return m_place.call(PnPlugInLoadFile, path) == 0; });
}

bool CPnPluginWindow::choose(const std::string& path)
{
    // Only a file that did load is reported to the document. stepSetting() uses load() directly
    // and so reports none.
    const bool isLoaded = load(path);
    if (isLoaded)
        PnDocumentDidChooseFile(m_place.document, path);
    return isLoaded;
}

void CPnPluginWindow::playInstrument(const QString& path)
{
    showMessage(choose(path.toStdString())
            ? QString()
            : tr("The instrument \"%1\" was not found.").arg(nameInText(QFileInfo(path).completeBaseName())));
}

void CPnPluginWindow::stepSetting(int step)
{
    const auto paths = m_place.call(PnPlugInSettingPaths);
    showMessage(paths.empty() ? tr("There are no settings of this plug-in yet.") : QString());
    // Starts from the path last tried, not from the one that the button shows. The function passed
    // here returns whether that setting loaded.
    loadNeighbourSetting(paths, m_place.call(PnPlugInTriedPath), step, [&](const std::string& path) {
        const bool isLoaded = load(path);
        if (!isLoaded)
            showMessage(tr("The setting \"%1\" could not be loaded.").arg(nameInText(settingName(path))));
        return isLoaded;
    });
    // Updates the name on the button now instead of at the next tick of the timer.
    refresh();
}

void CPnPluginWindow::loadSetting(const QString& path)
{
    showMessage(choose(path.toStdString())
            ? QString()
            : tr("The setting \"%1\" could not be loaded. It is damaged, or belongs to another plug-in.")
                  .arg(nameInText(settingName(path.toStdString()))));
    refresh();
}

// Writes without asking about an existing file: askForName() has done so before. Spaces around the
// name are dropped, and an empty path means that the name was refused.
void CPnPluginWindow::saveSettingAs(const QString& name)
{
    const auto path = m_place.call(PnPlugInUserSettingPath, name.trimmed().toStdString());
    if (path.empty())
        showMessage(tr("The name of a setting cannot be empty, begin with \".\" or contain \"/\"."));
    else if (m_place.call(PnPlugInSaveFile, path) != 0)
        showMessage(tr("The setting \"%1\" could not be saved.").arg(name));
    else
        showMessage({});
    refresh();
}

void CPnPluginWindow::askForSetting()
{
    // The name "Setting" is a filler. Only the folder of the resulting path is used, as the place
    // where the dialog starts.
    const QFileInfo saved(QString::fromStdString(m_place.call(PnPlugInUserSettingPath, std::string("Setting"))));
    auto* dialog = new QFileDialog(
        this, tr("Load Setting"), fileDialogs::startOf(saved.path()), tr("Plug-in settings (*.pst *.aupreset)"));
    dialog->setFileMode(QFileDialog::ExistingFile);
    connect(dialog, &QFileDialog::fileSelected, this, &CPnPluginWindow::loadSetting);
    fileDialogs::open(dialog);
}

void CPnPluginWindow::askForName()
{
    auto* dialog = new QInputDialog(this);
    dialog->setAttribute(Qt::WA_DeleteOnClose);
    dialog->setWindowTitle(tr("Save Setting As"));
    dialog->setLabelText(tr("Name:"));
    dialog->setTextValue(settingName(m_place.call(PnPlugInSettingPath)));
    // Dialog and question are opened without blocking, so the polling goes on meanwhile. isInUse()
    // keeps m_place on the same slot while they are visible.
    connect(dialog, &QInputDialog::textValueSelected, this, [this](const QString& name) {
        const auto path = m_place.call(PnPlugInUserSettingPath, name.trimmed().toStdString());
        if (!isThere(path))
            return saveSettingAs(name);
        auto* question = new QMessageBox(
            QMessageBox::Question, {}, tr("Replace the setting \"%1\"?").arg(name), QMessageBox::Cancel, this);
        question->setAttribute(Qt::WA_DeleteOnClose);
        connect(question->addButton(tr("Replace"), QMessageBox::AcceptRole), &QPushButton::clicked, this,
            [this, name] { saveSettingAs(name); });
        // Cancel is connected to nothing, so the existing file stays as it is. The name is
        // captured by value because the first dialog is deleted on closing.
        question->open();
    });
    dialog->open();
}
