#pragma once

class QWidget;

// A button or menu that is clicked in the window gets the keyboard, and Space would press it once more, while the user
// expects what Space does in the whole window. Leaves Space to the window until the keyboard itself leads to a button.
void leaveSpaceToWindow(QWidget& window);
