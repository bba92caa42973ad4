// For tests that begin with the concert of the smallest template: an electric piano, a pad and a keyboard.
#pragma once

#include <gtest/gtest.h>

#include <QApplication>

#include "corvina/Source/Controllers/Document/WsDocumentController.h"
#include "corvina/Source/Patchlist/Templates/WsFanshowWindowController.h"
#include "platform/base/Folders.h"
#include "platform/model/application/UserSettings.h"
#include "platform/testing/Eventually.h"

inline QString keyboardTemplate()
{
    return QString::fromStdString((resourceFolder() / "Corvina Concerts/Starting Points/Keyboard.concert").string());
}

// Chooses it as a user does, and returns when its concert is open. The template chooser must be shown.
inline void chooseTemplate(const WsDocumentController& documents)
{
    UserSettings::standard().setValue(keyboardTemplate(), "selectedTemplatePath");
    for (auto* window : QApplication::topLevelWidgets()) {
        if (auto* chooser = qobject_cast<WsFanshowWindowController*>(window); chooser && chooser->isVisible()) {
            chooser->updateRecentItems();  // selects it
            chooser->chooseTemplate();
        }
    }
    UserSettings::standard().remove("selectedTemplatePath");
    ASSERT_TRUE(eventually([&] { return documents.currentDocument() != nullptr; }));
}
