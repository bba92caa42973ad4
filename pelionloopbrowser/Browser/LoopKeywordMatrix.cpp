/*
 * Fills a grid of 14 rows and 4 columns with toggle buttons, three of them fixed and the rest
 * carrying a keyword in title, representedObject and tag. Clicks go out through pressed, and
 * requests for another keyword through keywordMenuWanted. When the height is too small,
 * layoutCells() hides the last buttons and puts a further button in their place, whose menu clicks
 * the hidden ones. That button's state follows theirs through updateMoreButton().
 */
#include "pelionloopbrowser/Browser/LoopKeywordMatrix.h"

#include <QMenu>
#include <algorithm>

#include "frameworks/Tessel/theme.h"
#include "pelionloopbrowser/LBResourceProvider.h"

namespace {

const auto localized = &LBResourceProvider::localizedString;

void setUp(JxButtonCell& button)
{
    setUpJxButtonCell(button, JxButtonStyle::Toggle, LBImage::KeywordButton);
    button.titleFont = theme::font(9, true);
    button.leftTitleInset = button.rightTitleInset = 5;
    button.disabledAlpha = 0.25;
}

}  // namespace

LoopKeywordMatrix::LoopKeywordMatrix(QWidget* parent) : DfDragMatrix(parent)
{
    // The buttons overlap by the line around them.
    const auto cell = LBResourceProvider::shared().imageForID(LBImage::KeywordButton).size();
    // The vertical gap makes up for the image's height, so row tops stay rowPitch apart, as
    // layoutCells() assumes: an image 22 high gets a gap of 21 - 22 = -1.
    setCellSize(cell, {-1, double(rowPitch - cell.height())});
    setColumns(columnCount);
    for (int i = 0; i < rowCount * columnCount; ++i) {
        auto& button = *addButton();
        setUp(button);
        button.tag = noTag;
        button.toolTip = localized("Click to find loops by instrument, genre, and mood.");
        // The callbacks are looked up at the click, so the owner can assign them after
        // construction, but must do so before the user can click.
        button.action = [this, &button](Click) { pressed(button); };
        button.showContextMenu = [this, &button](const QPoint& position) { keywordMenuWanted(button, position); };
    }
    const auto fixed = [&](int row, const char* title, const char* toolTip, int image) {
        // Rows 0, 1 and 2 give places 0, 4 and 8, the first column of the grid.
        auto& button = *buttons()[size_t(row * columnCount)];
        button.setTitle(localized(title));
        button.toolTip = localized(toolTip);
        button.rightImageID = image;
        button.isMovable = false;
        button.showContextMenu = nullptr;
        return &button;
    };
    m_reset = fixed(0, "Reset", "Start a new search.", LBImage::KeywordReset);
    m_favorites = fixed(1, "Favorites", "Show loops marked as favorites.", LBImage::KeywordFavorites);
    m_all = fixed(2, "All", "Click to find all loops for selected Velvos.", kImage_None);

    m_more = add(std::make_shared<JxButtonCell>());
    setUp(*m_more);
    m_more->contentImageID = LBImage::MoreGlyph;
    m_more->contentOffset = {0, 1};
    m_more->accessibleName = tr("More keywords");
    m_more->action = [this](Click) { openMoreMenu(); };
    m_more->showContextMenu = [this](const QPoint&) { openMoreMenu(); };
    setAccessibleName(tr("Keywords"));
}

bool LoopKeywordMatrix::isFixed(const Button& button) const
{
    return &button == m_reset || &button == m_favorites || &button == m_all;
}

std::vector<LoopKeywordMatrix::Button*> LoopKeywordMatrix::keywordButtons() const
{
    std::vector<Button*> others;
    for (const auto& button : buttons())
        if (!isFixed(*button))
            others.push_back(button.get());
    return others;
}

std::vector<LoopKeywordMatrix::Button*> LoopKeywordMatrix::onButtons() const
{
    std::vector<Button*> on;
    for (const auto& button : buttons())
        if (button->isOn())
            on.push_back(button.get());
    return on;
}

void LoopKeywordMatrix::setKeyword(Button& button, const DfLocalizedKeyword& keyword)
{
    const bool isEmpty = keyword.keyword().empty();
    button.setTitle(isEmpty ? QString() : QString::fromStdString(keyword.localizedKeyword()));
    button.representedObject = QString::fromStdString(keyword.keyword());
    button.tag = isEmpty ? noTag : keyword.searchKeyIndexNumber();
    // A keyword that no loop has keeps its title but is disabled. A disabled button is also
    // switched off, since the user could not switch it off any more.
    button.setEnabled(button.tag != noTag);
    if (!button.isEnabled())
        button.setOn(false);
}

DfLocalizedKeyword LoopKeywordMatrix::keywordOf(const Button& button)
{
    return {button.title().toStdString(), button.representedObject.toString().toStdString(), button.tag};
}

void LoopKeywordMatrix::setKeywords(const DfSearchEngineWrapper::Keywords& keywords)
{
    abortMoveMode();
    for (size_t place = 0; place < buttons().size(); ++place) {
        auto& button = *buttons()[place];
        button.setOn(false);
        if (isFixed(button))
            continue;
        // Entries at the places of fixed buttons are skipped, not shifted: keywords[4] belongs to
        // Favorites and is dropped. A list that is too short leaves the remaining buttons blank.
        setKeyword(button, place < keywords.size() ? keywords[place] : DfLocalizedKeyword());
    }
    // The loop does not touch the enabled state of fixed buttons, so All is enabled again here in
    // case it was disabled since.
    m_all->setEnabled(true);
    updateMoreButton();
}

QStringList LoopKeywordMatrix::keywords() const
{
    QStringList keywords;
    // Fixed buttons add an empty string, which keeps each keyword at its button's place, as
    // setKeywords() expects.
    for (const auto& button : buttons())
        keywords.append(button->representedObject.toString());
    return keywords;
}

void LoopKeywordMatrix::layoutCells()
{
    DfDragMatrix::layoutCells();
    // One pixel is kept for the line below the last row. A height of 295 gives 294 / 21 = 14 rows;
    // 294 gives 13, and the button with the menu is needed. At least one row counts as visible.
    const int visibleRows = std::clamp((height() - 1) / rowPitch, 1, rowCount);
    // The last visible button gives up its place: with 13 rows that is 13 * 4 - 1 = 51, so buttons
    // 51 to 55 are hidden and listed in the menu.
    const auto displaced = size_t(visibleRows * columnCount - 1);
    const bool isMoreNeeded = visibleRows < rowCount;
    for (size_t place = 0; place < buttons().size(); ++place)
        buttons()[place]->setHidden(isMoreNeeded && place >= displaced);
    m_more->setFrame(buttons()[displaced]->frame());
    m_more->setHidden(!isMoreNeeded);
    updateMoreButton();
}

void LoopKeywordMatrix::updateMoreButton() { m_more->setOn(std::ranges::any_of(onButtons(), &Button::isHidden)); }

void LoopKeywordMatrix::openMoreMenu()
{
    updateMoreButton();  // the click has switched it
    auto* menu = new QMenu(this);
    menu->setAttribute(Qt::WA_DeleteOnClose);
    for (const auto& button : buttons()) {
        if (!button->isHidden() || button->title().isEmpty())
            continue;
        // A single ampersand would mark a shortcut letter in the menu, so it is doubled. The item
        // clicks the real button, so pressed runs just as for a visible one. The enabled state is
        // checked again because popup() does not block and the keywords may change while the menu
        // is open.
        auto* item = menu->addAction(QString(button->title()).replace('&', "&&"), this, [this, button] {
            if (button->isEnabled())
                button->click();
            updateMoreButton();
        });
        item->setCheckable(true);
        item->setChecked(button->isOn());
        item->setEnabled(button->isEnabled());
    }
    if (menu->isEmpty())
        menu->addAction(localized("not available"))->setEnabled(false);
    menu->popup(mapToGlobal(m_more->frame().bottomLeft().toPoint()));
}
