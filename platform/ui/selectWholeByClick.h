#pragma once

class QLineEdit;

// For fields with a value: a click that begins to edit it selects all of it, as Tab does, with its sign and unit, and
// so does a double click. Otherwise typed digits would be added to those that are there.
void selectWholeByClick(QLineEdit& text);
