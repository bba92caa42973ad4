// Shows the stage's controls to screen readers, as children of the view that they are drawn in.
#pragma once

// Called before the first WsPerformanceView is asked for. Does so once.
void showStageToScreenReaders();
