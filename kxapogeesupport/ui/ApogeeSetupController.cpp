/*
 * Builds the tabbed panel of the larger interface and handles whole setups, which can be saved to
 * a file, loaded from one, or exchanged with a song as a map. The fields need no code of their
 * own: each names a key of the settings object, and edit() ties them to it once all pages exist.
 * The buttons call the methods further down. Before the settings are stored in a song, replaced
 * from one, or left behind by closing or deleting the panel, writeLastSetting() is called.
 */
#include "kxapogeesupport/ui/ApogeeSetupController.h"

#include <QBoxLayout>
#include <QEvent>
#include <QGridLayout>
#include <QPushButton>
#include <QStandardPaths>
#include <QTabWidget>

#include "kxapogeesupport/ui/PanelFields.h"
#include "platform/base/Log.h"
#include "platform/model/values/InOneLine.h"
#include "platform/ui/Alert.h"
#include "platform/ui/FileDialogs.h"
#include "platform/ui/FilePanels.h"
#include "platform/ui/Form.h"

namespace {

// The first four of the eight inputs have a preamplifier. The number also serves as the count of
// columns in the grid of inputs.
constexpr int preAmpChannels = 4;
constexpr std::pair gainRange(10, 75);
// Levels are at or below 0, which is the full level.
constexpr std::pair levelRange(-128, 0);

QString documents() { return QStandardPaths::writableLocation(QStandardPaths::DocumentsLocation); }

}  // namespace

ApogeeSetupController::ApogeeSetupController() : ApogeePanel(tr("Apogee Setup"))
{
    auto* column = new QVBoxLayout(window());
    auto& unit = *addForm(*column, {});
    // The form shows no title, so its accessible name, which addForm() left empty, is set here.
    unit.setAccessibleName(tr("Unit"));
    // A key in place of a list of choices: the units come from the settings object, since they are
    // not known here.
    unit.popUp(tr("Unit:"), "UnitSelect", "units");
    unit.checkBox(tr("Identify by its lights"), "UnitIdentify");
    auto* tabs = new QTabWidget;
    tabs->setDocumentMode(true);
    column->addWidget(tabs, 1);
    // The tab widget takes over the page, and the page its layout, so nothing has to be deleted
    // here.
    const auto addPage = [&](const QString& title) {
        auto* page = new QWidget;
        tabs->addTab(page, title);
        return new QVBoxLayout(page);
    };
    addGeneralForms(*addPage(tr("General")));
    addInputForms(*addPage(tr("Inputs")));
    addOutputForms(*addPage(tr("Outputs")));
    auto* buttons = new QHBoxLayout;
    column->addLayout(buttons);
    addButtons(*buttons);
    // Must follow the forms and buttons, because edit() searches the window for those that exist
    // at this time.
    edit(m_settings);
}

// Covers a panel that is deleted without having been closed. The settings object still exists
// here, as members are destroyed after this body.
ApogeeSetupController::~ApogeeSetupController() { m_settings->writeLastSetting(); }

// ---- The forms -----------------------------------------------------------------------------------------------------

// The driver identifies sockets by number; these names are in the order of the numbers.
void ApogeeSetupController::addGeneralForms(QBoxLayout& page)
{
    auto& clock = *addForm(page, tr("Clock"));
    clock.popUp(tr("Source:"), "GeneralClockSelect", "clockSources");
    clock.popUp(tr("Loop Sync Master:"), "loopSyncMaster", "units").enabled("hasOneUnit");
    clock.checkBox(tr("Disable Loop Sync"), "LoopSyncDisable");

    auto& digital = *addForm(page, tr("Digital"));
    digital.popUp(tr("Optical In:"), "GeneralOpticalInFormatSelect", {{tr("ADAT"), 0}, {tr("S/PDIF"), 1}});
    digital.popUp(tr("Optical Out:"), "GeneralOpticalOutFormatSelect", {{tr("ADAT"), 0}, {tr("S/PDIF"), 1}});
    // The choices carry the numbers of the positions, not their place in the menu, and 1 is not
    // offered. If a unit is set to such a position, the menu shows the "-" that
    // ApogeePanel::edit() provides.
    digital.popUp(tr("Rate Converter:"), "GeneralSampleRateConversionSelect",
        {{tr("Off"), 0}, {tr("Coaxial In"), 2}, {tr("Optical In"), 3}, {tr("Coaxial Out"), 4}, {tr("Optical Out"), 5}});
    // The choices are positions and not rates: 4 is sent to the driver as 176400. The field is
    // enabled only while the key "convertsOutputs" is true.
    digital
        .popUp(tr("Converted to:"), "GeneralSampleRateSelect",
            {{tr("44.1 kHz"), 0}, {tr("48 kHz"), 1}, {tr("88.2 kHz"), 2}, {tr("96 kHz"), 3}, {tr("176.4 kHz"), 4},
                {tr("192 kHz"), 5}})
        .enabled("convertsOutputs");
    // Inputs and outputs share one list because they are positions of a single setting, so only
    // one of them can be chosen at a time. The side follows from the position: 5 is written to the
    // input side, 11 to the output side.
    digital.popUp(tr("UV22HR Dither:"), "GeneralDitherUV22HRSelect",
        {{tr("Off"), 0}, {tr("Inputs 1–2"), 2}, {tr("Inputs 3–4"), 3}, {tr("Inputs 5–6"), 4}, {tr("Inputs 7–8"), 5},
            {tr("Optical In 1–2"), 7}, {tr("Outputs 1–2"), 11}, {tr("Coaxial In"), 16}, {tr("Coaxial Out"), 17}});

    auto& panel = *addForm(page, tr("Front Panel"));
    panel.popUp(tr("Meters:"), "GeneralMeterDisplaySelect", {{tr("Off"), 0}, {tr("Inputs"), 2}, {tr("Outputs"), 3}});
    panel.checkBox(tr("Hold Overloads"), "GeneralHoldOverloads");
    panel.checkBox(tr("CD Mode"), "GeneralCDMode");
    page.addStretch();
}

void ApogeeSetupController::addInputForms(QBoxLayout& page)
{
    auto* grid = new QGridLayout;
    page.addLayout(grid);
    page.addStretch();
    const QList<Form::Choice> lineLevels {{tr("+4 dBu"), 0}, {tr("−10 dBV"), 1}};
    for (int channel = 0; channel < 8; ++channel) {
        auto* cell = new QVBoxLayout;
        // Two rows of four: channel 5 gets row 1 and column 1, below channel 1.
        grid->addLayout(cell, channel / preAmpChannels, channel % preAmpChannels, Qt::AlignTop);
        auto& input = *addForm(*cell, tr("Input %1").arg(channel + 1));
        const auto number = QString::number(channel);
        const auto isMicrophone = "isMicrophone" + number;
        // Inputs 5 to 8 have no preamplifier. They get these two fields, and the rest of the loop,
        // which is about microphones, is skipped.
        if (channel >= preAmpChannels) {
            input.popUp(tr("Line Level:"), "InputsAnalogGainSelectOnChannel" + number, lineLevels);
            input.checkBox(tr("Soft Limit"), "InputsAnalogSoftLimitOnChannel" + number);
            continue;
        }
        input.popUp(
            tr("Type:"), "InputsAnalogMicLineSelectOnChannel" + number, {{tr("Line"), 0}, {tr("Microphone"), 1}});
        // The "!" inverts the key: the line level can be changed while the input is not set to
        // microphone, and the fields below that use the plain key only while it is.
        input.popUp(tr("Line Level:"), "InputsAnalogGainSelectOnChannel" + number, lineLevels)
            .enabled('!' + isMicrophone);
        addLevel(input, tr("Gain:"), "InputsAnalogGainOnChannel" + number, [] {
            return gainRange;
        }).enabled(isMicrophone);
        input
            .popUp(tr("Group:"), "InputsAnalogGroupSelectOnChannel" + number,
                {{tr("None"), 0}, {"1", 1}, {"2", 2}, {"3", 3}, {"4", 4}})
            .enabled(isMicrophone);
        input.checkBox(tr("48 V"), "InputsAnalogPhantomPowerOnChannel" + number).enabled(isMicrophone);
        input.checkBox(tr("Invert Phase"), "InputsAnalogPhaseInvertOnChannel" + number).enabled(isMicrophone);
        // Not tied to the type, since it is offered for line and microphone alike.
        input.checkBox(tr("Soft Limit"), "InputsAnalogSoftLimitOnChannel" + number);
    }
}

void ApogeeSetupController::addOutputForms(QBoxLayout& page)
{
    auto& main = *addForm(page, tr("Main Output"));
    main.popUp(tr("Format:"), "OutputsMainFormatSelect",
        {{tr("Separate Channels"), 0}, {tr("Stereo"), 1}, {tr("5.1"), 2}, {tr("7.1"), 3}});
    addLevel(main, tr("Level:"), "OutputsMainLevel", [] { return levelRange; });
    for (int phones = 0; phones < 2; ++phones) {
        auto& form = *addForm(page, tr("Headphones %1").arg(phones + 1));
        // Counts from 0, unlike the title: "Headphones 2" edits "OutputsHeadphone1SourceSelect"
        // and "OutputsHeadphone1Level".
        const auto key = "OutputsHeadphone" + QString::number(phones);
        // These are positions too, which the driver numbers differently: 12, the coaxial output,
        // is written as 9. Positions 1, 6 and 11 are not offered.
        form.popUp(tr("Source:"), key + "SourceSelect",
            {{tr("Main Output"), 0}, {tr("Outputs 1–2"), 2}, {tr("Outputs 3–4"), 3}, {tr("Outputs 5–6"), 4},
                {tr("Outputs 7–8"), 5}, {tr("Optical 1–2"), 7}, {tr("Optical 3–4"), 8}, {tr("Optical 5–6"), 9},
                {tr("Optical 7–8"), 10}, {tr("Coaxial"), 12}});
        addLevel(form, tr("Level:"), key + "Level", [] { return levelRange; });
    }
    auto* columns = new QHBoxLayout;
    page.addLayout(columns);
    page.addStretch();
    // Runs twice, with 0 and 4, and makes the columns "Outputs 1–4" and "Outputs 5–8".
    for (int first = 0; first < 8; first += 4) {
        auto& levels = *addForm(*columns, tr("Outputs %1–%2").arg(first + 1).arg(first + 4));
        for (int channel = first; channel < first + 4; ++channel)
            levels.popUp(tr("Level %1:").arg(channel + 1),
                "OutputsAnalogLineGainSelectOnChannel" + QString::number(channel),
                {{tr("+4 dBu"), 0}, {tr("−10 dBV"), 1}});
    }
}

void ApogeeSetupController::addButtons(QBoxLayout& row)
{
    // Buttons added here are also found by ApogeePanel::updateEnabled(), so they are disabled
    // while no unit is connected. With `this` as the context, the connections end with the panel.
    const auto add = [&](const QString& title, auto pressed) {
        auto* button = new QPushButton(title);
        row.addWidget(button);
        connect(button, &QPushButton::clicked, this, pressed);
    };
    add(tr("Clear Overloads"), [this] { m_settings->clearOverloads(); });
    add(tr("Recall from Concert"), [this] { asRecallSetupFromSong(); });
    add(tr("Load Setup…"), [this] { asLoadSetup(); });
    add(tr("Save Setup…"), [this] { asSaveSetup(); });
}

// ---- Whole setups --------------------------------------------------------------------------------------------------

void ApogeeSetupController::showName(const QString& path)
{
    // Removes only the last suffix: "custom.live.plist" appears as "custom.live".
    window()->setWindowTitle(tr("Apogee Setup - %1").arg(QFileInfo(path).completeBaseName()));
}

void ApogeeSetupController::asSaveSetup()
{
    const auto path = askWhereToSaveFile(window(), tr("Save Setup"), documents() + "/custom", tr("Setups"), "plist");
    // An empty path means that no file was chosen; the title and the settings then stay as they
    // are.
    if (path.isEmpty())
        return;
    // saveFile() returns a description of the problem, and an empty text means success. The title
    // changes only then, so it does not name a file that could not be written.
    if (const auto problem = m_settings->saveFile(path); problem.isEmpty())
        showName(path);
    else
        Alert(Alert::Warning, tr("The setup \"%1\" could not be saved.").arg(fileNameInText(path)), problem).runModal();
}

void ApogeeSetupController::asLoadSetup()
{
    const auto path = fileDialogs::askForFile(window(), tr("Load Setup"), documents());
    if (path.isEmpty())
        return;
    // Here the result only tells whether it worked, so the explanation in the message is fixed.
    if (m_settings->loadFile(path))
        showName(path);
    else
        Alert(Alert::Warning, tr("\"%1\" is not a setup.").arg(fileNameInText(path)),
            tr("The audio interface stays as it is."))
            .runModal();
}

void ApogeeSetupController::asRecallSetupFromSong()
{
    // The callback can be unset. The button then leaves a line in the log and changes nothing.
    if (m_recall)
        m_recall();
    else
        logText("KxApogeeSupport: Invalid callback.");
}

QVariantMap ApogeeSetupController::saveApogeeSettingsIntoSong() const
{
    // Has to come before prefs(), so that the map is not taken while the last setting is still to
    // be written.
    m_settings->writeLastSetting();
    return m_settings->prefs();
}

void ApogeeSetupController::loadApogeeSettingsFromSong(const std::optional<QVariantMap>& settings)
{
    // Done before loading, so that an earlier change is not written over the settings from the
    // song.
    m_settings->writeLastSetting();
    // A song without settings loads an empty map; the call is not left out.
    m_settings->load(settings.value_or(QVariantMap()));
}

bool ApogeeSetupController::eventFilter(QObject* receiver, QEvent* event)
{
    // Has to come before the base class is called, because that emits closed(), upon which the
    // owner may dispose of the panel. The event itself is passed on in either case.
    if (receiver == window() && event->type() == QEvent::Close)
        m_settings->writeLastSetting();
    return ApogeePanel::eventFilter(receiver, event);
}
