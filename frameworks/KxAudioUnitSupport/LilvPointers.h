// Smart pointers for objects of the library lilv.
#pragma once

#include <lilv/lilv.h>

#include <memory>
#include <string>

namespace lv2 {

// The free function is part of the deleter's type, so the deleter has no data and the pointers
// below need no deleter passed when made. Null is never passed to it by std::unique_ptr.
template <auto free>
struct Freer {
    template <typename T>
    void operator()(T* object) const
    {
        free(object);
    }
};

using NodePointer = std::unique_ptr<LilvNode, Freer<lilv_node_free>>;
using NodesPointer = std::unique_ptr<LilvNodes, Freer<lilv_nodes_free>>;
using PointsPointer = std::unique_ptr<LilvScalePoints, Freer<lilv_scale_points_free>>;
using UIsPointer = std::unique_ptr<LilvUIs, Freer<lilv_uis_free>>;
using StatePointer = std::unique_ptr<LilvState, Freer<lilv_state_free>>;

inline NodePointer uriNode(LilvWorld* world, const char* uri) { return NodePointer(lilv_new_uri(world, uri)); }

// Returns "" for null.
inline std::string textOf(const LilvNode* node)
{
    const char* text = node ? lilv_node_as_string(node) : nullptr;
    return text ? text : "";
}

inline std::string pathOf(const LilvNode* fileUri)
{
    // Lilv allocates the parsed path, so it is copied before lilv_free() releases it. A null node,
    // or a URI that cannot be parsed as a file, gives "".
    char* path = fileUri ? lilv_file_uri_parse(lilv_node_as_uri(fileUri), nullptr) : nullptr;
    const std::string copy = path ? path : "";
    lilv_free(path);
    return copy;
}

}  // namespace lv2
