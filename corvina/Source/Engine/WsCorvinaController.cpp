#include "corvina/Source/Engine/WsCorvinaController.h"

#include "corvina/Source/Engine/WsCorvinaEngine.h"

WsCorvinaController::WsCorvinaController(const std::shared_ptr<WsCorvinaEngine>& engine)
{
    const auto update = [engine = std::weak_ptr(engine)] {
        if (const auto current = engine.lock())
            current->updatePelionConfiguration(WsCorvinaConfiguration::Ordinary);
    };
    auto& center = NotificationCenter::defaultCenter();
    m_nodeReconfigured = center.addObserver(WsCorvinaEngine::nodeReconfiguredNotification, engine, update);
}
