// A button that shows an icon, and opens a grid from which the user picks another. Main thread only.
//
//     picker->popUp().dataSource = {
//         .numberOfIcons = [this] { return int(m_icons.size()); },
//         .iconAtIndex = [this](int index) { return m_icons[index]; },
//         .selectedIndex = [this] { return iconIndexOfChannel(); },
//     };
//     picker->reloadData();
//     connect(picker, &JxIconPicker::picked, this, &ChannelInspector::setIcon);
#pragma once

#include <QAbstractButton>

#include "frameworks/KxCore/ui/JxIconPickerPopUp.h"

class JxIconPicker : public QAbstractButton {
    Q_OBJECT
public:
    explicit JxIconPicker(QWidget* parent = nullptr);
    ~JxIconPicker() override;

    JxIconPickerPopUp& popUp() const { return *m_popUp; }

    // Reads the icons and the selection from the data source. Called whenever either has changed.
    void reloadData();
    Picture selectedIconImage() const { return m_popUp->selectedIconImage(); }
    void selectIconAtIndex(int index);

    const Picture& arrowImage() const { return m_arrowImage; }
    void setArrowImage(const Picture& image);

    QSize sizeHint() const override { return m_popUp->cellSize; }

    // ---- Offered: Corvina does not call these ----

    int indexOfSelectedIcon() const { return m_popUp->indexOfSelectedIcon(); }

signals:
    // Emitted when the user picks an icon, even if it was already selected.
    void picked(int index);

protected:
    bool isPoppedUp() const { return m_popUp->isVisible(); }
    void paintEvent(QPaintEvent* event) override;

private:
    JxIconPickerPopUp* m_popUp;
    Picture m_arrowImage;
};
