#pragma once

// Registers the mixer control, its model and all its items. Called by registerClasses().
void registerMixerControlClasses();
