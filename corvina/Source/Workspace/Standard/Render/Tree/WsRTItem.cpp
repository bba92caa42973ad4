/*
 * Numbers creators atomically from 1, leaving 0 for None, and supplies the plain GL item as
 * default.
 */
#include "corvina/Source/Workspace/Standard/Render/Tree/WsRTItem.h"

#include <atomic>

#include "corvina/Source/Workspace/Standard/Render/Tree/WsGLItem.h"

WsCreator WsNewCreator()
{
    static std::atomic<uint64_t> last = 0;
    return WsCreator(++last);
}

std::shared_ptr<WsGLItem> WsRTItem::createGLItem() { return std::make_shared<WsGLItem>(shared_from_this()); }
