// Lists the enabled sets and patches of the concert, and makes the chosen one the current node.
#pragma once

#include <atomic>

#include "corvina/Source/Mappings/Lists/WsListMapping.h"
#include "platform/model/values/Guarded.h"

class WsCorvinaEngine;

class WsConcertListMapping : public WsListMapping {
public:
    static std::shared_ptr<WsConcertListMapping> mappingWithEngine(const std::shared_ptr<WsCorvinaEngine>& engine);

    Kind kind() const override { return Kind::ConcertList; }
    // Without an engine the list is empty.
    std::shared_ptr<WsCorvinaEngine> corvinaEngine() const { return m_corvinaEngine.get().lock(); }
    void setCorvinaEngine(const std::shared_ptr<WsCorvinaEngine>& engine);

    WsListEntries allNodes() const override { return m_allNodes; }
    WsListValue currentNode() const override;
    // Selecting a set plays its first enabled child, or the set itself if it has none. Nodes outside the concert are
    // ignored.
    void setCurrentNode(const WsListValue& value) override;
    // Reads the entries again, then announces them.
    void nodesUpdated() override;
    // Between the start and the end of a block of events, nothing is announced. The end announces one update and one
    // change.
    void activateListEvent(const QString& event) override;

    std::shared_ptr<Object> initWithCoder(Coder& coder) override;

private:
    WsListEntries entriesOfConcert() const;

    Guarded<WsListEntries> m_allNodes;
    Guarded<std::weak_ptr<WsCorvinaEngine>> m_corvinaEngine;
    std::atomic<bool> m_isInBlockReconfigure = false;
};
