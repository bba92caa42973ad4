// The windows of a channel's plug-ins. Main thread only.
#pragma once

class WsAbstractChannel;

// Return false for an empty slot, or if there is no window to close.
bool openPlugIn(const WsAbstractChannel& channel, int slot);
bool closePlugIn(const WsAbstractChannel& channel, int slot);
bool togglePlugIn(const WsAbstractChannel& channel, int slot);
