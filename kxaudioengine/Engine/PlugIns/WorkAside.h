// For work on a plug-in that must not overlap its Process: it fades out, and the playing threads go past it until `work`
// has returned. Host's thread.
#pragma once

#include <functional>

class MDPlug;

void workAside(MDPlug& plug, const std::function<void()>& work);
