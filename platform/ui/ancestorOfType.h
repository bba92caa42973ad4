// The innermost widget of a type around a widget, or that widget itself; null if there is none.
//
//     auto* list = ancestorOfType<QAbstractItemView>(QApplication::focusWidget());
#pragma once

#include <QWidget>

template <typename T, typename Widget>
T* ancestorOfType(Widget* widget)
{
    for (; widget; widget = widget->parentWidget())
        if (auto* found = dynamic_cast<T*>(widget))
            return found;
    return nullptr;
}
