// The commands that arrange the selected screen controls and shape the layout, for the menus and the layout's tool bar.
// They work in layout mode, wherever in the main window the focus is. Main thread only.
#pragma once

#include <QObject>
#include <QSizeF>

#include "platform/ui/Commands.h"

class WsStandardWorkspace;
class WsStandardWorkspaceController;

class LayoutCommands : public QObject, public CommandValidator {
    Q_OBJECT
public:
    explicit LayoutCommands(WsStandardWorkspaceController& controller);

    // The items of the main menu.
    static std::vector<MenuItem> menuItems();
    // A new menu for a click on a screen control.
    QMenu* menuForWsEvent(QWidget* parent) const;

    bool isEnabled(const QString& command) const;
    bool validate(const QString& command, QAction& item) override;
    // Only controls of one shelf, or of the panel, make a group.
    bool canGroup() const;
    // Also true for controls that already stand on a plate, unless all of them belong to one group.
    bool canGroupClicked() const;
    bool canUngroup() const;
    // True if the whole selection belongs to one group.
    bool canAddToPalette() const;
    bool canAlign() const;
    bool canDistribute() const;

    // `index` is that of an aspect ratio in its menu.
    static QSizeF targetScreenSizeForIndex(int index);
    // Returns false, and selects the controls concerned, if some would lie outside the layout.
    bool validateScreenResolutionIndex(int index) const;
    // Registers one undo step.
    void screenResolutionChangeToSize(const QSizeF& size);

public slots:
    void setGrouped(QObject* sender = nullptr);
    void setUngrouped(QObject* sender = nullptr);
    // Offers the selected group in the palette.
    void createMetaObjectFromGroup(QObject* sender = nullptr);
    // See WsLiftStampBoard.
    void lift(QObject* sender = nullptr);
    void stamp(QObject* sender = nullptr);
    // Selects the next control and shows its hardware label.
    void addHardwareLabelToNextObject(QObject* sender = nullptr);
    void alignHorizontalLeft(QObject* sender = nullptr);
    void alignHorizontalRight(QObject* sender = nullptr);
    void alignHorizontalCenter(QObject* sender = nullptr);
    void alignVerticalTop(QObject* sender = nullptr);
    void alignVerticalBottom(QObject* sender = nullptr);
    void alignVerticalCenter(QObject* sender = nullptr);
    void distributeCenterHorizontally(QObject* sender = nullptr);
    void distributeCenterVertically(QObject* sender = nullptr);
    void distributeSpacingHorizontally(QObject* sender = nullptr);
    void distributeSpacingVertically(QObject* sender = nullptr);
    // The sender is an action whose tag is the index.
    void setAspectRatio(QObject* sender);

private:
    // Null outside layout mode.
    WsStandardWorkspace* workspace() const;
    template <typename... Arguments>
    void perform(void (WsStandardWorkspace::*operation)(Arguments...), Arguments... arguments);

    WsStandardWorkspaceController& m_controller;
};
