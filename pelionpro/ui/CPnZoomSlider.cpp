/*
 * Maps a zoom from 0 to 1 onto 1001 slider positions, and emits used() for changes that do not
 * come from setDoubleValue().
 */
#include "pelionpro/ui/CPnZoomSlider.h"

#include <QMouseEvent>
#include <QScopedValueRollback>
#include <QStyleOptionSlider>
#include <algorithm>
#include <cmath>

CPnZoomSlider::CPnZoomSlider(Qt::Orientation orientation, QWidget* parent) : QSlider(orientation, parent)
{
    setRange(0, 1000);
    setSingleStep(20);  // the mouse wheel moves by three steps
    setPageStep(100);
    connect(this, &QSlider::valueChanged, this, [this] {
        if (!m_isSetByProgram)
            emit used();
    });
}

void CPnZoomSlider::setDoubleValue(double value)
{
    // setValue() emits valueChanged() before it returns, so the flag is needed for this call only.
    // 0.25 becomes position 250.
    const QScopedValueRollback byProgram(m_isSetByProgram, true);
    setValue(int(std::lround(std::clamp(value, 0.0, 1.0) * maximum())));
}

void CPnZoomSlider::mousePressEvent(QMouseEvent* event)
{
    QStyleOptionSlider option;
    initStyleOption(&option);
    const QRect knob = style()->subControlRect(QStyle::CC_Slider, &option, QStyle::SC_SliderHandle, this);
    const QPoint at = event->position().toPoint();
    if (event->button() != Qt::LeftButton || knob.contains(at))
        return QSlider::mousePressEvent(event);
    // y grows downwards, so a larger y means a smaller value. One click moves by 100 positions.
    const bool isBelow = orientation() == Qt::Vertical ? at.y() > knob.center().y() : at.x() < knob.center().x();
    triggerAction(isBelow ? SliderPageStepSub : SliderPageStepAdd);
}
