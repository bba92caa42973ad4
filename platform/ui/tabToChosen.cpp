/*
 * Each toggle sets the focus policies of the whole group anew; until the first one they stay as
 * they were.
 */
#include "platform/ui/tabToChosen.h"

#include <QAbstractButton>
#include <QButtonGroup>

void tabToChosen(QButtonGroup& group)
{
    QObject::connect(&group, &QButtonGroup::idToggled, &group, [&group] {
        for (auto* button : group.buttons())
            button->setFocusPolicy(button->isChecked() ? Qt::StrongFocus : Qt::ClickFocus);
    });
}
