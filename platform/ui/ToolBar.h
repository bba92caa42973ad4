// A tool bar that is described by a property list, the resource NAME.toolbar. Main thread only.
//
//     "default set"    the items that the tool bar shows, by their identifiers
//     "toolbar array"  a description of each item: its "identifier", its "label" and "help" in English, the picture
//                      "image", another one, "imageAlt", for while the item is checked, and the command "action";
//                      without it the identifier is the command. "segments" describe several buttons of one command;
//                      each one's action has as its data() its "tag" or, without it, its place, from 0
//
// Three identifiers need no description: NSToolbarSeparatorItemIdentifier, NSToolbarSpaceItemIdentifier and
// NSToolbarFlexibleSpaceItemIdentifier. Texts are translated in the context NAME.
#pragma once

#include <QToolBar>
#include <QVariantMap>

class ToolBar : public QToolBar {
    Q_OBJECT
public:
    explicit ToolBar(const QString& name, QWidget* parent = nullptr);
    ToolBar(const QString& name, const QVariantMap& description, QWidget* parent = nullptr);

private:
    void addItem(const QString& identifier, const QVariantMap& item);
    void addButton(const QVariantMap& item, const QString& command, const QVariant& tag = {});
    QString translated(const QVariant& text) const;

    const QByteArray m_name;
};
