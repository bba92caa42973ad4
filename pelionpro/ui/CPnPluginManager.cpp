#include "pelionpro/ui/CPnPluginManager.h"

std::unique_ptr<CPnPluginManager> CPnPluginManager::pluginManagerWithDocument(PNDOCUMENT document)
{
    return std::unique_ptr<CPnPluginManager>(new CPnPluginManager(document));
}
