// The menu from which the user chooses a keyword for a button of the loop browser.
#pragma once

#include <functional>

#include "kxloopmanagement/loop/DfLocalizedKeyword.h"

class QMenu;
class QWidget;

// Deletes itself when it closes.
QMenu* customButtonMenu(QWidget* parent, const std::function<void(const DfLocalizedKeyword&)>& choose);
