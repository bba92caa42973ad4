// The keyword buttons of the loop browser. The first three of the first column are fixed: Reset, Favorites and All. If
// there is not enough room for all rows, the last visible button opens a menu with the hidden ones. Main thread only.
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
    // Distance between the tops of two rows.
    static constexpr int rowPitch = 21;

    // The tag of a keyword button is its keyword's searchKeyIndexNumber(), or this value if no loop has the keyword.
    static constexpr int noTag = DfLocalizedKeyword::kNone;

    explicit LoopKeywordMatrix(QWidget* parent = nullptr);

    // After a button was switched by the user.
    std::function<void(Button& button)> pressed;
    // The user wants to choose another keyword for the button.
    std::function<void(Button& button, const QPoint& position)> keywordMenuWanted;

    // Assigns the keywords to the buttons, row by row including the fixed ones, and switches all buttons off.
    void setKeywords(const DfSearchEngineWrapper::Keywords& keywords);
    static void setKeyword(Button& button, const DfLocalizedKeyword& keyword);
    static DfLocalizedKeyword keywordOf(const Button& button);
    QStringList keywords() const;  // untranslated, as in loop files

    Button& reset() const { return *m_reset; }
    Button& favorites() const { return *m_favorites; }
    Button& all() const { return *m_all; }
    // All buttons except the fixed ones, including hidden ones.
    std::vector<Button*> keywordButtons() const;
    std::vector<Button*> onButtons() const;
    // Call it when buttons were switched: the "more" button is on if any hidden button is on.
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
