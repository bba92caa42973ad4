/*
 * Asks the coder's delegate for the engine; a delegate of another type gives null.
 */
#include "corvina/Source/Mappings/EngineOfCoder.h"

#include "platform/model/archives/Coder.h"

std::shared_ptr<WsCorvinaEngine> engineOfCoder(const Coder& coder)
{
    const auto* source = dynamic_cast<const WsEngineSource*>(coder.delegate());
    return source ? source->corvinaEngine() : nullptr;
}
