// Edits a concert at random, and checks what must hold after any edits. RandomConcert.h tells how to run many rounds.
#include "corvina/Source/Engine/Mapping/MappingEngine.h"
#include "corvina/tests/Controllers/RandomConcert.h"

namespace {

using RandomEdits = RandomConcert;

TEST_F(RandomEdits, areUndoneAndDoneAgain)
{
    // The check returns an empty string if all is well, else what differs. Redo is only tried once
    // undo has led back to the state before the edits.
    checkRounds("1", [this]() -> std::string {
        const auto end = current();
        const auto after = stateOf(*document);
        while (undo().canUndo())
            act([this] { undo().undo(); });
        // Sets the current patch by hand before comparing, so that the result doesn't depend on
        // where the last undo left it. The same goes for the end after redo.
        go(m_start);
        if (const auto difference = differenceTo(m_before); !difference.empty())
            return "Undone:\n" + difference;
        while (undo().canRedo())
            act([this] { undo().redo(); });
        go(end);
        const auto difference = differenceTo(after);
        return difference.empty() ? "" : "Done again:\n" + difference;
    });
}

TEST_F(RandomEdits, areThereWhenTheConcertIsOpenedAgain)
{
    const auto path = QString::fromStdString((folder.path() / "Live.concert").string());
    checkRounds("2", [&] {
        act([&] { EXPECT_TRUE(document->saveToURLForSaveOperation(path, WsDocument::SaveOperation::SaveAs)); });
        // Taken after saving, so that what saving itself changes isn't counted, and before
        // closing, while there is still a document to read.
        const auto saved = stateOf(*document);
        closeConcert();
        show(documents->openDocumentWithContentsOfURLDisplay(path, true));
        return differenceTo(saved);
    });
}

TEST_F(RandomEdits, stayWhenOtherPatchesArePlayed)
{
    pasteAsAlias = "paste";  // patches that share a strip have their own values for it
    checkRounds("3", [this]() -> std::string {
        const auto end = current();
        const auto after = stateOf(*document);
        // The state to compare with is taken once, before the loop. So small changes that add up
        // over several visits are found too, and the message names the visit after which they
        // first showed.
        for (const auto& node : nodes()) {
            go(node);
            go(end);
            if (const auto difference = differenceTo(after); !difference.empty())
                return "After " + node->name().toStdString() + ":\n" + difference;
        }
        return {};
    });
}

TEST_F(RandomEdits, areShownByTheScreenControls)
{
    checkRounds("4", [this] {
        // Gives the texts on the screen for true, and those of the mapped parameters for false.
        // Both calls pick the controls in the same way, so a difference can only come from the
        // texts.
        const auto texts = [this](bool isShown) {
            ConcertState texts;
            for (const auto& each : stage().viewObjects()) {
                const auto control = std::dynamic_pointer_cast<WsPMixerPlugin>(each);
                const auto mappings = control && current()
                    ? current()->effectiveParameterMappingsForPluginIdentity(control->identity())
                    : WsMappings();
                const auto first = mappings.isEmpty() ? nullptr : mappings.first();
                // Only the first mapping of a control counts. A control without one, or with one
                // of another kind, is left out on both sides.
                if (first
                    && (first->kind() == WsMapping::Kind::Baseplate
                        || first->kind() == WsMapping::Kind::PlugInParameter))
                    texts[control->description()] =
                        isShown ? control->mixerItem()->displayString() : first->parameterMapping()->stringValue();
            }
            return texts;
        };
        // Both sides are read anew at each call, so texts of different moments aren't compared.
        return lasting([&] { return differences(texts(true), texts(false)); });
    });
}

// A strip that is loaded anew shows nothing else.
TEST_F(RandomEdits, areShownByTheMixer)
{
    auto& settings = UserSettings::standard();
    // The latency is shown with a delay.
    settings.setValue(int(ChannelStripVisible::All & ~ChannelStripVisible::Latency), "channelStripVisibleMask_1");
    settings.setValue(true, "ShowSignalFlow");
    const auto shown = [this] {
        ConcertState shown;
        for (auto* strip : mixer().view()->channelStripViews()) {
            // The number of entries so far, padded to four places, keeps strips of the same name
            // apart, as each strip adds at least its picture. The first strip gets "   0", and
            // with three visible cells of different names the next gets "   4".
            const auto place = QString("%1 %2, ").arg(shown.size(), 4).arg(strip->accessibleName());
            const auto picture = strip->grab().toImage();  // also lays out strips that are outside the window
            // The hash only tells that a picture has changed. The texts of the cells below help to
            // see what it was.
            shown[place + "picture"] = QString::number(qHashBits(picture.constBits(), size_t(picture.sizeInBytes())));
            for (const auto& cell : strip->cells())
                if (!cell->isHidden())
                    shown[place + cell->accessibleName] = cell->accessibleValue();
        }
        return shown;
    };
    checkRounds("5", [&] {
        const auto before = shown();
        mixer().view()->updateAll(&WsChannelStripView::reloadData);
        return differences(before, shown());
    });
    // These are the standard settings, which outlive the test, so they are taken out again.
    settings.remove("channelStripVisibleMask_1");
    settings.remove("ShowSignalFlow");
}

using StageKeys = RandomEdits;

TEST_F(StageKeys, bringsBackEachPatchWhateverItsControlsHaveMoved)
{
    newConcert();
    const auto engine = document->corvinaEngine();
    for (const auto& patch : document->concert()->patches()) {
        // Enters the patch by way of the concert, so that it is a real change even if the patch
        // was current already. The sound is read after wait(), and only from the patch's own
        // channels.
        const auto soundAfterReturn = [&] {
            for (const auto& node : {Node(document->concert()), patch}) {
                go(node);
                engine->corvinaConfiguration().update(WsCorvinaConfiguration::PatchChange);
            }
            wait();
            ConcertState sound;
            for (const auto& channel : patch->channels())
                describeStrip(*channel, channel->name(), sound);
            return sound;
        };
        const auto before = soundAfterReturn();
        const auto table = engine->mappingEngine().table();
        // Moves only the controls that the patch itself owns, not those of the concert.
        for (const auto& control : table->controls())
            if (control->owner == patch->engineNode())
                document->workspaceManager()->setParameterMappingFromPluginIdentityToValue(control->identity, 0.9F);
        EXPECT_EQ(differences(soundAfterReturn(), before), "") << patch->name().toStdString();
    }
}

}  // namespace
