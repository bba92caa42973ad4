// Receives the changes of a transform graph that is edited in a WsEditableGraph. Mostly inspectors. Main thread only.
//
//     class EnvelopeInspector : public WsEditableGraphDelegate {
//         void editableGraphDidChange(const TransformGraph& graph) override
//         {
//             m_layer->setVelocityResponseGraph(graph);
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
    // Removes itself from the view.
    virtual ~WsEditableGraphDelegate();

    // Called after each change by the user. An empty graph means "no transform": the user has deleted all points.
    virtual void editableGraphDidChange(const TransformGraph& graph) = 0;

    // The graph for "Reset Graph", also shown instead of an empty graph. If this is empty, too, it is the line where
    // output equals input.
    virtual TransformGraph defaultGraph() const { return {}; }
    // The user has reset the graph. Return true if this was handled here; otherwise editableGraphDidChange() follows.
    virtual bool editableGraphWasReset() { return false; }
    // The outputs for the whole range of inputs. Called after every change of them, also by the program.
    virtual void cachedGraph(const std::vector<double>& /*outputs*/) {}

    // The user has chosen a graph preset.
    virtual void presetSelectedWithGraph(const QString& path, const TransformGraph& graph) = 0;

    // Whether the user can change the range of outputs, and within which limits; by default those of the graph.
    virtual bool canEditYRange() const { return false; }
    virtual std::optional<int> minRange() const { return {}; }
    virtual std::optional<int> maxRange() const { return {}; }
    virtual void setYMin(int /*value*/) {}
    virtual void setYMax(int /*value*/) {}

private:
    friend class WsEditableGraph;
    WsEditableGraph* m_graphView = nullptr;
};
