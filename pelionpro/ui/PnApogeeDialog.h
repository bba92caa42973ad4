// The setup panel of the connected audio interface. While it is open, saved concerts include the interface's settings.
// Main thread only.
#pragma once

// Opens the panel or brings it to the front. Does nothing if there is no such interface: see
// PnApplicationIsApogeeAvailable().
void PnApplicationOpenApogeeDialog();

// Lets concerts send their stored settings to the interface.
void installApogeeKeeper();
void removeApogeeKeeper();
