#pragma once

class QString;

// Has screen readers read out the text after what they are reading, whatever has the keyboard focus. Does nothing while
// no screen reader can listen. Main thread only.
void notifyScreenReader(const QString& text);
