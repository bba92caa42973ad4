#include "corvina/Source/registerClasses.h"

#include "corvina/Source/Patchlist/Models/WsExternalObjectReference.h"
#include "corvina/Source/UI/WsPluginIdentity.h"
#include "platform/model/ClassRegistry.h"

// A class stands after its base class.
void registerClasses()
{
    registerClass<WsExternalObjectReference>("WsExternalObjectReference");
    registerClass<WsIdentity>("WsIdentity");
    registerClass<WsPluginIdentity, WsIdentity>("WsPluginIdentity");
}
