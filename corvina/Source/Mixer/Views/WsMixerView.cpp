#include "corvina/Source/Mixer/Views/WsMixerView.h"

#include <QKeyEvent>
#include <QMouseEvent>
#include <algorithm>

#include "corvina/Source/Mixer/Views/WsChannelStripView.h"

WsMixerView::WsMixerView(QWidget* parent) : QWidget(parent)
{
    setFocusPolicy(Qt::StrongFocus);
    setAccessibleName(tr("mixer"));
    m_levelTimer.setInterval(40);
    connect(&m_levelTimer, &QTimer::timeout, this, &WsMixerView::updateLevels);
}

// ---- Strips ----

void WsMixerView::setChannels(const WsChannels& channels)
{
    const auto former = selectedChannels();
    std::vector<WsChannelStripView*> strips;
    for (const auto& channel : channels) {
        auto* strip = channelStripViewForChannel(channel);
        if (strip)
            strip->reloadData();  // its place may be another
        else
            strip = new WsChannelStripView(channel, this);
        strips.push_back(strip);
    }
    std::swap(strips, m_strips);
    for (auto* strip : strips) {
        if (std::ranges::find(m_strips, strip) != m_strips.end())
            continue;
        strip->hide();
        strip->deleteLater();  // it may be what the user has just clicked
    }
    setMinimumSize(sizeHint());
    layoutStrips();
    if (selectedChannels() != former)
        emit selectionDidChange();
}

WsChannelStripView* WsMixerView::channelStripViewForChannel(const std::shared_ptr<WsAbstractChannel>& channel) const
{
    const auto found = std::ranges::find(m_strips, channel, &WsChannelStripView::channel);
    return found == m_strips.end() ? nullptr : *found;
}

QSize WsMixerView::sizeHint() const
{
    QSize size(0, 0);
    for (const auto* strip : m_strips)
        size = {size.width() + strip->sizeHint().width(), strip->sizeHint().height()};
    return size;
}

void WsMixerView::layoutStrips()
{
    int x = 0;
    for (auto* strip : m_strips) {
        strip->setGeometry(x, 0, strip->sizeHint().width(), height());
        strip->show();
        x += strip->width();
    }
}

void WsMixerView::resizeEvent(QResizeEvent* /*event*/) { layoutStrips(); }

// ---- Levels ----

void WsMixerView::showEvent(QShowEvent* /*event*/) { m_levelTimer.start(); }
void WsMixerView::hideEvent(QHideEvent* /*event*/) { m_levelTimer.stop(); }

void WsMixerView::updateLevels()
{
    for (auto* strip : m_strips)
        strip->updateLevels();
}

// ---- Selection ----

WsChannels WsMixerView::selectedChannels() const
{
    WsChannels channels;
    for (const auto* strip : m_strips)
        if (strip->isSelected())
            channels.append(strip->channel());
    return channels;
}

void WsMixerView::setSelectedChannels(const WsChannels& channels)
{
    const auto former = selectedChannels();
    for (auto* strip : m_strips)
        strip->setSelected(channels.contains(strip->channel()));
    if (selectedChannels() != former)
        emit selectionDidChange();
}

void WsMixerView::mousePressEvent(QMouseEvent* event)
{
    const auto* strip = qobject_cast<WsChannelStripView*>(childAt(event->position().toPoint()));
    if (!strip)
        return setSelectedChannels({});
    auto channels = event->modifiers() & (Qt::ShiftModifier | Qt::ControlModifier) ? selectedChannels() : WsChannels();
    if (!channels.removeOne(strip->channel()))
        channels.append(strip->channel());
    setSelectedChannels(channels);
}

void WsMixerView::moveSelection(int direction, bool extends)
{
    const auto selected = selectedChannels();
    const int count = int(m_strips.size());
    int index = direction > 0 ? 0 : count - 1;
    if (!selected.isEmpty()) {
        const auto* outermost = channelStripViewForChannel(direction > 0 ? selected.last() : selected.first());
        index = int(std::ranges::find(m_strips, outermost) - m_strips.begin()) + direction;
    }
    if (index < 0 || index >= count)
        return;
    const auto& next = m_strips[size_t(index)]->channel();
    setSelectedChannels(extends ? selected + WsChannels {next} : WsChannels {next});
}

void WsMixerView::keyPressEvent(QKeyEvent* event)
{
    switch (event->key()) {
    case Qt::Key_Left:
    case Qt::Key_Right:
        return moveSelection(event->key() == Qt::Key_Left ? -1 : 1, event->modifiers() & Qt::ShiftModifier);
    case Qt::Key_Delete:
    case Qt::Key_Backspace:
        emit deleteWanted();
        return;
    default:
        QWidget::keyPressEvent(event);
    }
}
