// Makes the classes of the concert known to archives: nodes, channels, mappings and their parts. Called once, from the
// main thread; registerClasses() does so.
#pragma once

void registerConcertClasses();
