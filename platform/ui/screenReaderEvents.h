#pragma once

// Corrects what Qt (6.4) tells screen readers of lists, pop-ups and fields. Call it once, before the first window is
// shown.
//  - A list that gets the keyboard focus announces its current row, not only itself.
//  - A list without the focus is silent when the program selects one of its rows.
//  - Hidden fields are silent when their text changes.
//  - A QComboBox with the focus announces its value, too, and each other value that it gets.
void correctScreenReaderEvents();
