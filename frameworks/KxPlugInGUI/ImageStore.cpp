/*
 * Keeps images in one map under category and id together, so an image is only found or removed
 * with the category it was added under.
 */
#include "frameworks/KxPlugInGUI/ImageStore.h"

#include <map>
#include <string>

namespace {

using Key = std::pair<std::string, int32_t>;

// Never deleted, so that it can still be used while static objects are destroyed at exit.
std::map<Key, GImage>& images()
{
    static auto& instance = *new std::map<Key, GImage>;
    return instance;
}

}  // namespace

int32_t GAddImage(std::string_view category, GImage image)
{
    // One counter serves all categories; counting up first makes 1 the first id.
    static int32_t lastId = 0;
    images().emplace(Key(category, ++lastId), std::move(image));
    return lastId;
}

const GImage* GCGImageRefForCategoryAndID(std::string_view category, int32_t id)
{
    const auto found = images().find(Key(category, id));
    return found == images().end() ? nullptr : &found->second;
}

void GRemoveImage(std::string_view category, int32_t id) { images().erase(Key(category, id)); }
