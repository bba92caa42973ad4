// One mapping that a controller drives, as the performance engine lists it. All mappings of a screen control that the
// controller is assigned to form a group, in their order.
//
// Never changes; from any thread, but the label not on those that play, and the colour only on the main thread.
#pragma once

#include <QColor>
#include <QString>
#include <memory>

#include "corvina/Source/Mappings/WsMapping.h"
#include "platform/model/values/Key.h"

class WsNodeEngine;

class WsParameterMappingLink {
public:
    // `node` is the one whose settings hold the mapping, `identity` the screen control's.
    WsParameterMappingLink(const std::shared_ptr<WsNodeEngine>& node, const std::shared_ptr<WsMapping>& mapping,
        const Key& identity, uint32_t group, uint32_t subIndex);

    // Any kind of mapping, lists and data, too.
    const std::shared_ptr<WsMapping>& mapping() const { return m_mapping; }
    // The same when it drives a value, else null.
    std::shared_ptr<WsParameterMapping> parameterMapping() const { return m_mapping->parameterMapping(); }
    const Key& pluginIdentity() const { return m_pluginIdentity; }
    const std::shared_ptr<WsNodeEngine>& nodeEngine() const { return m_nodeEngine; }
    uint32_t group() const { return m_group; }
    uint32_t subIndex() const { return m_subIndex; }
    // The first mapping of a screen control is the one whose value the control and the controller show.
    bool controllingMapping() const { return m_subIndex == 0; }

    // What the node says of the screen control, itself or from its set or concert.
    QColor objectColor() const;
    // Null when there is none.
    QString customLabel() const;

private:
    std::shared_ptr<WsMapping> m_mapping;
    Key m_pluginIdentity;
    std::shared_ptr<WsNodeEngine> m_nodeEngine;
    uint32_t m_group;
    uint32_t m_subIndex;
};
