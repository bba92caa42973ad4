#include "frameworks/KxCore/ui/ProgressBarManager.h"

#include <QApplication>
#include <QFrame>
#include <QLabel>
#include <QProgressBar>
#include <QScreen>
#include <QVBoxLayout>
#include <algorithm>

struct ProgressBarManager::Bar {
    static constexpr int steps = 1000;  // of the indicator, which only knows whole numbers

    explicit Bar(QWidget* window) : row(new QWidget(window))
    {
        auto* layout = new QVBoxLayout(row.get());
        layout->setContentsMargins(0, 0, 0, 0);
        layout->addWidget(label = new QLabel);
        layout->addWidget(indicator = new QProgressBar);
        layout->addWidget(info = new QLabel);
        indicator->setTextVisible(false);
        window->layout()->addWidget(row.get());
    }

    void show()
    {
        indicator->setRange(0, isIndeterminate ? 0 : steps);
        const double fraction = maximum > minimum ? (value - minimum) / (maximum - minimum) : 0;
        indicator->setValue(int(std::clamp(fraction, 0.0, 1.0) * steps));
    }

    std::unique_ptr<QWidget> row;
    QLabel* label;
    QProgressBar* indicator;
    QLabel* info;
    double minimum = 0;
    double maximum = 1;
    double value = 0;
    bool isIndeterminate = false;
};

// The window manager has no part in this window: it would have it wait for events.
ProgressBarManager::ProgressBarManager()
    : m_window(std::make_unique<QFrame>(nullptr, Qt::ToolTip | Qt::WindowStaysOnTopHint))
{
    auto* frame = static_cast<QFrame*>(m_window.get());
    frame->setFrameStyle(QFrame::Panel | QFrame::Raised);
    auto* layout = new QVBoxLayout(frame);
    layout->setContentsMargins(20, 16, 20, 12);
    frame->setFixedWidth(360);
}

ProgressBarManager::~ProgressBarManager() = default;

uint32_t ProgressBarManager::createProgressBar()
{
    if (++m_lastBar == 0)
        ++m_lastBar;
    m_bars.emplace(m_lastBar, std::make_unique<Bar>(m_window.get())).first->second->show();
    return m_lastBar;
}

void ProgressBarManager::removeProgressBar(uint32_t bar)
{
    m_bars.erase(bar);
    if (m_bars.empty())
        m_window->hide();
    else if (m_window->isVisible())
        updateWindow();
}

void ProgressBarManager::change(uint32_t bar, bool showsAtOnce, const std::function<void(Bar&)>& change)
{
    const auto found = m_bars.find(bar);
    if (found == m_bars.end())
        return;
    change(*found->second);
    found->second->show();
    if (showsAtOnce)
        updateWindow();
}

void ProgressBarManager::setLabelForProgressBarUpdateWindow(const QString& label, uint32_t bar, bool updateWindow)
{
    change(bar, updateWindow, [&](Bar& changed) { changed.label->setText(label); });
}

void ProgressBarManager::setProgressInfoForProgressBarUpdateWindow(
    const QString& info, uint32_t bar, bool updateWindow)
{
    change(bar, updateWindow, [&](Bar& changed) { changed.info->setText(info); });
}

void ProgressBarManager::setIndeterminateForProgressBar(bool isIndeterminate, uint32_t bar)
{
    change(bar, false, [&](Bar& changed) { changed.isIndeterminate = isIndeterminate; });
}

void ProgressBarManager::setMinValueForProgressBar(double value, uint32_t bar)
{
    change(bar, false, [&](Bar& changed) { changed.minimum = value; });
}

void ProgressBarManager::setMaxValueForProgressBar(double value, uint32_t bar)
{
    change(bar, false, [&](Bar& changed) { changed.maximum = value; });
}

void ProgressBarManager::setProgressForProgressBarUpdateWindow(double value, uint32_t bar, bool updateWindow)
{
    change(bar, updateWindow, [&](Bar& changed) { changed.value = value; });
}

void ProgressBarManager::hideWindow()
{
    m_window->hide();
}

void ProgressBarManager::updateWindow()
{
    m_window->adjustSize();
    if (!m_window->isVisible()) {
        const auto* front = QApplication::activeWindow();
        const auto area = front ? front->frameGeometry() : QGuiApplication::primaryScreen()->geometry();
        m_window->move(area.center() - m_window->rect().center());
        m_window->show();
        // Qt paints a window when it hears that it can be seen. That message waits until the work is done.
        m_window->setAttribute(Qt::WA_Mapped);
    }
    m_window->repaint();
}
