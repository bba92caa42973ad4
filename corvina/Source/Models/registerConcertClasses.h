// Registers the classes of the concert for archives: nodes, channels, mappings and their parts. Called once by
// registerClasses(), on the main thread.
#pragma once

void registerConcertClasses();
