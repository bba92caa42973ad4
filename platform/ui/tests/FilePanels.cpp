#include "platform/ui/FilePanels.h"

#include <gtest/gtest.h>

#include <QApplication>
#include <QDialog>
#include <QLineEdit>
#include <QTimer>

#include "platform/testing/TemporaryFolder.h"

namespace {

TEST(FilePanels, saveUnderTheWholeNameWithQuotationMarks)
{
    const TemporaryFolder folder;
    const auto path = QString::fromStdString(folder.path() / "Pad");
    QTimer::singleShot(0, qApp, [] {
        auto* panel = qobject_cast<QDialog*>(QApplication::activeModalWidget());
        ASSERT_TRUE(panel);
        panel->findChild<QLineEdit*>("fileNameEdit")->setText("Tom's \"Big\" Pad 2.5");
        panel->accept();
    });
    EXPECT_EQ(askWhereToSaveFile(nullptr, "Save", path, "Settings", "cst"),
        QString::fromStdString(folder.path() / "Tom's \"Big\" Pad 2.5.cst"));
}

}  // namespace
