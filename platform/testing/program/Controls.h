// What a running program shows, and how a test names a part of it. See ProgramDriver.h.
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

// Names a control as a screen reader does: by its accessible name or, failing that, its description or tool tip. Rows
// of lists and items of menus go by their text. Names before the last are those of any controls or windows around it.
//
//     "Panic"        {"Patch List", "Warm Pad"}        Control("Solo").number(1)        Control("Stage").at(0.5, 0.9)
struct Control {
    Control(const char* name) : path {name} {}
    Control(const QString& name) : path {name} {}
    Control(std::initializer_list<QString> names) : path(names) {}

    // Another one than the first of those that have this name, counted from 0; -1 is the last.
    Control number(int which) const;
    // Another point than its middle, in fractions of its width and height from the upper left: for what a view draws
    // without naming it.
    Control at(double x, double y) const;

    std::string text() const { return path.join(" > ").toStdString(); }

    QStringList path;
    int index = 0;
    QPointF point {0.5, 0.5};
};

// A window or control at one moment. Hidden ones are left out.
struct ShownControl {
    QString name;
    QString description;
    QString value;
    QString title;  // of a window, as its title bar has it
    QRect frame;    // on the screen
    bool isEnabled = false;
    bool isChecked = false;
    bool isSelected = false;
    bool hasFocus = false;
    bool isFront = false;  // the window in which the user can act: an open menu, else a dialog, else the active one
    bool hasIcon = false;  // of a window
    std::vector<ShownControl> children;

    static ShownControl fromJson(const QJsonObject& json);

    // All below this one that have the name, in the order of the tree.
    std::vector<ShownControl> findAll(const Control& control) const;
    std::optional<ShownControl> find(const Control& control) const;

    // The tree of names and values, for the message of a test that fails.
    std::string outline(int depth = 0) const;
};

}  // namespace platform_testing
