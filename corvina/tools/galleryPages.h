// The gallery's pages with pictures and with the frameworks' widgets.
#pragma once

class QWidget;

// Shows every picture of the program with its name, and each frame of each picture strip.
QWidget* picturesPage();
// Shows the controls of inspectors, a split view and a view transition.
QWidget* controlsPage();
// Shows the button matrix, browser, check boxes, progress bars and alerts.
QWidget* frameworkPage();
