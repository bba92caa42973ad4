#pragma once

class QEvent;
class QWidget;

// Scrolling must not change the fields that pass under the mouse: keeps the wheel from the field unless the user works
// in it.
void scrollPast(QWidget& field);
// The same as the body of an event filter: returns true for a wheel event that is not for the field.
bool isScrollingPast(const QWidget& field, QEvent& event);
