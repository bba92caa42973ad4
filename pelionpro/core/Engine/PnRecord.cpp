/*
 * Passes the recording calls on to the one recorder of the shared runtime; start() also gets the
 * engine of that moment, which may be null.
 */
#include "pelionpro/core/Engine/PnRecord.h"

#include "pelionpro/core/PnRuntime.h"

PnRecordError PnRecordStart(const std::string& path, int32_t outputPair, std::function<void(PnRecordError)> hasEnded,
    std::function<std::string()> nextPath)
{
    auto& runtime = PnRuntime::shared();
    return runtime.recorder.start(runtime.audio.engine(), path, outputPair, std::move(hasEnded), std::move(nextPath));
}

PnRecordError PnRecordStop() { return PnRuntime::shared().recorder.stop(); }
bool PnRecordIsOn() { return PnRuntime::shared().recorder.isOn(); }
