// A customisable tool bar, described by a property list: the resource NAME.toolbar. Main thread only.
//
//     "default set"    the items that the tool bar shows, by their identifiers
//     "toolbar array"  a dictionary for each item:
//         "identifier"
//         "label", "help"      in English
//         "paletteLabel"       the label in the dialog in which the user chooses items; default: the label
//         "image", "imageAlt"  pictures; the second is shown while the item is checked
//         "action"             the command; default: the identifier
//         "tag"                the action's data()
//         "segments"           several buttons for one command. The default tag of a segment is its index. If the item
//                              itself has a "label", they are small and above it
//         "class"              the item is a widget that the tool bar's owner creates, see ViewMaker
//     "DisplayMode"    1 for pictures with labels, 2 for pictures alone, 3 for labels alone
//
// Some identifiers need no description: NSToolbarSeparatorItemIdentifier, NSToolbarSpaceItemIdentifier,
// NSToolbarFlexibleSpaceItemIdentifier, and CenteringSpacer. Items between two CenteringSpacers are centred. Texts are
// translated in the context NAME.
//
// The user can choose the items. The choice is stored in the preference "Toolbar Configuration NAME".
#pragma once

#include <QToolBar>
#include <QVariantMap>
#include <functional>
#include <utility>

#include "platform/model/observing/Observable.h"

class ToolBar : public QToolBar {
    Q_OBJECT
public:
    // Creates the widget of an item from its "class"; null: no widget.
    using ViewMaker = std::function<QWidget*(const QString& className)>;

    explicit ToolBar(const QString& name, QWidget* parent = nullptr, ViewMaker makeView = {});
    ToolBar(const QString& name, const QVariantMap& description, QWidget* parent = nullptr, ViewMaker makeView = {});

    enum DisplayMode { Default = 0, PicturesAndLabels = 1, Pictures = 2, Labels = 3 };
    struct Configuration {
        QStringList identifiers;
        DisplayMode displayMode = PicturesAndLabels;
    };
    Configuration configuration() const { return m_configuration; }
    Configuration defaultConfiguration() const;
    // Shows these items in all tool bars of this name, and stores them as the user's choice. Unknown items are ignored.
    void setConfiguration(const Configuration& configuration);

    // Opens the dialog in which the user chooses items. Returns at once.
    void runCustomizationPalette();
    // The label of an item in that dialog.
    QString paletteLabel(const QString& identifier) const;
    QIcon paletteIcon(const QString& identifier) const;
    QStringList allowedIdentifiers() const;

    // Widths of the two spacers that centre the items between them, given the widths of the items to their left and
    // right.
    static std::pair<int, int> centeringWidths(int left, int right);

protected:
    bool event(QEvent* event) override;
    bool eventFilter(QObject* object, QEvent* event) override;

private:
    bool leaveButtons(const std::function<bool(const QWidget&)>& isLeft);
    QString preference() const { return "Toolbar Configuration " + m_name; }
    void showItems();
    void addItem(const QString& identifier);
    void addView(QWidget* view);
    void addSegments(const QVariantMap& item, const QString& command);
    QAction* makeAction(const QVariantMap& item, const QString& command, const QVariant& tag);
    void centerItems();
    QString translated(const QVariant& text) const;

    const QString m_name;
    const QVariantMap m_description;
    const ViewMaker m_makeView;
    QHash<QString, QVariantMap> m_items;
    Configuration m_configuration;
    QObject* m_contents = nullptr;  // parent of everything that belongs to the current items
    QWidget* m_spacers[2] {};
    Observation m_observation;
};
