// Threads that play: started with real-time priority where the system grants it, and with denormals off.
#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <thread>

// While it lives, the calling thread computes with 0 in place of numbers too small to be heard, which would slow a
// fading filter or reverb down by a hundred times. For callbacks on threads of others, such as the audio server's:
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

// Gives the calling thread the real-time priority `priority` (1 to 99, highest first). False when the system refuses
// it; the thread then goes on as it was. The audio server's thread should stand above all others of the program.
bool becomeRealTime(int priority);
// Takes it back, before long work.
void becomeOrdinary();

// Starts `run` on a thread of its own. The owner makes `run` return before the object goes, which waits for it.
class RealTimeThread {
public:
    // `name` (15 letters at most) is what tools such as top show.
    RealTimeThread(std::string name, int priority, std::function<void()> run);
    ~RealTimeThread();
    RealTimeThread(const RealTimeThread&) = delete;
    RealTimeThread& operator=(const RealTimeThread&) = delete;

private:
    std::thread m_thread;
};
