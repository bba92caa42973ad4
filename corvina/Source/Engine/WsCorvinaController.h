// Forwards changes on the main thread to the performance engine of a concert. Main thread only.
#pragma once

#include <memory>
#include <vector>

#include "pelionpro/core/PnTypes.h"
#include "platform/model/observing/Observation.h"

class ConcertDocument;
class WsAbstractChannel;
class WsCorvinaEngine;
class WsParameterMapping;
struct PnParameterChange;

class WsCorvinaController {
public:
    explicit WsCorvinaController(const std::shared_ptr<WsCorvinaEngine>& engine);
    ~WsCorvinaController();

    // The document must outlive the controller, or call this with null first.
    void setDocument(ConcertDocument* document) { m_document = document; }
    // Makes the engine framework report to this engine while its concert is active; null stops that.
    void setActiveEngine(const std::shared_ptr<WsCorvinaEngine>& engine);

    // Call when the user has set a parameter elsewhere than on a screen control, such as in the mixer. Updates the
    // screen controls and the hardware of all equal mappings, and announces the touch. `mapping` may be made just for
    // this call.
    void parameterTouchedAndUpdated(const std::shared_ptr<WsParameterMapping>& mapping);
    // The same for a value that the program has set: no touch is announced.
    void parameterValueDidChange(const std::shared_ptr<WsParameterMapping>& mapping);

    // ---- Offered: Corvina does not call these ----

    // The input from 0 to 1 that yields the mapping's current value.
    static float inverseFloatValueForMapping(const WsParameterMapping& mapping);

private:
    void plugInParameterDidChange(const PnParameterChange& change);
    void parameterDidChange(const std::shared_ptr<WsAbstractChannel>& channel, const PnParameterChange& change);

    std::weak_ptr<WsCorvinaEngine> m_engine;
    ConcertDocument* m_document = nullptr;
    PNDOCUMENT m_reportingProject = nullptr;
    std::vector<Observation> m_observations;
};
