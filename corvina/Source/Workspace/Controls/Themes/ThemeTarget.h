// A class that a theme can assign to an item.
#pragma once

#include <map>
#include <string>

class ThemeTarget {
public:
    // The mesh objects to prepare at launch; the value says whether the mouse can hit the object. Called on an object
    // that was only constructed, not initialized.
    using PreloadObjects = std::map<std::string, bool>;
    virtual PreloadObjects preloadObjectsDict() const { return {}; }

protected:
    ~ThemeTarget() = default;
};
