/*
 * Builds the widgets for the plug-in of one slot and keeps them in step with it. The constructor
 * asks the plug-in what it offers and adds only the parts that it needs; refresh() then reads the
 * present state into them. A chosen instrument or file leaves as a signal, whose receiver does the
 * loading, and the form afterwards shows what the plug-in reports. An instrument made from audio
 * files is listed first and then takes the same way as one chosen from the menu.
 */
#include "pelionpro/ui/PlugInForm.h"

#include <QCheckBox>
#include <QComboBox>
#include <QFormLayout>
#include <QGroupBox>
#include <QKeyEvent>
#include <QLabel>
#include <QListWidget>
#include <QMouseEvent>
#include <QPushButton>
#include <QScreen>
#include <QScrollArea>
#include <QScrollBar>

#include "frameworks/KxCore/ui/ProgressBarManager.h"
#include "pelionpro/ui/AudioFileProblem.h"
#include "pelionpro/ui/PlugInControlRow.h"
#include "pelionpro/ui/PlugInCurveView.h"
#include "platform/base/Folders.h"
#include "platform/base/HangingDisks.h"
#include "platform/model/application/UserSettings.h"
#include "platform/model/files/LinkedFolders.h"
#include "platform/model/values/NameCollator.h"
#include "platform/model/values/NoteFormatter.h"
#include "platform/ui/Alert.h"
#include "platform/ui/FileDialogs.h"
#include "platform/ui/scrollPast.h"

namespace {

// Counts the controls of all groups together: 32 still make a grid, 33 make pages.
constexpr size_t mostControlsAtOnce = 32;
constexpr int groupsInARow = 3;
constexpr const char* lastSoundFolderKey = "LastPlugInFileFolder";

// For a button, which would take "&" for the mark of a key.
void showFile(QPushButton& button, const std::string& path)
{
    const auto name =
        path.empty() ? PlugInForm::tr("Choose a File…") : QFileInfo(QString::fromStdString(path)).fileName();
    // The description keeps the plain name for this comparison, as the button's text has its "&"
    // doubled. Repeated calls from refresh() thus change nothing.
    if (button.accessibleDescription() == name)
        return;
    button.setText(QString(name).replace('&', "&&"));
    button.setAccessibleDescription(name);  // its accessible name tells what the file is for
}

// Where the plug-in's file is, or the last one that was chosen for any plug-in. Users keep none among the program's
// own.
QString folderOfFile(const PlugInPlace& place, size_t index)
{
    const auto files = place.call(PnPlugInFiles);
    // The plug-in may have changed since the button was made, so the index can be past the end.
    const auto file = index < files.size() ? files[index].path : std::string();
    return !file.empty() && isThere(file) && !isOfInstallation(file) ? QFileInfo(QString::fromStdString(file)).path()
                                                                     : lastSoundFolder();
}

// As high as its contents. If the screen has no room for them, it scrolls.
class FullSizeScrollArea : public QScrollArea {
public:
    explicit FullSizeScrollArea(QWidget* contents)
    {
        setWidget(contents);
        setWidgetResizable(true);
        setFrameShape(QFrame::NoFrame);
        setFocusPolicy(Qt::NoFocus);
        setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    }
    // Qt limits its own hint for a scroll area, which would make large contents scroll even where
    // the screen has room.
    QSize sizeHint() const override { return widget()->sizeHint(); }
    QSize minimumSizeHint() const override
    {
        constexpr int restOfWindow = 200;
        const auto contents = widget()->minimumSizeHint();
        const int room = screen()->availableSize().height() - restOfWindow;
        // Horizontal scrolling is off, so the width must include the vertical bar, or the bar
        // would take its room from the contents. With 1040 pixels available, contents of 1200 get
        // a height of 840 and scroll.
        return {contents.width() + verticalScrollBar()->sizeHint().width(), std::min(contents.height(), room)};
    }
};

// Qt's own box and list take Space, though it does nothing there. This way it reaches the window, and plays the music.
template <typename Widget>
class LeavingSpace : public Widget {
public:
    using Widget::Widget;

protected:
    bool event(QEvent* event) override
    {
        const bool isKey = event->type() == QEvent::KeyPress || event->type() == QEvent::KeyRelease;
        if (!isKey || static_cast<QKeyEvent*>(event)->key() != Qt::Key_Space)
            return Widget::event(event);
        // Returning here keeps the key from the widget itself; ignoring the event makes Qt offer
        // it to the parent next.
        event->ignore();
        return true;
    }
};

// The name of a control, which also works as a part of its switch.
class ControlName : public QLabel {
public:
    // The row must already have its widgets, as the switch is looked up only here. It is null for
    // a row without a check box, and a click on the name then does nothing.
    ControlName(const QString& name, PlugInControlRow& row) : QLabel(name), m_switch(row.findChild<QCheckBox*>())
    {
        setBuddy(&row);
    }

protected:
    void mousePressEvent(QMouseEvent* event) override { event->setAccepted(m_switch); }
    void mouseReleaseEvent(QMouseEvent* event) override
    {
        // As with a button, the user can still change their mind by moving the pointer off the
        // name before releasing.
        if (m_switch && event->button() == Qt::LeftButton && rect().contains(event->position().toPoint()))
            m_switch->click();
    }

private:
    QCheckBox* const m_switch;
};

}  // namespace

QString lastSoundFolder()
{
    const auto folder = UserSettings::standard().stringForKey(lastSoundFolderKey);
    return isThere(folder.toStdString()) ? folder : QString();
}

void rememberFolderOfSound(const QString& path)
{
    UserSettings::standard().setValue(QFileInfo(path).path(), lastSoundFolderKey);
}

PlugInForm::PlugInForm(const PlugInPlace& place, QWidget* parent) : QWidget(parent), m_place(place)
{
    auto* column = new QVBoxLayout(this);
    column->setContentsMargins({});
    // Which parts the form has is decided once, here. Later calls of refresh() only update those
    // that exist.
    if (!place.call(PnPlugInCurve, 0).empty())
        column->addWidget(m_curve = new PlugInCurveView, 1);
    if (place.call(PnPlugInTakesInstruments))
        column->addLayout(makeInstrumentChooser());

    if (const auto files = place.call(PnPlugInFiles); !files.empty())
        column->addLayout(makeFileChoosers(files));

    // Must come after the instrument menu is made, as groups() leaves out the controls that select
    // the instrument only if m_instruments is set.
    auto all = groups();
    size_t numControls = 0;
    for (const auto& group : all)
        numControls += group.controls.size();
    if (numControls > mostControlsAtOnce)
        column->addLayout(makePages(std::move(all)), 1);
    else
        column->addWidget(makeGrid(all), 1);
    refresh();
}

void PlugInForm::refresh()
{
    // Fetched anew on each call, as the plug-in may have gone since. Without one, the form keeps
    // its last display.
    KxDSPEditor* editor = m_place.editor();
    if (!editor)
        return;
    for (auto* row : m_rows)
        row->refresh(*editor);
    if (m_curve)
        m_curve->setPoints(m_place.call(PnPlugInCurve, 0));
    if (m_instruments)
        showInstrument();
    if (m_playedBack) {
        // The button shows the first file in use, or the invitation to choose one if there is
        // none. The other buttons change only when the user chooses a file.
        const auto files = m_place.call(PnPlugInUsedFiles);
        showFile(*m_playedBack, files.empty() ? std::string() : files.front());
    }
}

// ---- Controls

// For samplers, omits the first control and momentary controls, which select the instrument: the form has a menu for
// that.
std::vector<PlugInForm::Group> PlugInForm::groups() const
{
    std::vector<Group> groups;
    // Control numbers start at 1, so the count itself is the last one.
    for (int32_t control = 1; control <= m_place.call(PnPlugInParamCount); ++control) {
        const auto record = m_place.call(PnPlugInParamRecord, control);
        if (!record || record->limit <= 0 || (record->flags & ControlFlag::Hidden)
            || (m_instruments && (control == 1 || (record->flags & ControlFlag::Momentary))))
            continue;
        // The path "EQ:Low" becomes the group "EQ / Low". Groups keep the order in which their
        // paths first appear, and a path that returns later joins its earlier group: the paths A,
        // B, A give A with two controls, then B.
        const auto name = QString::fromStdString(record->path).replace(':', " / ");
        auto group = std::ranges::find(groups, name, &Group::name);
        if (group == groups.end())
            group = groups.insert(group, {name, {}});
        group->controls.emplace_back(control, *record);
    }
    return groups;
}

QWidget* PlugInForm::makeGroup(const Group& group)
{
    auto* box = new LeavingSpace<QGroupBox>(group.name);
    auto* form = new QFormLayout(box);
    for (const auto& [control, record] : group.controls) {
        auto label = QString::fromStdString(record.name);
        // In the group "Filter", "Filter Cutoff" is shortened to "Cutoff". The space in the
        // comparison leaves a name such as "Filters" whole.
        if (label.startsWith(group.name + ' '))
            label.remove(0, group.name.size() + 1);
        // The box owns the row through its layout; m_rows only points to it, for refresh().
        auto* row = m_rows.emplace_back(new PlugInControlRow(m_place, control, record));
        form->addRow(new ControlName(label, *row), row);
    }
    return box;
}

QWidget* PlugInForm::makeGrid(const std::vector<Group>& groups)
{
    auto* page = new QWidget;
    auto* grid = new QGridLayout(page);
    grid->setContentsMargins({});
    for (int index = 0; const auto& group : groups) {
        // Fills the grid row by row: the fifth group, with index 4, goes to row 1, column 1.
        grid->addWidget(makeGroup(group), index / groupsInARow, index % groupsInARow);
        ++index;
    }
    return new FullSizeScrollArea(page);
}

// Only creates widgets for the selected group.
QLayout* PlugInForm::makePages(std::vector<Group> groups)
{
    auto* list = new LeavingSpace<QListWidget>;
    list->setAccessibleName(tr("Groups"));
    list->setFixedWidth(140);
    // The hidden list still has its selection, which is what builds the page.
    if (groups.size() == 1)
        list->hide();
    for (const auto& group : groups)
        list->addItem(group.name.isEmpty() ? tr("Other") : group.name);
    auto* page = new QScrollArea;
    page->setWidgetResizable(true);
    page->setFrameShape(QFrame::NoFrame);
    page->setMinimumSize(440, 400);
    // The lambda keeps the groups, as it needs them at each later selection. It builds nothing
    // without a plug-in, because the control rows need an editor.
    connect(list, &QListWidget::currentRowChanged, this, [this, page, groups = std::move(groups)](int row) {
        if (row < 0 || !m_place.editor())
            return;
        // setWidget() deletes the previous box together with its rows, so m_rows must forget them.
        // This has to happen before makeGroup(), which adds the new ones.
        m_rows.clear();
        page->setWidget(makeGroup(groups[size_t(row)]));
    });
    // Builds the first page through the signal, so it must follow the connection and the filling
    // of the list.
    list->setCurrentRow(0);

    auto* row = new QHBoxLayout;
    row->addWidget(list);
    row->addWidget(page, 1);
    return row;
}

// ---- Files

// Each button shows the name of its file. Playback can refuse a file, and gets others from settings: see refresh().
QLayout* PlugInForm::makeFileChoosers(const std::vector<PnPlugInFile>& files)
{
    auto* form = new QFormLayout;
    // The index is the file's position in the plug-in's list. It goes out with fileChosen(), so
    // every file counts, in the given order.
    for (int32_t index = 0; const auto& file : files) {
        const auto name = file.name.empty() ? tr("File") : QString::fromStdString(file.name);
        auto* button = new QPushButton;
        button->setAccessibleName(name);
        showFile(*button, file.path);
        if (file.isPlayedBack)
            m_playedBack = button;
        form->addRow(name, button);
        // Captures copies, as the loop's variables are gone by the time of a click.
        connect(button, &QPushButton::clicked, this, [=, this] {
            auto* dialog = new QFileDialog(this, name, fileDialogs::startOf(folderOfFile(m_place, size_t(index))),
                file.isPlayedBack ? audioFileFilter() : QString());
            dialog->setFileMode(QFileDialog::ExistingFile);
            connect(dialog, &QFileDialog::fileSelected, button, [=, this](const QString& path) {
                rememberFolderOfSound(path);
                emit fileChosen(index, path);
                showFile(*button, path.toStdString());
                // Comes last, so that for a file that is played back the name in use replaces the
                // chosen one, in case the plug-in has refused it.
                refresh();
            });
            fileDialogs::open(dialog);
        });
        ++index;
    }
    return form;
}

// ---- Instruments

QLayout* PlugInForm::makeInstrumentChooser()
{
    m_instruments = new QComboBox;
    scrollPast(*m_instruments);
    m_instruments->setAccessibleName(tr("Instrument"));
    m_instruments->setPlaceholderText(tr("No Instrument"));
    listInstruments();
    // Qt emits this signal only for a choice by the user. showInstrument() can therefore select an
    // entry without loading anything.
    connect(m_instruments, &QComboBox::activated, this,
        [this] { playInstrument(m_instruments->currentData().toString()); });
    auto* make = new QPushButton(tr("New…"));
    make->setAccessibleName(make->text());
    make->setToolTip(tr("Make an instrument of sounds of your own"));
    connect(make, &QPushButton::clicked, this, &PlugInForm::askForAudioFiles);

    auto* row = new QHBoxLayout;
    row->addWidget(m_instruments, 1);
    row->addWidget(make);
    return row;
}

void PlugInForm::listInstruments()
{
    m_instruments->clear();
    // Clearing the menu has lost the selection, so the next showInstrument() must look for the
    // entry again even if the plug-in's path is the same.
    m_shownInstrument.reset();
    const int32_t sampler = m_place.call(PnInsertGet).value_or(PnInsert()).plugIn;
    for (const auto& path : PnSamplerInstrumentPaths(sampler, m_place.document)) {
        const auto file = QString::fromStdString(path);
        // Files for which there is no place to read from stay out of the menu. The place, not the
        // listed path, becomes the key of the entry, so showInstrument() has to convert the
        // plug-in's path in the same way before it searches.
        if (const auto place = placeToRead(file); !place.isEmpty())
            addInstrument(QFileInfo(file), place);
    }
}

// Of two instruments with the same name, the second one also has that of its project.
void PlugInForm::addInstrument(const QFileInfo& file, const QString& key)
{
    const auto name = file.completeBaseName();
    // The project is the folder above the one that holds the file: for "Demo/Instruments/Pad.x", a
    // second "Pad" is listed as "Pad (Demo)".
    const auto project = QFileInfo(file.path()).dir().dirName();
    m_instruments->addItem(m_instruments->findText(name) < 0 ? name : QString("%1 (%2)").arg(name, project), key);
}

// Adds the instrument to the menu if it is from another folder, such as a concert's own.
void PlugInForm::showInstrument()
{
    const auto path = m_place.call(PnPlugInInstrumentPath);
    // After a reset, m_shownInstrument is nullopt, which differs from every path, even an empty
    // one. The menu is then updated in any case.
    if (std::exchange(m_shownInstrument, path) == path)
        return;
    const QFileInfo file(QString::fromStdString(path));
    const auto place = placeToRead(file.filePath());
    // A file without a place to read from is still what the plug-in reports, so it is listed under
    // its own path.
    const auto key = place.isEmpty() ? file.filePath() : place;
    if (!path.empty() && m_instruments->findData(key) < 0)
        addInstrument(file, key);
    // If the key is not in the menu, the index is -1, and the menu shows its placeholder.
    m_instruments->setCurrentIndex(m_instruments->findData(key));
}

void PlugInForm::playInstrument(const QString& path)
{
    emit instrumentChosen(path);
    // The menu already shows the user's choice. If it was not loaded, the plug-in's path is still
    // the old one, and without the reset showInstrument() would see no change and leave the wrong
    // name there.
    m_shownInstrument.reset();
    showInstrument();
}

void PlugInForm::askForAudioFiles()
{
    auto* dialog =
        new QFileDialog(this, tr("Choose the Sounds of a New Instrument"), fileDialogs::startOf(), audioFileFilter());
    dialog->setFileMode(QFileDialog::ExistingFiles);
    connect(dialog, &QFileDialog::filesSelected, this, &PlugInForm::makeInstrument);
    fileDialogs::open(dialog);
}

void PlugInForm::makeInstrument(const QStringList& audioFiles)
{
    // The slot may have been emptied while the dialog was open, and other callers may have a form
    // without an instrument menu.
    const auto insert = m_place.call(PnInsertGet);
    if (!insert || !m_instruments || audioFiles.isEmpty())
        return;
    // Sounds without a key get theirs in this order. That of the dialog depends on how the user has selected them.
    auto sorted = audioFiles;
    // Compares the file names without their folders, so sounds from several folders are mixed into
    // one order.
    std::ranges::sort(sorted, nameCollator(), [](const QString& path) { return QFileInfo(path).fileName(); });
    std::vector<std::string> paths;
    for (const auto& file : sorted)
        paths.push_back(file.toStdString());
    auto& bars = ProgressBarManager::sharedManager();
    const auto bar = bars.createProgressBar(ProgressBarManager::Shown::WhenItTakesLong);
    bars.setMaxValueForProgressBar(double(paths.size()), bar);
    bars.setLabelForProgressBarUpdateWindow(tr("Making the instrument..."), bar, false);
    // Refers to local variables, so it may only be used during the call below. Returns false once
    // the user has stopped the progress bar.
    const auto goesOn = [&](size_t done) {
        bars.setProgressForProgressBarUpdateWindow(double(done), bar, true);
        return !bars.isProgressBarAborted(bar);
    };
    const auto made = PnSamplerMakeInstrument(
        insert->plugIn, paths, NoteFormatter::lowestOctave(), goesOn, m_place.call(PnPlugInInstrumentPath));
    // Removed before the first return, so that the bar does not stay after a cancellation.
    bars.removeProgressBar(bar);
    if (made.isCancelled)
        return;
    if (!made.path.empty()) {
        // Reads the list again first, so that the new instrument is already in the menu when
        // playInstrument() selects it.
        listInstruments();
        playInstrument(QString::fromStdString(made.path));
    }

    // Files with the same problem share one line, and the map sorts these lines by their reason.
    // They are reported even if an instrument was made from the other files.
    QMap<QString, QStringList> unreadable;  // by reason
    for (const auto& file : made.unreadableFiles) {
        const auto path = QString::fromStdString(file);
        unreadable[audioFileProblem(path, AudioFilePlayer::Sampler)] << QFileInfo(path).fileName();
        // What remains are the files without a problem, which are the only ones that the warnings
        // below should concern.
        sorted.removeOne(path);
    }
    QStringList messages;
    for (const auto& [problem, files] : unreadable.asKeyValueRange())
        messages << shortList(files, 5).join(", ") + ": " + problem;
    if (made.path.empty())
        messages << tr("No instrument was saved.");
    for (const auto& warning : {neededDisks(sorted), filesInTemporaryFolders(sorted)})
        if (!warning.isEmpty())
            messages << warning;
    // Everything goes into one signal, one message to a line, so the receiver is called only once.
    if (!messages.isEmpty())
        emit failed(messages.join('\n'));
}
