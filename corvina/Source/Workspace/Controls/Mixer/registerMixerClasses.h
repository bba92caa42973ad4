#pragma once

// The mixer control, its model and all its items, for registerClasses().
void registerMixerControlClasses();
