/*
 * Shows one bar and keeps its limits and value. The label is above the indicator, the info below
 * it, and a button to abort may stand at its right. Changes of value and limits end in
 * showValue(), which translates them for the indicator. A click on the button only marks the bar
 * as aborted and posts a notification with its identifier; stopping the work is up to the
 * receiver.
 */
#include "progress/KxToolKit/ProgressBar.h"

#include <QGridLayout>
#include <QLabel>
#include <QProgressBar>
#include <QToolButton>
#include <algorithm>

#include "platform/model/observing/NotificationCenter.h"
#include "resources/KxResources/KxResources.h"

namespace {

KxTkPBarID nextID()
{
    static KxTkPBarID last = KxTkPBarInvalidID;
    // The first identifier is 1. After the largest value the counter wraps to 0, which means
    // invalid and is skipped.
    if (++last == KxTkPBarInvalidID)
        ++last;
    return last;
}

// The picture contains the normal button above the pressed one.
QToolButton* makeAbortButton()
{
    auto* button = new QToolButton;
    button->setAutoRaise(true);
    button->setToolTip(QToolButton::tr("Cancel"));
    button->setAccessibleName(button->toolTip());
    const auto states = PelionImageFromName("CloseButton");
    // Without the picture, the button still works and has its tooltip, but no icon.
    if (!states)
        return button;
    // A picture of 16 by 32, for example, gives two icons of 16 by 16, cut at heights 0 and 16.
    const QSize size(states.size().width(), states.size().height() / 2);
    const auto atRest = states.cut({QPoint(), size}).icon();
    const auto pressed = states.cut({QPoint(0, size.height()), size}).icon();
    button->setIconSize(size);
    button->setIcon(atRest);
    QObject::connect(button, &QToolButton::pressed, button, [=] { button->setIcon(pressed); });
    QObject::connect(button, &QToolButton::released, button, [=] { button->setIcon(atRest); });
    return button;
}

}  // namespace

ProgressBar::ProgressBar(KxTkToolkit toolkit)
    : m_id(nextID()), m_label(new QLabel), m_indicator(new QProgressBar), m_info(new QLabel), m_separator(new QWidget)
{
    const bool isSmall = toolkit == KxTkToolkit::Pro;
    auto font = this->font();
    font.setPixelSize(isSmall ? 12 : 13);
    m_label->setFont(font);
    font.setPixelSize(isSmall ? 10 : 11);
    m_info->setFont(font);
    // Truncate long texts instead of widening the window.
    for (auto* text : {m_label, m_info})
        text->setSizePolicy(QSizePolicy::Ignored, QSizePolicy::Fixed);
    m_indicator->setTextVisible(false);
    m_indicator->setFixedHeight(isSmall ? 10 : 14);
    m_separator->setFixedHeight(1);
    m_separator->setBackgroundRole(QPalette::Mid);
    m_separator->setAutoFillBackground(true);

    auto* layout = new QGridLayout;
    layout->setContentsMargins(16, 10, 16, 8);
    layout->setVerticalSpacing(isSmall ? 4 : 6);
    layout->addWidget(m_label, 0, 0, 1, 2);
    layout->addWidget(m_indicator, 1, 0);
    layout->addWidget(m_info, 2, 0, 1, 2);
    auto* rows = new QVBoxLayout(this);
    rows->setContentsMargins(0, 0, 0, 0);
    rows->setSpacing(0);
    rows->addLayout(layout);
    rows->addWidget(m_separator);
    // Read only here, so switching the buttons on or off does not affect existing bars.
    if (s_showsAbortButtons) {
        // Next to the indicator only; both texts span the two columns.
        layout->addWidget(m_abortButton = makeAbortButton(), 1, 1);
        m_abortButton->setEnabled(m_isAbortEnabled);
        connect(m_abortButton, &QToolButton::clicked, this, &ProgressBar::abortTask);
    }
    // Starts the animation, as a new bar is indeterminate.
    showValue();
}

double ProgressBar::fractionalProgress() const
{
    // Equal limits would divide by zero, so they give 0. From 2 to 6, a value of 3 gives 0.25.
    return m_maximum > m_minimum ? (m_value - m_minimum) / (m_maximum - m_minimum) : 0;
}

// The indicator only supports integers. It is animated if value and limits are all 0.
void ProgressBar::showValue()
{
    constexpr int steps = 1000;
    m_indicator->setRange(0, m_isIndeterminate ? 0 : steps);
    // A fraction of 0.25 becomes 250. Rounding down keeps the indicator from looking full too
    // early: 0.9999 becomes 999.
    m_indicator->setValue(m_isIndeterminate ? 0 : int(fractionalProgress() * steps));
}

void ProgressBar::setProgress(double value)
{
    // std::clamp() requires that the minimum is not above the maximum, which both limit setters
    // ensure.
    m_value = std::clamp(value, m_minimum, m_maximum);
    showValue();
}

void ProgressBar::setMinValue(double value)
{
    m_minimum = value;
    // With limits 0 and 1, a minimum of 5 gives 5 and 5. Setting the old value again then moves it
    // into the new range, here to 5.
    m_maximum = std::max(m_maximum, value);
    setProgress(m_value);
}

void ProgressBar::setMaxValue(double value)
{
    m_maximum = value;
    m_minimum = std::min(m_minimum, value);
    setProgress(m_value);
}

void ProgressBar::setIndeterminate(bool isIndeterminate)
{
    // The value is kept, so the indicator returns to it when the bar becomes determinate again.
    m_isIndeterminate = isIndeterminate;
    showValue();
}

void ProgressBar::setLabel(const QString& label) { m_label->setText(label); }
void ProgressBar::setProgressInfo(const QString& info) { m_info->setText(info); }

void ProgressBar::setAbortEnabled(bool isEnabled)
{
    // Remembered without a button too, so abortEnabled() still returns what was set.
    m_isAbortEnabled = isEnabled;
    if (m_abortButton)
        m_abortButton->setEnabled(isEnabled);
}

void ProgressBar::abortTask()
{
    // Set before posting, so that receivers already find the bar aborted.
    m_isAborted = true;
    NotificationCenter::defaultCenter().post(KxTkProgressAbortNotification, this, {.progressID = m_id});
}

void ProgressBar::showSeparatorLine(bool isShown) { m_separator->setVisible(isShown); }
