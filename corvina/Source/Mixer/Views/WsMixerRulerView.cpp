/*
 * Paints the background, a line at the left edge and the scale picture, which hangs from a
 * baseline that the owner keeps level with the meters.
 */
#include "corvina/Source/Mixer/Views/WsMixerRulerView.h"

#include <QPainter>
#include <utility>

#include "corvina/Source/Mixer/Views/Strip/WsMixerResourceProvider.h"

namespace {

const Picture& scale() { return WsMixerResourceProvider::sharedInstance().imageWithID(MixerImage::LevelScale); }
constexpr double zeroLine = 12;  // distance between the top and the start of the scale

}  // namespace

// The picture is drawn at the right edge, so the two extra pixels leave room for the line.
WsMixerRulerView::WsMixerRulerView(QWidget* parent) : QWidget(parent) { setFixedWidth(scale().size().width() + 2); }

void WsMixerRulerView::setBaseline(double y)
{
    if (std::exchange(m_baseline, y) != y)
        update();
}

void WsMixerRulerView::paintEvent(QPaintEvent* /*event*/)
{
    const auto& resources = WsMixerResourceProvider::sharedInstance();
    QPainter painter(this);
    painter.fillRect(rect(), resources.colorWithID(MixerColor::RulerBackground));
    painter.fillRect(0, 0, 1, height(), resources.colorWithID(MixerColor::RulerLine));
    const QSizeF size = scale().size();
    // With a baseline of 50 the picture starts at 38, which puts the start of its scale at 50.
    scale().draw(painter, {{width() - size.width(), m_baseline - zeroLine}, size});
}
