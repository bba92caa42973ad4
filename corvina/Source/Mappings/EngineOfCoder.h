// Gives mappings the performance engine while they are read from an archive: their coder's delegate knows it.
#pragma once

#include <memory>

class Coder;
class WsCorvinaEngine;

// Implemented by delegates that know which document is being read.
class WsEngineSource {
public:
    virtual ~WsEngineSource() = default;
    virtual std::shared_ptr<WsCorvinaEngine> corvinaEngine() const = 0;
};

// The engine of the document that the archive belongs to; null when the delegate does not know.
std::shared_ptr<WsCorvinaEngine> engineOfCoder(const Coder& coder);
