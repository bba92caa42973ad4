// One control of a plug-in in its form: a button, a switch, a menu, or a slider with a text field. Clearing the text
// resets the control to its default.
#pragma once

#include <QWidget>
#include <functional>

#include "pelionpro/ui/PlugInPlace.h"

class QHBoxLayout;

class PlugInControlRow : public QWidget {
    Q_OBJECT
public:
    // `place` must have an editor.
    PlugInControlRow(const PlugInPlace& place, int32_t control, const PnParamRecord& record, QWidget* parent = nullptr);

    // Updates the display if the control's position or the editor's revision has changed.
    void refresh(KxDSPEditor& editor);

private:
    QWidget* makeButton(const QString& name);
    QWidget* makeSwitch();
    QWidget* makeMenu(KxDSPEditor& editor);
    QWidget* makeSlider(QHBoxLayout& row, const QString& name, int32_t limit);
    void moveTo(int32_t position);
    // With the unit.
    QString textAt(int32_t position) const;
    // The default position for an empty text; nullopt for one that the plug-in cannot interpret.
    std::optional<int32_t> positionOfText(const QString& text) const;
    void enter(const QString& text);
    void refreshNow();

    const PlugInPlace m_place;
    const int32_t m_control;
    std::function<void(KxDSPEditor&, int32_t position)> m_show = [](KxDSPEditor&, int32_t) {};
    std::optional<std::pair<int32_t, uint32_t>> m_shown;  // position and revision
};
