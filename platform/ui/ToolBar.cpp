#include "platform/ui/ToolBar.h"

#include <QAction>
#include <QCoreApplication>
#include <QFile>

#include "platform/base/Folders.h"
#include "platform/model/PropertyList.h"
#include "platform/ui/Commands.h"
#include "platform/ui/Picture.h"

namespace {

QVariantMap descriptionOf(const QString& name)
{
    QFile file(resourceFolder() / (name.toStdString() + ".toolbar"));
    return file.open(QIODevice::ReadOnly) ? readPropertyList(file.readAll()).toMap() : QVariantMap();
}

QIcon iconOf(const QVariantMap& item)
{
    auto icon = Picture::named(item["image"].toString()).icon();
    if (const auto checked = Picture::named(item["imageAlt"].toString())) {
        for (const int scale : {1, 2, 3})
            icon.addPixmap(QPixmap::fromImage(checked.image(scale)), QIcon::Normal, QIcon::On);
    }
    return icon;
}

}  // namespace

ToolBar::ToolBar(const QString& name, QWidget* parent) : ToolBar(name, descriptionOf(name), parent) {}

ToolBar::ToolBar(const QString& name, const QVariantMap& description, QWidget* parent)
    : QToolBar(parent), m_name(name.toUtf8())
{
    setToolButtonStyle(Qt::ToolButtonTextUnderIcon);
    QHash<QString, QVariantMap> items;
    for (const auto& item : description["toolbar array"].toList())
        items.insert(item.toMap()["identifier"].toString(), item.toMap());
    for (const auto& identifier : description["default set"].toStringList())
        addItem(identifier, items.value(identifier));
    Commands::keepValidated(this);
}

void ToolBar::addItem(const QString& identifier, const QVariantMap& item)
{
    if (identifier == "NSToolbarSeparatorItemIdentifier") {
        addSeparator();
        return;
    }
    const bool isFlexible = identifier == "NSToolbarFlexibleSpaceItemIdentifier";
    if (isFlexible || identifier == "NSToolbarSpaceItemIdentifier") {
        auto* space = new QWidget;
        space->setMinimumWidth(isFlexible ? 0 : 16);
        space->setSizePolicy(isFlexible ? QSizePolicy::Expanding : QSizePolicy::Fixed, QSizePolicy::Preferred);
        addWidget(space);
        return;
    }
    const auto command = item.value("action", identifier).toString();
    const auto segments = item["segments"].toList();
    for (int i = 0; i < segments.size(); ++i) {
        const auto segment = segments[i].toMap();
        addButton(segment, command, segment.value("tag", i));
    }
    if (segments.isEmpty())
        addButton(item, command);
}

void ToolBar::addButton(const QVariantMap& item, const QString& command, const QVariant& tag)
{
    auto* action = addAction(iconOf(item), translated(item["label"]));
    action->setToolTip(translated(item["help"]));
    action->setCheckable(item.contains("imageAlt"));
    action->setData(tag);
    Commands::connect(action, command);
}

QString ToolBar::translated(const QVariant& text) const
{
    return QCoreApplication::translate(m_name, text.toString().toUtf8());
}
