// Whoever has a transform graph edited in a WsEditableGraph: an inspector, mostly. Main thread only.
//
//     class EnvelopeInspector : public WsEditableGraphDelegate {
//         void editableGraphDidChange(const TransformGraph& graph) override { m_layer->setVelocityResponseGraph(graph);
//         }
//     };
#pragma once

#include <optional>
#include <vector>

#include "corvina/Source/Mixer/Models/TransformGraph.h"

class WsEditableGraph;

class WsEditableGraphDelegate {
public:
    WsEditableGraphDelegate() = default;
    WsEditableGraphDelegate(const WsEditableGraphDelegate&) = delete;
    WsEditableGraphDelegate& operator=(const WsEditableGraphDelegate&) = delete;
    // Takes itself away from the view.
    virtual ~WsEditableGraphDelegate();

    // Called after each change that the user has made. A graph without points is none: the user has deleted them all.
    virtual void editableGraphDidChange(const TransformGraph& graph) = 0;

    // What "Reset Graph" gives, and what is shown in place of no graph. Without points it is the line where output
    // equals input.
    virtual TransformGraph defaultGraph() const { return {}; }
    // The user has reset the graph. True when that was dealt with here; otherwise editableGraphDidChange() follows.
    virtual bool editableGraphWasReset() { return false; }
    // The outputs for the whole range of inputs, after each change of them, by whomever.
    virtual void cachedGraph(const std::vector<double>& /*outputs*/) {}

    // The user has chosen one of the stored graphs.
    virtual void presetSelectedWithGraph(const QString& path, const TransformGraph& graph) = 0;

    // Whether the user may change the range of outputs, and between which numbers; without them, those of the graph.
    virtual bool canEditYRange() const { return false; }
    virtual std::optional<int> minRange() const { return {}; }
    virtual std::optional<int> maxRange() const { return {}; }
    virtual void setYMin(int /*value*/) {}
    virtual void setYMax(int /*value*/) {}

private:
    friend class WsEditableGraph;
    WsEditableGraph* m_graphView = nullptr;
};
