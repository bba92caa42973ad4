/*
 * Supplies the one shared mapping for controls without a target, and its translated name.
 */
#include "corvina/Source/Mappings/WsNoParameterMapping.h"

#include <QCoreApplication>

const std::shared_ptr<WsNoParameterMapping>& WsNoParameterMapping::emptyMapping()
{
    // Created on the first call; C++ makes this initialization thread-safe.
    static const auto mapping = make<WsNoParameterMapping>();
    return mapping;
}

QString WsNoParameterMapping::name() const { return QCoreApplication::translate("WsNoParameterMapping", "Unmapped"); }
