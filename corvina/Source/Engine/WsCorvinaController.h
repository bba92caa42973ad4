// Makes what happens on the main thread reach the performance engine of a concert. Main thread only.
#pragma once

#include <memory>
#include <vector>

#include "pelionpro/core/PnTypes.h"
#include "platform/model/observing/Observation.h"

class ConcertDocument;
class WsCorvinaEngine;
class WsParameterMapping;
struct PnParameterChange;

class WsCorvinaController {
public:
    explicit WsCorvinaController(const std::shared_ptr<WsCorvinaEngine>& engine);
    ~WsCorvinaController();

    // The document outlives the controller, or takes itself away with null.
    void setDocument(ConcertDocument* document) { m_document = document; }
    // Has the engine framework report to the engine while its concert is the active one; null ends that.
    void setActiveEngine(const std::shared_ptr<WsCorvinaEngine>& engine);

    // The user has set a parameter elsewhere than on a screen control, such as in the mixer. The mapping may be made
    // for the call: the screen controls and the hardware of all equal ones follow, and the touch is announced.
    void parameterTouchedAndUpdated(const std::shared_ptr<WsParameterMapping>& mapping);
    // The same for a value that the program has set, which is no touch.
    void parameterValueDidChange(const std::shared_ptr<WsParameterMapping>& mapping);

    // The input from 0 to 1 that leads to the mapping's present value.
    static float inverseFloatValueForMapping(const WsParameterMapping& mapping);

private:
    void plugInParameterDidChange(const PnParameterChange& change);

    std::weak_ptr<WsCorvinaEngine> m_engine;
    ConcertDocument* m_document = nullptr;
    PNDOCUMENT m_reportingProject = nullptr;
    std::vector<Observation> m_observations;
};
