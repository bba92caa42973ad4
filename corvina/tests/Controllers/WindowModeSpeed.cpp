/*
 * Measures how long the main window takes to change its mode with the largest template open. One
 * document goes twice through the same four changes, and a time covers both the change and the
 * events that lay out and paint it. The second round is reported, against a limit of 100
 * milliseconds.
 */
#include <gtest/gtest.h>

#include "corvina/Source/Controllers/Document/WsDocument.h"
#include "corvina/Source/Controllers/WsMainWindowController.h"
#include "corvina/Source/registerClasses.h"
#include "corvina/tests/Controllers/ChooseTemplate.h"
#include "platform/testing/AlertAnswer.h"
#include "platform/testing/Benchmark.h"
#include "platform/testing/Screen.h"

namespace {

TEST(WindowModeSpeed, aChangeIsShownAtOnce)
{
    registerClasses();
    WsDocumentController documents;
    const auto large = resourceFolder() / "Corvina Concerts/Keyboards/Stage Keys.concert";
    documents.setTemplatePath(QString::fromStdString(large.string()));
    const AlertAnswer missingEffects("OK");  // tests know no plug-ins
    auto* document = documents.openUntitledDocumentAndDisplay(true);
    ASSERT_TRUE(document);
    auto& controller = *document->mainWindowController();
    ASSERT_TRUE(becomesActive(*controller.window()));
    using enum WsWindowMode;
    // A step starts from the mode that the one before it left, so Edit is there twice: once from
    // Perform and once from Layout.
    const std::pair<WsWindowMode, const char*> steps[] {
        {Perform, "To perform"}, {Edit, "To edit"}, {Layout, "To layout"}, {Edit, "Back to edit"}};
    for (int round = 0; round < 2; ++round) {
        for (const auto& [mode, name] : steps) {
            // Work left over from the previous step would otherwise count towards this one.
            settle();
            const auto time = timeOf([&] {
                controller.setWindowMode(mode);
                QCoreApplication::processEvents();  // lays out and paints
            });
            if (round > 0)  // the first time, pictures are read
                reportTime(name, time, std::chrono::milliseconds(100));
        }
    }
}

}  // namespace
