// A view of the template chooser that shows the concerts of the selected category, and has one of them chosen.
#pragma once

#include <functional>

class WsFanshowTemplateCatalog;

class WsTemplateDisplay {
public:
    virtual ~WsTemplateDisplay() = default;

    // Null: it shows nothing.
    virtual void setDataSource(const WsFanshowTemplateCatalog* catalog) = 0;
    // Called whenever the catalog or its selected category has changed. Nothing is selected then.
    virtual void reloadData() = 0;
    // WsFanshowTemplateCatalog::notFound: none.
    virtual int selectedIndex() const = 0;
    virtual void setSelectedIndex(int index) = 0;

    std::function<void(int index)> didSelectItem;
    std::function<void(int index)> cellWasDoubleClicked;
};
