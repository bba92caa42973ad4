// Shows the stage's controls to screen readers, as children of the view that they are drawn in.
#pragma once

#include <QString>

class WsPerformanceView;

// Installs the accessibility support. Call this before the first WsPerformanceView is queried. Further calls do
// nothing.
void showStageToScreenReaders();
// Call this when another control has become the active one: screen readers read it out if the view has the keyboard
// focus.
void tellScreenReadersOfSelection(WsPerformanceView& view);
// Has screen readers read out the text, whatever has the keyboard focus, and then `more` if there is nothing else to
// say.
void notifyScreenReaders(WsPerformanceView& view, const QString& text, const QString& more = {});
// The same for the name of a patch that is now played. If it waits for another text, a later name replaces it.
void tellScreenReadersOfPatch(WsPerformanceView& view, const QString& name);
