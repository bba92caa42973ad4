// Shows the concerts of a WsImageFlowView to screen readers, as items of a list.
#pragma once

class WsImageFlowView;

// To be called before the first view is shown.
void showFlowToScreenReaders();
// Announces the concert in front, if the view has the keyboard focus.
void tellScreenReadersOfFront(WsImageFlowView& view);
