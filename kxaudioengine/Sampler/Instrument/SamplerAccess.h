// Lets a plug-in of the DSP library use sampler instruments: see CHost::SamplerAccess. Host's thread.
#pragma once

#include "frameworks/KxDSP/CHost.h"

class CSamplerInst;

// 0 for an unknown request, and when the instrument, object or value that it needs is missing.
intptr_t accessSamplerObjects(CHost::SamplerRequest request, CSamplerInst* instrument, void* object, void* value);
