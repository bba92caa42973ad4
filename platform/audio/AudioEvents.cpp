/*
 * Passes events from post() to one thread that calls the listeners, with a semaphore raised for
 * each event and once more by end().
 */
#include "platform/audio/AudioEvents.h"

#include <utility>

AudioEvents::AudioEvents()
    : m_thread([this] {
          for (m_wake.wait(); !m_ends; m_wake.wait()) {
              if (const auto event = m_waiting.take())
                  m_listeners.call(*event);
          }
      })
{
}

void AudioEvents::end()
{
    // The flag must be set before the semaphore is raised: otherwise the thread could wake, find
    // it unset and wait again, and join() would never return.
    m_ends = true;
    m_wake.post();
    if (m_thread.joinable())
        m_thread.join();
}

void AudioEvents::post(const AudioEvent& event)
{
    m_waiting.add(event);
    m_wake.post();
}

std::shared_ptr<void> AudioEvents::listen(std::function<void(const AudioEvent&)> hear)
{
    return m_listeners.add(std::move(hear));
}
