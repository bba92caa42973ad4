// The controls that a running program shows, and how tests refer to them. See ProgramDriver.h.
#pragma once

#include <QJsonObject>
#include <QPointF>
#include <QRect>
#include <QStringList>
#include <initializer_list>
#include <optional>
#include <string>
#include <vector>

inline namespace platform_testing {

// Identifies a control as a screen reader does: by its accessible name or, if it has none, its description or tool tip.
// List rows and menu items are identified by their text. Several names form a path: all but the last are names of any
// enclosing controls or windows.
//
//     "Panic"        {"Patch List", "Warm Pad"}        Control("Solo").number(1)        Control("Stage").at(0.5, 0.9)
struct Control {
    Control(const char* name) : path {name} {}
    Control(const QString& name) : path {name} {}
    Control(std::initializer_list<QString> names) : path(names) {}

    // Selects one of several controls with this name, counted from 0; -1 is the last. The default is the first.
    Control number(int which) const;
    // A point in the control instead of its centre, as fractions of its width and height from the top left. For parts
    // that a view draws without accessible names.
    Control at(double x, double y) const;

    std::string text() const { return path.join(" > ").toStdString(); }

    QStringList path;
    int index = 0;
    QPointF point {0.5, 0.5};
};

// Snapshot of a window or control and its visible children.
struct ShownControl {
    QString name;
    QString description;
    QString value;
    QString title;  // window title
    QRect frame;    // in screen coordinates
    bool isEnabled = false;
    bool isChecked = false;
    bool isSelected = false;
    bool hasFocus = false;
    // the window that receives input: an open menu, otherwise a dialog, otherwise the active window
    bool isFront = false;
    bool hasIcon = false;  // the window has an icon
    std::vector<ShownControl> children;

    static ShownControl fromJson(const QJsonObject& json);

    // All descendants that match, in tree order.
    std::vector<ShownControl> findAll(const Control& control) const;
    std::optional<ShownControl> find(const Control& control) const;

    // The tree of names and values, for messages of failed tests.
    std::string outline(int depth = 0) const;
};

}  // namespace platform_testing
