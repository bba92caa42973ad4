// Gives plug-ins of the DSP library access to sampler instruments: see CHost::SamplerAccess. Host thread.
#pragma once

#include "frameworks/KxDSP/CHost.h"

class CSamplerInst;

// Returns 0 if the request is unknown, or if a required instrument, object or value is null.
intptr_t accessSamplerObjects(CHost::SamplerRequest request, CSamplerInst* instrument, void* object, void* value);
