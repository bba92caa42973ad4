// Makes the program's classes known to archives. Called once at the start, from the main thread; tests that read or
// write archives call it too.
#pragma once

void registerClasses();
