// The layout of the running program, edited with the real pointer and read from the saved concert by another tool.
#include <QRegularExpression>

#include "corvina/tests/Program/RunningProgram.h"
#include "platform/testing/Command.h"

namespace {

class LayoutEditing : public testing::Test {
protected:
    LayoutEditing()
    {
        program.setPreferences({{"compressConcert", false}});
        program.openConcert();
        program.press("ctrl+1");
        m_view = program.find("Stage").frame.size();
        m_pixelsPerBlock = std::min(m_view.width() / 140, m_view.height() / 87.5);
    }

    // The stage lies in the middle of its view.
    Control block(double x, double y) const
    {
        return Control("Stage").at(
            0.5 + (x - 70) * m_pixelsPerBlock / m_view.width(), 0.5 - (y - 43.75) * m_pixelsPerBlock / m_view.height());
    }
    QPoint blocks(double x, double y) const { return (QPointF(x, -y) * m_pixelsPerBlock).toPoint(); }
    QString savedLayout()
    {
        const auto concert = program.saveAs(QString("Layout %1.concert").arg(++m_saves));
        const auto archive = concert.toStdString() + "/workspace.layout/setup.layout";
        return QString::fromStdString(outputOf("plistutil -f xml -i '" + archive + "'"));
    }
    static QList<double> shelfRowsIn(const QString& layout)
    {
        QList<double> rows;
        for (const auto& match : QRegularExpression(R"(rowFloat</key>\s*<real>([^<]+))").globalMatch(layout))
            rows.append(match.captured(1).toDouble());
        std::ranges::sort(rows);
        return rows;
    }
    bool canUndo(const QString& action)
    {
        return eventually([&] {
            program.press("alt+e");
            program.find("Select All");
            const bool isOffered = program.look().find("Undo " + action).has_value();
            program.press("Escape Escape");
            return isOffered;
        });
    }

    stage::RunningProgram program;

private:
    QSizeF m_view;
    double m_pixelsPerBlock = 0;
    int m_saves = 0;
};

}  // namespace

// A new concert has a keyboard on a shelf at row 20 of 87.5.
TEST_F(LayoutEditing, aKeyboardAndItsShelfAreMovedAndPutBack)
{
    const auto before = savedLayout();
    ASSERT_EQ(shelfRowsIn(before), (QList<double> {0, 20}));
    ASSERT_TRUE(before.contains("{20, 1}"));

    program.mouseDown(block(60, 17));
    program.moveMouseBy(blocks(-10, 0));
    program.moveMouseBy(blocks(-30, 10));
    program.mouseUp();
    ASSERT_TRUE(canUndo("Move Screen Controls"));
    program.drag(block(120, 20), blocks(0, 35));
    ASSERT_TRUE(canUndo("Move Shelf"));
    const auto moved = savedLayout();
    EXPECT_TRUE(moved.contains("{0, 0}"));
    EXPECT_FALSE(moved.contains("{20, 1}"));
    EXPECT_NEAR(shelfRowsIn(moved).value(1), 55, 0.5);

    program.click(block(120, 80));
    program.press("Tab Delete");
    ASSERT_TRUE(canUndo("Remove Screen Control"));
    program.press("ctrl+z");
    EXPECT_TRUE(savedLayout() == moved);
    program.press("ctrl+z ctrl+z");
    EXPECT_TRUE(savedLayout() == before);
}
