// Takes from a process what a script must never reach, even if it finds a fault in the interpreter: files, the network,
// other programs.
#pragma once

// From now on, the process can only compute, allocate a limited amount of memory, and use the sockets that are open.
// Without effect where the system does not support it, and with sanitizers.
void confineProcess();
