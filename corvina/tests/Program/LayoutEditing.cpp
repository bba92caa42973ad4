// The layout of the running program, edited with the real pointer and read from the saved concert by another tool.
#include <QProcess>
#include <QRegularExpression>

#include "corvina/tests/Program/RunningProgram.h"

namespace {

class LayoutEditing : public testing::Test {
protected:
    LayoutEditing()
    {
        program.setPreferences({{"compressConcert", false}});
        program.openConcert();
        program.press("ctrl+1");
    }

    QString savedLayout()
    {
        const auto concert = program.saveAs(QString("Layout %1.concert").arg(++m_saves));
        QProcess plistutil;
        plistutil.start("plistutil", {"-f", "xml", "-i", concert + "/workspace.layout/setup.layout"});
        plistutil.waitForFinished();
        return plistutil.readAllStandardOutput();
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
            program.click("Edit");
            const bool isOffered = program.look().find("Undo " + action).has_value();
            program.press("Escape Escape");
            return isOffered;
        });
    }
    void shot(const char* n) { usleep(1500000); system(qPrintable(QString("import -window root /tmp/sh_%1.png").arg(n))); }  // SHOT

    stage::RunningProgram program;

private:
    int m_saves = 0;
};

}  // namespace

// A new concert has a keyboard on a shelf at row 20 of 87.5.
TEST_F(LayoutEditing, aKeyboardAndItsShelfAreMovedAndPutBack)
{
    const auto before = savedLayout();
    ASSERT_EQ(shelfRowsIn(before), (QList<double> {0, 20}));
    ASSERT_TRUE(before.contains("{20, 1}"));
    const auto stage = program.find("Stage").frame;

    program.mouseDown(Control("Stage").at(0.45, 0.86));
    program.moveMouseBy({-stage.width() / 10, 0});
    program.moveMouseBy({-stage.width() / 5, -stage.height() / 5});
    program.mouseUp();
    ASSERT_TRUE(canUndo("Move Screen Controls"));
    shot("a");  // SHOT
    program.drag(Control("Stage").at(0.9, 1 - 20 / 87.5), {0, -stage.height() * 2 / 5});
    ASSERT_TRUE(canUndo("Move Shelf"));
    shot("b");  // SHOT
    program.mouseDown(Control("Stage").at(0.9, 0.1)); program.moveMouseBy({-400, 200}); shot("c"); program.mouseUp(); program.rightClick(Control("Stage").at(0.3, 0.4)); shot("d"); program.press("Escape"); // SHOT
    const auto moved = savedLayout();
    EXPECT_TRUE(moved.contains("{0, 0}"));
    EXPECT_FALSE(moved.contains("{20, 1}"));
    EXPECT_NEAR(shelfRowsIn(moved).value(1), 55, 0.5);

    program.click(Control("Stage").at(0.9, 0.1));
    program.press("Tab Delete");
    ASSERT_TRUE(canUndo("Remove Screen Control"));
    program.press("ctrl+z");
    EXPECT_TRUE(savedLayout() == moved);
    program.press("ctrl+z ctrl+z");
    EXPECT_TRUE(savedLayout() == before);
}
