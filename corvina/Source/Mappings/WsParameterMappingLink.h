// One mapping that a controller drives, as listed by the performance engine. The mappings of one screen control form a
// group, in their order.
//
// Immutable. Thread-safe, but the label is not real-time safe, and the colour is for the main thread only.
#pragma once

#include <QColor>
#include <QString>
#include <memory>

#include "corvina/Source/Mappings/WsMapping.h"
#include "platform/model/values/Key.h"

class WsNodeEngine;

class WsParameterMappingLink {
public:
    // `node` stores the mapping in its settings; `identity` is that of the screen control.
    WsParameterMappingLink(const std::shared_ptr<WsNodeEngine>& node, const std::shared_ptr<WsMapping>& mapping,
        const Key& identity, uint32_t group, uint32_t subIndex);

    // Any kind of mapping, including lists and data.
    const std::shared_ptr<WsMapping>& mapping() const { return m_mapping; }
    // The same mapping if it drives a value, else null.
    std::shared_ptr<WsParameterMapping> parameterMapping() const { return m_mapping->parameterMapping(); }
    const Key& pluginIdentity() const { return m_pluginIdentity; }
    uint32_t group() const { return m_group; }
    uint32_t subIndex() const { return m_subIndex; }
    // True for the first mapping of a screen control: the control and its controller show the value of this one.
    bool controllingMapping() const { return m_subIndex == 0; }

    // The colour of the screen control as set on the node, or inherited from its set or concert.
    QColor objectColor() const;
    // Null when there is none.
    QString customLabel() const;

    // ---- Offered: Corvina does not call these ----

    const std::shared_ptr<WsNodeEngine>& nodeEngine() const { return m_nodeEngine; }

private:
    std::shared_ptr<WsMapping> m_mapping;
    Key m_pluginIdentity;
    std::shared_ptr<WsNodeEngine> m_nodeEngine;
    uint32_t m_group;
    uint32_t m_subIndex;
};
