// Shows the stage's controls to screen readers, as children of the view that they are drawn in.
#pragma once

class WsPerformanceView;

// Called before the first WsPerformanceView is asked for. Does so once.
void showStageToScreenReaders();
// When another control has become the active one, they read it out if the view has the keyboard.
void tellScreenReadersOfSelection(WsPerformanceView& view);
