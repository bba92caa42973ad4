// Finds the screen controls of a running program by their place in the layout, whose unit is a block, and reads what
// they say off their picture. Base class of a fixture that has the program.
//
//     program.click(centreOf(knobPlace));
//     EXPECT_TRUE(shows(knobPlace, "Cutoff.*50"));
#pragma once

#include <QRegularExpression>

#include "corvina/tests/Program/RunningProgram.h"
#include "corvina/tests/Workspace/Renderers/ControlStage.h"

namespace stage {

class StageOnScreen {
public:
    static constexpr QSizeF blocks {140, 87.5};

    explicit StageOnScreen(RunningProgram& program) : m_program(program) {}

    // In pixels of the view, which has black bars where its proportions are not those of the stage.
    static QRectF pixelsOf(const QRectF& place, const QSizeF& view)
    {
        const double scale = blocks.scaled(view, Qt::KeepAspectRatio).width() / blocks.width();
        const QPointF fromCentre(place.x() - blocks.width() / 2, blocks.height() / 2 - place.bottom());
        return {QRectF({}, view).center() + fromCentre * scale, place.size() * scale};
    }
    Control centreOf(const QRectF& place) const
    {
        const QSizeF view = m_program.find(theStage()).frame.size();
        const auto centre = pixelsOf(place, view).center();
        return theStage().at(centre.x() / view.width(), centre.y() / view.height());
    }

    QImage pictureOf(const QRectF& place) const
    {
        const auto all = m_program.pictureOf(theStage());
        return all.copy(pixelsOf(place, all.size()).toRect());
    }
    QString textIn(const QRectF& place) const
    {
        const auto part = pictureOf(place.adjusted(1, 0, -1, -1));
        return controls::readText(part.scaledToWidth(4 * part.width(), Qt::SmoothTransformation)).remove(' ');
    }
    // Waits until the text there, without its blanks, matches.
    testing::AssertionResult shows(const QRectF& place, const QString& pattern) const
    {
        QString read;
        if (eventually([&] { return (read = textIn(place)).contains(QRegularExpression(pattern)); }))
            return testing::AssertionSuccess();
        controls::keep(m_program.pictureOf(theStage()), "stage");
        return testing::AssertionFailure() << "it says \"" << read.toStdString() << "\" in\n"
                                           << m_program.look().outline();
    }

private:
    RunningProgram& m_program;
};

}  // namespace stage
