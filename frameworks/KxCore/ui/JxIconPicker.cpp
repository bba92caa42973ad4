/*
 * Shows the selected icon as a button and passes on the user's picks. The selection lives in the
 * pop-up alone, so changes are handed to it and followed by a repaint.
 */
#include "frameworks/KxCore/ui/JxIconPicker.h"

#include <QPainter>

JxIconPicker::JxIconPicker(QWidget* parent) : QAbstractButton(parent), m_popUp(new JxIconPickerPopUp(this))
{
    setAccessibleName(tr("Icon"));
    setFocusPolicy(Qt::TabFocus);
    setSizePolicy(QSizePolicy::Fixed, QSizePolicy::Fixed);
    connect(this, &QAbstractButton::pressed, m_popUp, &JxIconPickerPopUp::popUp);
    connect(m_popUp, &JxIconPickerPopUp::picked, this, &JxIconPicker::picked);
    connect(m_popUp, &JxIconPickerPopUp::closed, this, [this] {
        setDown(false);  // the pop-up has received the mouse release
        update();
    });
}

// The pop-up is a child, which the base class deletes after this destructor has run. Once
// disconnected, its signals cannot reach a partly destroyed picker.
JxIconPicker::~JxIconPicker() { m_popUp->disconnect(this); }

void JxIconPicker::reloadData()
{
    m_popUp->reloadData();
    update();
}

void JxIconPicker::selectIconAtIndex(int index)
{
    m_popUp->selectIconAtIndex(index);
    update();
}

void JxIconPicker::setArrowImage(const Picture& image)
{
    m_arrowImage = image;
    update();
}

void JxIconPicker::paintEvent(QPaintEvent*)
{
    QPainter painter(this);
    drawScaledInRect(painter, selectedIconImage(), rect());
}
