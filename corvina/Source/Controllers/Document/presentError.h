// Shows an error, unless it is empty, and returns when the user has read it. With a window, the alert is above that
// window, as another concert may be in front. See Alert.
#pragma once

class QWidget;
struct DocumentError;

void presentError(const DocumentError& error, QWidget* window = nullptr);
