// An inspector whose control can learn by example what drives it, or what it drives: see WsLearnController.
#pragma once

enum class WsLearnSupport {
    None = 0,             // not at the moment
    InspectorLearns = 1,  // it receives what the user plays, and stores it with WsLearnController::learn()
    ControllerLearns = 2,
};

class WsLearnableObject {
public:
    virtual WsLearnSupport canEnableLearnMode() const = 0;

protected:
    ~WsLearnableObject() = default;
};
