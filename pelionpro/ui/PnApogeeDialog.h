// The setup panel of the audio interface that is there. While it is open, concerts that are saved keep the settings of
// the interface. Main thread.
#pragma once

// Opens it, or brings it to the front. Nothing happens without such an interface: see PnApplicationIsApogeeAvailable().
void PnApplicationOpenApogeeDialog();

// Lets concerts have their settings sent.
void installApogeeKeeper();
void removeApogeeKeeper();
