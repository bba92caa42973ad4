// A view of the template chooser that shows the concerts of the selected category, one of which can be chosen.
#pragma once

#include <QCoreApplication>
#include <functional>

class QPainter;
class WsFanshowTemplateCatalog;

class WsTemplateDisplay {
    Q_DECLARE_TR_FUNCTIONS(WsTemplateDisplay)
public:
    virtual ~WsTemplateDisplay() = default;

    // Null shows nothing.
    virtual void setDataSource(const WsFanshowTemplateCatalog* catalog) = 0;
    // Called whenever the catalog or its selected category has changed. Nothing is selected then.
    virtual void reloadData() = 0;
    // WsFanshowTemplateCatalog::notFound if nothing is selected.
    virtual int selectedIndex() const = 0;
    virtual void setSelectedIndex(int index) = 0;

    std::function<void(int index)> didSelectItem;
    std::function<void(int index)> cellWasDoubleClicked;

protected:
    // What a category without concerts shows in their place, and tells screen readers.
    static QString emptyText() { return tr("No concerts yet"); }
    static void drawEmptyText(QPainter& painter, const QRect& view);
};
