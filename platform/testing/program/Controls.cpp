/*
 * Turns the probe's JSON into a tree of snapshots and searches it by paths of names. fromJson()
 * copies the whole tree, so later changes in the program do not show in it. findAll() gathers
 * matches through collect(), and find() picks one of them by the control's index.
 */
#include "platform/testing/program/Controls.h"

#include <QJsonArray>
#include <span>

namespace {

using Text = QString ShownControl::*;

// `path` holds the names that are still to be met on the way down; the last is compared with `text`.
void collect(const ShownControl& parent, std::span<const QString> path, Text text, std::vector<ShownControl>& found)
{
    // Visits parents before children, and also searches below a match. Levels that match nothing
    // are skipped: {"Patch List", "Warm Pad"} finds the row however deep it lies under the list.
    // The path must hold at least one name; it is shortened only while more than one is left, so
    // front() stays valid.
    for (const auto& child : parent.children) {
        const bool isLast = path.size() == 1;
        if (isLast && child.*text == path.front())
            found.push_back(child);
        const bool isOnTheWay = !isLast && (child.name == path.front() || child.title == path.front());
        collect(child, isOnTheWay ? path.subspan(1) : path, text, found);
    }
}

}  // namespace

Control Control::number(int which) const
{
    auto other = *this;
    other.index = which;
    return other;
}

Control Control::at(double x, double y) const
{
    auto other = *this;
    other.point = {x, y};
    return other;
}

ShownControl ShownControl::fromJson(const QJsonObject& json)
{
    // Absent keys read as empty texts, 0 or false, so controls without "title", "front" or
    // "hasIcon" need no special case.
    const auto frame = json["frame"].toArray();
    ShownControl shown {
        .name = json["name"].toString(),
        .description = json["description"].toString(),
        .value = json["value"].toString(),
        .title = json["title"].toString(),
        .frame = {frame.at(0).toInt(), frame.at(1).toInt(), frame.at(2).toInt(), frame.at(3).toInt()},
        .isEnabled = json["enabled"].toBool(),
        .isChecked = json["checked"].toBool(),
        .isSelected = json["selected"].toBool(),
        .hasFocus = json["focused"].toBool(),
        .isFront = json["front"].toBool(),
        .hasIcon = json["hasIcon"].toBool(),
        .children = {},
    };
    for (const auto& child : json["children"].toArray())
        shown.children.push_back(fromJson(child.toObject()));
    return shown;
}

std::vector<ShownControl> ShownControl::findAll(const Control& control) const
{
    std::vector<ShownControl> found;
    // Descriptions are tried only if no name matches in the whole tree, so a name hides equal
    // descriptions elsewhere.
    for (const Text text : {&ShownControl::name, &ShownControl::description}) {
        if (found.empty())
            collect(*this, {control.path.constData(), size_t(control.path.size())}, text, found);
    }
    return found;
}

std::optional<ShownControl> ShownControl::find(const Control& control) const
{
    const auto found = findAll(control);
    // With three matches, -1 becomes 2, the last. -4 becomes -1, which wraps to a huge size_t and
    // so fails the range check like any index that is too large.
    const auto index = size_t(control.index < 0 ? std::ssize(found) + control.index : control.index);
    return index < found.size() ? std::optional(found[index]) : std::nullopt;
}

std::string ShownControl::outline(int depth) const
{
    std::string text;
    // A control without any label prints no line and leaves depth as it is, so its children move
    // up to its level.
    if (const auto label = name.isEmpty() ? description : name; !label.isEmpty()) {
        text = std::string(size_t(2 * depth++), ' ') + label.toStdString()
            + (value.isEmpty() ? "" : " = " + value.toStdString()) + (isEnabled ? "\n" : " (disabled)\n");
    }
    for (const auto& child : children)
        text += child.outline(depth);
    return text;
}
