#include <QFormLayout>
#include <QLabel>
#include <QPushButton>

#include "corvina/Offered/UI/WsAnimatingSplitView.h"
#include "corvina/Offered/UI/WsIconImageWell.h"
#include "corvina/Source/Foundation/WsColorSource.h"
#include "corvina/Source/Models/WsPreferences.h"
#include "corvina/Source/UI/Formatters/WsExtProgramChangeFormatter.h"
#include "corvina/Source/UI/Formatters/WsTimeSigFormatter.h"
#include "corvina/Source/UI/Menus/WsColorPopUp.h"
#include "corvina/Source/UI/Transitions/WsTransitionController.h"
#include "corvina/Source/UI/Views/WsIconPicker.h"
#include "corvina/Source/UI/Views/WsInstantZoomificationButton.h"
#include "corvina/Source/UI/Views/WsLearnButton.h"
#include "corvina/Source/UI/Views/WsSlider.h"
#include "corvina/tools/galleryPages.h"

namespace {

QWidget* colorPopUp(int type)
{
    auto* popUp = new WsColorPopUp(type);
    popUp->showColor(WsColorSource::defaultColorForType(type));
    return popUp;
}

QWidget* learnButton(bool isLearning)
{
    auto* button = new WsLearnButton;
    button->setPulsating(isLearning);
    return button;
}

QWidget* iconPicker()
{
    auto* picker = new WsIconPicker;
    picker->popUp().dataSource = {
        .numberOfIcons = [] { return int(WsPreferences::icons().size()); },
        .iconAtIndex = &WsPreferences::iconAtIndex,
    };
    picker->reloadData();
    picker->selectIconAtIndex(1);
    return new WsIconImageWell(picker);
}

QWidget* zoomButton()
{
    auto* button = new WsInstantZoomificationButton(true);
    button->setCheckable(true);
    QObject::connect(button, &QToolButton::toggled, button, [button](bool isOn) { button->resetImage(!isOn); });
    return button;
}

QWidget* pushButton(const QString& title, const std::function<void()>& action)
{
    auto* button = new QPushButton(title);
    QObject::connect(button, &QPushButton::clicked, action);
    return button;
}

}  // namespace

QWidget* controlsPage()
{
    auto* page = new WsAnimatingSplitView(Qt::Horizontal);
    auto* controls = new QWidget;
    auto* side = new QLabel("A pane that collapses");
    side->setAlignment(Qt::AlignCenter);
    side->setFrameShape(QFrame::Box);
    page->setPanes(controls, side);

    auto* form = new QFormLayout(controls);
    form->setFieldGrowthPolicy(QFormLayout::FieldsStayAtSizeHint);
    form->addRow("Control color:", colorPopUp(WsColorSource::objectColors));
    form->addRow("Channel color:", colorPopUp(WsColorSource::channelColors));
    form->addRow("Label color:", colorPopUp(WsColorSource::labelColors));
    form->addRow("Learn button:", learnButton(false));
    form->addRow("While it learns:", learnButton(true));
    form->addRow("Icon:", iconPicker());
    form->addRow("Slider with a default:", new WsSlider);
    form->addRow("Beats:", new Scrubber(WsTimeSigFormatter::range()));
    form->addRow("Program change:", new Scrubber(WsExtProgramChangeFormatter::range()));
    form->addRow("Zoom:", zoomButton());
    form->addRow("Split view:",
        pushButton("Collapse or Expand", [=] { page->collapseViewAtIndex(!page->isSubviewCollapsed(side), 1, {}); }));
    form->addRow("Transition:", pushButton("Fade", [=] {
        auto& transition = WsTransitionController::sharedInstanceWithWindow(page->window());
        transition.show();
        page->collapseViewAtIndex(!page->isSubviewCollapsed(side), 1, {.animate = false});
        transition.fadeOut();
    }));
    return page;
}
