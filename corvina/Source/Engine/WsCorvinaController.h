// Makes what happens on the main thread reach the performance engine of a concert. Main thread only.
#pragma once

#include <memory>

#include "platform/model/Observation.h"

class WsCorvinaEngine;

class WsCorvinaController {
public:
    explicit WsCorvinaController(const std::shared_ptr<WsCorvinaEngine>& engine);

private:
    Observation m_nodeReconfigured;
};
