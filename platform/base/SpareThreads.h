// Keeps plug-ins from using up the threads that the system allows the program: a small concert can name thousands of
// them. Without any left, the program would end as soon as it needs one itself, such as for saving. Thread-safe, but
// not real-time safe.
#pragma once

// Whether there are threads left for one more plug-in. Desktops limit those of a program (control groups), and the
// system those of a user.
bool hasSpareThreads();
