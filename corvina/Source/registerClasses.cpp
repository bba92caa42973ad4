#include "corvina/Source/registerClasses.h"

#include "corvina/Source/UI/WsPluginIdentity.h"
#include "platform/model/ClassRegistry.h"

// A class stands after its base class.
void registerClasses()
{
    registerClass<WsIdentity>("WsIdentity");
    registerClass<WsPluginIdentity, WsIdentity>("WsPluginIdentity");
}
