// Runs `work` on a plug-in while no thread processes it: the plug-in fades out and stays bypassed until `work` has
// returned. Returns false without calling `work` if the plug-in hangs in Process. Host thread.
#pragma once

#include <functional>

class MDPlug;

bool workAside(MDPlug& plug, const std::function<void()>& work);
