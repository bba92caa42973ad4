/*
 * Keeps the mark as a dynamic property of the window; one never marked reads as false.
 */
#include "platform/ui/ignoreUndoKeys.h"

#include <QVariant>
#include <QWidget>

static constexpr const char* ignoresUndoProperty = "ignoresUndoKeys";

void ignoreUndoKeys(QWidget& window) { window.setProperty(ignoresUndoProperty, true); }

bool ignoresUndoKeys(const QWidget& window) { return window.property(ignoresUndoProperty).toBool(); }
