/*
 * Creates and arranges the controls of a loop browser, without reacting to them. The constructor
 * makes the widgets, puts the keyword pages above the results in a splitter and places a row of
 * controls above and below it; the widgets get their parents as they are placed. Several numbers
 * form a contract with LBLoopBrowserController: the item data of the pop-ups, the order of the
 * view buttons and the order of the keyword pages.
 */
#include "pelionloopbrowser/Browser/LoopBrowserView.h"

#include <QComboBox>
#include <QLabel>
#include <QLineEdit>
#include <QStackedWidget>
#include <QVBoxLayout>

#include "frameworks/Tessel/SegmentedControl.h"
#include "frameworks/Tessel/theme.h"
#include "pelionloopbrowser/Browser/DfProBrowser.h"
#include "pelionloopbrowser/Browser/DfProSETableView.h"
#include "pelionloopbrowser/Browser/DfProSlider.h"
#include "pelionloopbrowser/Browser/LBLoopBrowserController.h"
#include "pelionloopbrowser/Browser/LBProSplitView.h"
#include "pelionloopbrowser/Browser/LoopKeywordMatrix.h"
#include "pelionloopbrowser/LBPelionFunctions.h"
#include "pelionloopbrowser/LBResourceProvider.h"
#include "platform/midi/NoteNames.h"

namespace {

const auto localized = &LBResourceProvider::localizedString;
constexpr int margin = 6;

struct Item {
    const char* title;
    int data;
};

QComboBox* popUp(const QString& accessibleName, std::initializer_list<Item> items)
{
    auto* box = new QComboBox;
    for (const auto& [title, data] : items)
        box->addItem(localized(title), data);
    box->setAccessibleName(accessibleName);
    box->setToolTip(accessibleName);
    box->setFont(theme::font(11));
    box->setFocusPolicy(Qt::TabFocus);  // after a click, the list of loops keeps the focus
    return box;
}

// One of the speaker symbols next to the volume slider.
QLabel* speaker(JxState state)
{
    auto* label = new QLabel;
    const auto image = LBResourceProvider::shared().imageForIDAndState(LBImage::VolumeButton, state);
    label->setPixmap(image.icon().pixmap(image.size()));
    return label;
}

}  // namespace

// Members are initialized in the order of their declaration, so `results` exists before the table
// takes a reference to it.
LoopBrowserView::LoopBrowserView(QWidget* parent)
    : DfDropView(parent),
      modes(new SegmentedControl),
      libraries(popUp(tr("Libraries"), {})),
      scale(popUp(tr("Scale"), {{"Any Scale", 0}, {"Minor", 1}, {"Major", 2}, {"Neither", 3}, {"Good for Both", 4}})),
      signature(popUp(tr("Time signature"),
          {{"Any Signature", 9}, {"2/2", 0}, {"2/4", 1}, {"3/4", 2}, {"4/4", 3}, {"5/4", 4}, {"6/8", 5}, {"7/8", 6},
              {"9/8", 7}, {"12/8", 8}})),
      split(new LBProSplitView),
      keywords(new QStackedWidget),
      matrix(new LoopKeywordMatrix),
      browser(new DfProBrowser),
      table(new DfProSETableView(results)),
      playKey(popUp(tr("Key in which loops are played"),
          {{"Project Key", LBPrelistenKey::Project}, {"Original Key", LBPrelistenKey::Original}})),
      volume(new DfProSlider),
      searchField(new QLineEdit),
      itemCount(new QLabel)
{
    // Notes follow the two special keys, with data from 0 up. The LBPrelistenKey values must lie
    // outside that range, as updateChangeKeyEnabled() looks an item up by its data.
    for (int key = 0; key < std::ssize(midi::noteNames); ++key)
        playKey->addItem(localized(midi::noteNames[size_t(key)]), key);
    table->setAccessibleName(tr("Loops"));
    volume->setAccessibleName(tr("Preview volume"));
    searchField->setAccessibleName(tr("Search"));
    searchField->setPlaceholderText(tr("Search"));
    searchField->setClearButtonEnabled(true);
    searchField->setFont(theme::font(11));
    itemCount->setFont(theme::font(11));

    // The controller switches pages by number: 0 is the buttons, 1 the columns.
    keywords->addWidget(matrix);
    keywords->addWidget(browser);
    // Ignored lets the splitter make the keywords lower than the pages would ask for, down to two
    // rows of buttons.
    keywords->setSizePolicy(QSizePolicy::Preferred, QSizePolicy::Ignored);
    // The keywords must be added first, as LBProSplitView takes part 0 for them.
    split->addWidget(keywords);
    split->addWidget(table);
    table->setMinimumHeight(LBProSplitView::minimumTableHeight);

    auto* layout = new QVBoxLayout(this);
    layout->setContentsMargins(0, margin, 0, margin);
    layout->setSpacing(margin);
    layout->addLayout(searchRow());
    layout->addWidget(split, 1);
    layout->addLayout(listeningRow());
    setMinimumWidth(matrix->sizeHint().width());

    // Comes after the layouts are filled, since setTabOrder() needs widgets in the same window.
    // The matrix and the browser both take part; the hidden one is skipped.
    QWidget* const order[] = {modes, libraries, searchField, scale, signature, matrix, browser, table, playKey, volume};
    for (size_t i = 1; i < std::size(order); ++i)
        setTabOrder(order[i - 1], order[i]);
}

// Defined here, where LBLoopBrowserController is a complete type, as its deletion requires. The
// controller is the last member, so it goes before `results` and while the child widgets still
// exist.
LoopBrowserView::~LoopBrowserView() = default;

QLayout* LoopBrowserView::searchRow()
{
    // In the order of buttonTags in LBLoopBrowserController.cpp, which turns the number of the
    // clicked segment into a view. The texts are marked for translation here and translated by
    // tr() below.
    constexpr struct {
        int image;
        const char* toolTip;
    } buttons[] = {
        {LBImage::ButtonViewGlyph, QT_TR_NOOP("Keyword buttons")},
        {LBImage::SecondButtonViewGlyph, QT_TR_NOOP("Second set of keyword buttons")},
        {LBImage::ColumnViewGlyph, QT_TR_NOOP("Keywords in columns")},
    };
    modes->setSegmentCount(int(std::size(buttons)));
    modes->setTracking(SegmentedControl::Tracking::SelectOne);
    modes->setAccessibleName(tr("View"));
    for (int i = 0; i < modes->segmentCount(); ++i) {
        modes->segment(i).setImage(LBResourceProvider::shared().imageForID(buttons[i].image));
        modes->segment(i).toolTip = tr(buttons[i].toolTip);
    }
    auto* ways = new QHBoxLayout;
    ways->setContentsMargins(margin, 0, margin, 0);
    ways->addWidget(modes);
    ways->addWidget(libraries, 1);
    auto* filters = new QHBoxLayout;
    filters->setContentsMargins(margin, 0, margin, 0);
    filters->addWidget(searchField, 1);
    filters->addWidget(scale);
    filters->addWidget(signature);
    auto* rows = new QVBoxLayout;
    rows->setSpacing(margin);
    rows->addLayout(ways);
    rows->addLayout(filters);
    return rows;
}

QLayout* LoopBrowserView::listeningRow()
{
    auto* row = new QHBoxLayout;
    row->setContentsMargins(margin, 0, margin, 0);
    row->addWidget(playKey);
    row->addWidget(speaker(JxState::Off));
    row->addWidget(volume, 1);
    row->addWidget(speaker(JxState::OffPressed));
    row->addWidget(itemCount);
    return row;
}

void LoopBrowserView::setLoopBrowserController(std::unique_ptr<LBLoopBrowserController> controller)
{
    // Deletes a former controller and stores the new one; calling setupSearchEngineController() is
    // left to the caller.
    m_controller = std::move(controller);
}
