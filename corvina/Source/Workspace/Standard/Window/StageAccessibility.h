// Shows the stage's controls to screen readers, as children of the view that they are drawn in.
#pragma once

class WsPerformanceView;

// Installs the accessibility support. Call this before the first WsPerformanceView is queried. Further calls do
// nothing.
void showStageToScreenReaders();
// Call this when another control has become the active one: screen readers read it out if the view has the keyboard
// focus.
void tellScreenReadersOfSelection(WsPerformanceView& view);
