/*
 * Builds a message box and turns the way it ends into an Answer. makeBox() stores the answer of
 * each button as a property of it; answerOf() reads that back and saves the choice not to be asked
 * again. runModal() blocks, while openFor() and showBeside() report to a callback; all of them
 * skip the box if the alert is silenced. Copies share a pointer to the box shown by runModal() or
 * showBeside(), through which close() and setTextsFrom() reach it.
 */
#include "platform/ui/Alert.h"

#include <QApplication>
#include <QCheckBox>
#include <QCloseEvent>
#include <QKeyEvent>
#include <QLabel>
#include <QMessageBox>
#include <QPushButton>
#include <QWindow>
#include <algorithm>
#include <utility>

#include "platform/model/application/UserSettings.h"
#include "platform/model/values/InOneLine.h"
#include "platform/ui/ClearedScreen.h"
#include "platform/ui/stayAbove.h"

namespace {

// In the order of m_titles: the same index is used for both.
constexpr std::pair<Alert::Answer, QMessageBox::ButtonRole> buttons[] {
    {Alert::Default, QMessageBox::AcceptRole},
    {Alert::Alternate, QMessageBox::RejectRole},
    {Alert::Other, QMessageBox::ActionRole},
};

constexpr const char* answerProperty = "answer";

// Qt lets Escape press a button, and does not tell whether that was clicked.
class Box : public QMessageBox {
public:
    using QMessageBox::QMessageBox;
    bool wasEscaped() const { return m_wasEscaped; }

protected:
    void keyPressEvent(QKeyEvent* event) override
    {
        // Noted before Qt handles the key, since that can already finish the box. Any other key
        // sets it back.
        m_wasEscaped = event->matches(QKeySequence::Cancel);
        QMessageBox::keyPressEvent(event);
    }
    void closeEvent(QCloseEvent* event) override
    {
        // Closing the box without a click counts as Escape. An Escape noted before is kept.
        m_wasEscaped = m_wasEscaped || !clickedButton();
        QMessageBox::closeEvent(event);
    }

private:
    bool m_wasEscaped = false;
};

// The window that an alert must stay above: the active one or, if the program has none, a full-screen window.
QWidget* windowInFront()
{
    const auto windows = QApplication::topLevelWidgets();
    const auto fillsScreen = [](const QWidget* window) { return window->isVisible() && window->isFullScreen(); };
    const auto found = std::ranges::find_if(windows, fillsScreen);
    return QApplication::activeWindow() ? QApplication::activeWindow() : found != windows.end() ? *found : nullptr;
}

// True for the window itself, and for those that stayAbove() it.
bool isAbove(const QWidget& upper, const QWidget& lower)
{
    // Goes from parent to parent until it meets `lower`. Running out of parents means false, as
    // does a widget without a native window.
    const auto* window = upper.windowHandle();
    while (window && window != lower.windowHandle())
        window = window->transientParent();
    return window;
}

// Texts can contain names from a stranger's concert. Neither the rest of the text nor the buttons may leave the screen.
QString thatFits(const QString& text)
{
    // Of 30 short lines, the first 25 remain, followed by "…". A text within both limits comes
    // back unchanged.
    constexpr qsizetype mostLines = 25, longest = 2500;
    const auto lines = text.left(longest).split('\n');
    const auto shown = lines.first(std::min(lines.size(), mostLines)).join('\n');
    return shown.size() < text.size() ? shown + u'…' : shown;
}

}  // namespace

QStringList shortList(QStringList names, qsizetype most)
{
    // With 5 names and `most` = 3, the result has 4 entries, the last being "…".
    if (names.size() > most)
        names = names.first(most) << QStringLiteral("…");
    std::ranges::transform(names, names.begin(), inOneLine);
    return names;
}

// The shared pointer is allocated before there is a box, so copies made earlier also learn of the
// one shown later.
Alert::Alert(Style style, const QString& message, const QString& informativeText)
    : m_style(style),
      m_message(message),
      m_informativeText(informativeText),
      m_titles {tr("OK")},
      m_box(std::make_shared<QPointer<QMessageBox>>())
{
}

void Alert::setButtons(const QString& defaultTitle, const QString& alternateTitle, const QString& otherTitle)
{
    m_titles[0] = defaultTitle;
    m_titles[1] = alternateTitle;
    m_titles[2] = otherTitle;
}

void Alert::setDontWarnDefaultsKey(const QString& key, Answer code)
{
    m_dontWarnKey = key;
    m_silentAnswer = code;
}

bool Alert::isSilenced() const
{
    return !m_dontWarnKey.isEmpty() && UserSettings::standard().boolForKey(m_dontWarnKey);
}

std::unique_ptr<QMessageBox> Alert::makeBox(QWidget* window) const
{
    // In the order of Alert::Style, which is the index.
    constexpr QMessageBox::Icon icons[] {QMessageBox::Warning, QMessageBox::Information, QMessageBox::Critical};
    auto box = std::make_unique<Box>(window);
    box->setIcon(icons[m_style]);
    box->setText(thatFits(m_message));
    box->setInformativeText(thatFits(m_informativeText));
    // Qt's own name for the label of the main text. If it is not found, the text just isn't bold.
    if (auto* message = box->findChild<QLabel*>("qt_msgbox_label")) {
        auto font = message->font();
        font.setBold(true);
        message->setFont(font);
    }
    for (size_t i = 0; i < std::size(buttons); ++i) {
        if (m_titles[i].isEmpty())
            continue;
        auto* button = box->addButton(m_titles[i], buttons[i].second);
        button->setProperty(answerProperty, buttons[i].first);
        if (i == 0)
            box->setDefaultButton(button);
        // Qt needs a real button for Escape, but the answer Escape has none. The alternate button
        // stands in for it, and wasEscaped() later tells the two apart.
        if (buttons[i].first == (escapeAnswer() == Escape ? Alternate : escapeAnswer()))
            box->setEscapeButton(button);
    }
    if (!m_dontWarnKey.isEmpty())
        box->setCheckBox(new QCheckBox(tr("Do not show this message again")));
    return box;
}

Alert::Answer Alert::escapeAnswer() const
{
    // A button titled "Cancel" comes before setEscapeAnswer(). With "Save", "Don't Save" and
    // "Cancel" it has index 2, so the answer is Other.
    const auto* cancel = std::ranges::find(m_titles, tr("Cancel"));
    if (cancel != std::end(m_titles))
        return buttons[cancel - m_titles].first;
    return m_titles[1].isEmpty() && m_escapeAnswer != Escape ? Default : m_escapeAnswer;
}

Alert::Answer Alert::answerOf(const QMessageBox& box) const
{
    const auto* clicked = box.clickedButton();
    if (escapeAnswer() == Escape && static_cast<const Box&>(box).wasEscaped())
        return Escape;
    const auto answer = clicked ? Answer(clicked->property(answerProperty).toInt()) : escapeAnswer();
    // Cancel does not store the choice, unless Cancel is the very answer to be given silently.
    const bool isCancelled = clicked && clicked->text() == tr("Cancel") && answer != m_silentAnswer;
    if (box.checkBox() && box.checkBox()->isChecked() && !isCancelled)
        UserSettings::standard().setValue(true, m_dontWarnKey);
    return answer;
}

Alert::Answer Alert::runModal() { return runModalAbove(nullptr); }

Alert::Answer Alert::runModalAbove(QWidget* window)
{
    if (isSilenced())
        return m_silentAnswer;
    auto* inFront = windowInFront();
    const bool isCovered = window && !(inFront && isAbove(*inFront, *window));
    // Released because the parent window deletes the box if it is closed meanwhile; a unique_ptr
    // would then delete it a second time.
    const QPointer box = makeBox(isCovered ? window : inFront).release();
    *m_box = box;
    box->exec();
    if (!box)
        return escapeAnswer();  // the window below was closed, which has deleted the alert
    const auto answer = answerOf(*box);
    delete box;
    return answer;
}

void Alert::setTextsFrom(const Alert& other)
{
    m_message = other.m_message;
    m_informativeText = other.m_informativeText;
    if (auto* box = m_box->get()) {
        box->setText(thatFits(m_message));
        box->setInformativeText(thatFits(m_informativeText));
    }
}

void Alert::close()
{
    if (*m_box)
        (*m_box)->reject();
}

void Alert::openFor(QWidget* window, std::function<void(Answer)> end)
{
    if (isSilenced())
        return end(m_silentAnswer);
    auto* box = makeBox(window).release();
    box->setAttribute(Qt::WA_DeleteOnClose);
    // Keeps a copy of the alert, since the caller's can be gone when the user answers.
    QObject::connect(
        box, &QMessageBox::finished, box, [alert = *this, box, end = std::move(end)] { end(alert.answerOf(*box)); });
    box->open();
}

void Alert::showBeside(QWidget* window, std::function<void(Answer)> end)
{
    if (isSilenced())
        return end(m_silentAnswer);
    auto* box = makeBox(window).release();
    box->setAttribute(Qt::WA_DeleteOnClose);
    *m_box = box;
    if (m_isWaitedFor)
        ClearedScreen::keepAbove(*box);
    // If the box is destroyed without finishing, for example along with its window, this answer
    // remains.
    const auto answer = std::make_shared<Answer>(escapeAnswer());
    QObject::connect(box, &QMessageBox::finished, box, [alert = *this, box, answer] { *answer = alert.answerOf(*box); });
    // `finished` only stores the answer. Calling `end` from here covers every way to close, and
    // does it once.
    QObject::connect(box, &QObject::destroyed, [answer, end = std::move(end)] { end(*answer); });
    // In the lower right corner it covers no buttons on the stage: there are the keys.
    if (window) {
        constexpr int margin = 24;
        // The size must be settled before the position is derived from it. With the window's
        // corner at x = 1919 and a box 400 wide, the left edge is 1919 - 399 - 24 = 1496.
        box->adjustSize();
        box->move(
            window->mapToGlobal(window->rect().bottomRight()) - box->rect().bottomRight() - QPoint(margin, margin));
    }
    ::showBeside(*box);
}
