/*
 * Builds a form whose rows are tied to preferences by their keys, and passes some of these
 * preferences on to the running engine. The form writes only to UserSettings. While the pane is in
 * use, it observes the tuning and the two keys for controls, and its static callbacks bring a
 * change to the engine of the current document. Without a document, the value is just stored.
 */
#include "corvina/Source/Controllers/Preferences/WsPreferencesGlobal.h"

#include <QBoxLayout>
#include <QLabel>
#include <QPushButton>
#include <algorithm>

#include "corvina/Source/Controllers/Document/WsDocument.h"
#include "corvina/Source/Controllers/Preferences/OutputPopUp.h"
#include "corvina/Source/Controllers/WsApplication.h"
#include "corvina/Source/Engine/WsCorvinaEngine.h"
#include "corvina/Source/UI/Formatters/WsValueTransformers.h"
#include "corvina/Source/UI/Views/WsSlider.h"
#include "platform/model/application/UserSettings.h"
#include "platform/ui/Form.h"

namespace {

// Must stay within 127, because tuningChanged() passes the cents on as int8_t.
constexpr int furthestTuning = 100;  // cents up or down
constexpr const char* tuningKey = "globalTuning";

}  // namespace

WsPreferencesGlobal::WsPreferencesGlobal()
{
    auto* form = new Form;
    form->title(tr("Concerts"));
    // The numbers are what is stored. WsPreferencesController offers templates on closing only if
    // the value is not negative, which holds for all four choices.
    form->popUp(tr("When Corvina Starts:"), "StartupAction",
        {{tr("Choose a Template"), 0}, {tr("Open the Last Concert"), 1}, {tr("Perform the Last Concert"), 2},
            {tr("Perform the Last Concert in Full Screen"), 3}});
    form->checkBox(tr("Begin with the Layout When It Is Empty"), "openEmptyConcertsInLayout");
    form->checkBox(tr("Save Concerts in Less Space"), "compressConcert");

    form->title(tr("Sound"));
    addTuning(*form);
    form->field(tr("Metronome Output:"), "metronomeOutputIndex", new OutputPopUp("metronomeOutputIndex"),
        [](const QVariant&) {});  // the form reads the preference itself
    form->number(tr("Former Patch May Fade After:"), "fadeOutInactivePatches",
        {.maximum = 3600, .decimals = 1, .unit = tr(" s")});
    form->checkBox(tr("Mute While Tuning"), "BypassWhileTuning");

    form->title(tr("Screen Controls"));
    form->popUp(tr("Hardware Behavior:"), "ControllerBehavior", {{tr("Jump"), 1}, {tr("Pick Up"), 2}, {tr("Relative"), 3}});
    form->popUp(tr("On Patch Change:"), "PatchChangeBehavior",
        {{tr("Keep Current Value"), 1}, {tr("Reset to Saved Value"), 2}, {tr("Match Hardware"), 3}});
    form->setObject(&UserSettings::standard());

    auto* warnings = new QPushButton(tr("Show All Warnings Again"));
    // Buttons in a QDialog are auto-default, so Return in a field could otherwise click this one.
    warnings->setAutoDefault(false);
    connect(warnings, &QPushButton::clicked, this, &WsPreferencesGlobal::showAlerts);
    auto* layout = new QVBoxLayout(this);
    layout->addWidget(form);
    layout->addWidget(warnings, 0, Qt::AlignRight);
}

void WsPreferencesGlobal::addTuning(Form& form)
{
    auto* slider = new WsSlider;
    slider->setRange(-furthestTuning, furthestTuning);
    slider->setDefaultValue(0);
    slider->setAccessibleName(tr("Tuning"));
    auto* hertz = new QLabel;
    auto* field = new QWidget;
    auto* row = new QHBoxLayout(field);
    row->setContentsMargins({});
    row->addWidget(slider, 1);
    row->addWidget(hertz);
    // The slider writes only the preference. The engine hears of it through the observation made
    // in awakeFromNib().
    connect(slider, &QSlider::valueChanged, &form, [&form](int cents) { form.write(tuningKey, cents); });
    form.field(tr("Tuning:"), tuningKey, field,
            [slider, hertz](const QVariant& value) {
                const int cents = value.toInt();
                // QSlider emits valueChanged only if the value differs, so showing a value that
                // the slider itself has written does not start a loop.
                slider->setValue(cents);
                hertz->setText(
                    tr("A = %1 Hz").arg(WsCentToHertzTransformer::transformedValue(cents).toDouble(), 0, 'f', 1));
                // The slider's own value is in cents, so the description gives screen readers the
                // frequency that the label shows.
                slider->setAccessibleDescription(hertz->text());
            })
        .toolTip(tr("Tunes the sounds of OVT24. LV2 instruments have a tuning of their own, in their windows."));
}

void WsPreferencesGlobal::awakeFromNib()
{
    auto& settings = UserSettings::standard();
    // awakeFromNib() can run twice without removeFromWindow() in between. Clearing first avoids
    // double observers.
    m_observations.clear();
    m_observations.push_back(settings.observe(tuningKey, [](const auto&) { tuningChanged(); }));
    for (const char* key : {"ControllerBehavior", "PatchChangeBehavior"})
        m_observations.push_back(settings.observe(key, [](const auto&) { controllerBehaviorChanged(); }));
}

void WsPreferencesGlobal::tuningChanged()
{
    // The preference may hold a number that the slider cannot produce. A stored 200 becomes 100
    // here, while a bare cast to int8_t would turn it into -56.
    const int cents = std::clamp(UserSettings::standard().intForKey(tuningKey), -furthestTuning, furthestTuning);
    if (const auto* document = WsApplication::currentDocument())
        document->corvinaEngine()->corvinaConfiguration().setGlobalTuning(int8_t(cents));
}

// Applies the new preference at once.
void WsPreferencesGlobal::controllerBehaviorChanged()
{
    if (const auto* document = WsApplication::currentDocument()) {
        document->corvinaEngine()->reconfigureNodes();
        document->corvinaEngine()->updatePelionConfiguration(WsCorvinaConfiguration::Ordinary);
    }
}

void WsPreferencesGlobal::showAlerts()
{
    auto& settings = UserSettings::standard();
    // Removing every key with the prefix needs no list of the alerts that exist.
    for (const auto& key : settings.keysWithPrefix("dontWarnAgain_"))
        settings.remove(key);
}
