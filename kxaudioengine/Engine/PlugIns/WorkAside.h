// For work on a plug-in that must not overlap its Process: it fades out, and the real-time threads go past it until
// `work` has returned. False, with nothing done, when it never returns from Process. Host's thread.
#pragma once

#include <functional>

class MDPlug;

bool workAside(MDPlug& plug, const std::function<void()>& work);
