// Threads for audio: with real-time priority, if the system permits it, and with denormals off.
#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <thread>

// Scope guard: flushes denormals (numbers too small to be heard) to zero on the calling thread. They would slow down a
// fading filter or reverb a hundredfold. For callbacks on threads that we did not start, such as the audio server's:
//     DenormalsOff denormalsOff;
class DenormalsOff {
public:
    DenormalsOff();
    ~DenormalsOff();
    DenormalsOff(const DenormalsOff&) = delete;
    DenormalsOff& operator=(const DenormalsOff&) = delete;

private:
    uint64_t m_saved;
};

// Gives the calling thread real-time priority (1 to 99, highest first). Returns false, and changes nothing, if the
// system refuses. The audio server's thread should have the highest priority in the program.
bool becomeRealTime(int priority);

// PipeWire has the system kill a program in which a real-time thread computes for 0.2 seconds without sleeping, as it
// does when there are too many effects. From now on, such a thread is interrupted before that, and sleeps for a moment.
// Call this again after each connection to the server, which sets the limit (RLIMIT_RTTIME) anew.
void outliveOverloads();

// Runs `run` on a new thread. The destructor waits for it, so the owner must make `run` return first.
class RealTimeThread {
public:
    // `name` (at most 15 characters) appears in tools such as top.
    RealTimeThread(std::string name, int priority, std::function<void()> run);
    ~RealTimeThread();
    RealTimeThread(const RealTimeThread&) = delete;
    RealTimeThread& operator=(const RealTimeThread&) = delete;

private:
    std::thread m_thread;
};
