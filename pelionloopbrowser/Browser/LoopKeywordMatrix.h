// The keyword buttons of the loop browser. The first three of the first column are fixed: Reset, Favorites and All.
// When there is no room for all rows, a button in the last place that is seen opens a menu of those that are not. Main
// thread only.
//
//     matrix->pressed = [this](const auto& button) { search(button); };
//     matrix->setKeywords(engine.localizedKeywordsForRealKeywords(storedKeywords));
#pragma once

#include <QStringList>

#include "frameworks/KxCore/ui/DfDragMatrix.h"
#include "kxloopmanagement/loop/DfSearchEngineWrapper.h"

class LoopKeywordMatrix : public DfDragMatrix {
    Q_OBJECT
public:
    using Button = JxMovableButtonCell;

    static constexpr int columnCount = 4;
    static constexpr int rowCount = 14;
    // From the top of one row to that of the next.
    static constexpr int rowPitch = 21;

    // A keyword button's tag is its keyword's searchKeyIndexNumber(), or this while no loop could be found with it.
    static constexpr int noTag = DfLocalizedKeyword::kNone;

    explicit LoopKeywordMatrix(QWidget* parent = nullptr);

    // After a button was switched by the user.
    std::function<void(Button& button)> pressed;
    // The user wants to choose another keyword for the button.
    std::function<void(Button& button, const QPoint& position)> keywordMenuWanted;

    // Gives each button the keyword of its place, counted row by row with the fixed ones, and switches all off.
    void setKeywords(const DfSearchEngineWrapper::Keywords& keywords);
    static void setKeyword(Button& button, const DfLocalizedKeyword& keyword);
    static DfLocalizedKeyword keywordOf(const Button& button);
    QStringList keywords() const;  // as loops have them

    Button& reset() const { return *m_reset; }
    Button& favorites() const { return *m_favorites; }
    Button& all() const { return *m_all; }
    // All others, whether they are seen or not.
    std::vector<Button*> keywordButtons() const;
    std::vector<Button*> onButtons() const;
    // To be called when buttons were switched: the one for the rest is on when one of those is.
    void updateMoreButton();

protected:
    void layoutCells() override;

private:
    bool isFixed(const Button& button) const;
    void openMoreMenu();

    Button* m_reset;
    Button* m_favorites;
    Button* m_all;
    std::shared_ptr<JxButtonCell> m_more;
};
