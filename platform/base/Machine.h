// Facts about the machine. From any thread but those that play.
#pragma once

// Processor cores that the program may use, and the threads that they run side by side. At least 1.
struct Processors {
    int cores = 1;
    int threads = 1;
};
Processors processors();
