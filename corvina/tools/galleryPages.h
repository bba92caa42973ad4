// The pages of the gallery that show pictures, and the widgets of the outside frameworks.
#pragma once

class QWidget;

// Every picture of the program with its name, and each frame of each strip.
QWidget* picturesPage();
// The controls of inspectors, a split view and the transition.
QWidget* controlsPage();
// Button matrix, browser, check boxes, progress and alerts.
QWidget* frameworkPage();
