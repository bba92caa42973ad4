// Finds plug-ins in the catalogue.
#pragma once

#include <functional>
#include <string>

#include "pelionpro/core/PlugIns/PnPlugIn.h"
#include "platform/base/Bytes.h"

inline namespace pelion_tests {

inline int32_t firstPlugIn(const std::function<bool(const PnPlugInRecord&)>& isMeant)
{
    for (int32_t i = 0; i < PnPlugInCount(); ++i) {
        if (isMeant(*PnPlugInRecordAt(i)))
            return i;
    }
    return -1;
}
// The index of the first plug-in of that type; -1 if there is none.
inline int32_t plugIn(const char (&type)[5])
{
    return firstPlugIn([&](const auto& record) { return record.typeCode == bytes::fourCC(type); });
}
inline int32_t plugInWithID(int32_t id)
{
    return firstPlugIn([=](const auto& record) { return record.id == id; });
}
inline int32_t plugInNamed(const std::string& name)
{
    return firstPlugIn([&](const auto& record) { return record.menuName == name; });
}

}  // namespace pelion_tests
