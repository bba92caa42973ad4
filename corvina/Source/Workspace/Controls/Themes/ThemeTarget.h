// A class that a theme can name as the one that shows an item.
#pragma once

#include <map>
#include <string>

class ThemeTarget {
public:
    // The objects of its mesh that are to be prepared at launch, each with whether the mouse can hit it. It is asked of
    // an object that was only constructed.
    using PreloadObjects = std::map<std::string, bool>;
    virtual PreloadObjects preloadObjectsDict() const { return {}; }

protected:
    ~ThemeTarget() = default;
};
