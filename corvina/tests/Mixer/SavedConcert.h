// Saves a concert and opens it again, without files.
#pragma once

#include "corvina/Source/Models/Archives/WsArchiverDelegate.h"
#include "corvina/Source/Models/Archives/WsSplitKeyedArchiver.h"
#include "corvina/Source/Models/Archives/WsSplitKeyedUnarchiver.h"
#include "corvina/tests/Mixer/OpenConcert.h"

// Copies an open document into memory as two parts and builds a document from them again. Saving
// writes the node tree first and then the mixer model into its own archive, "mixer". Opening loads
// the project data first, then the nodes, then the mixer, through the same archive name and key.
inline namespace corvina_tests {

// A concert as it is saved: the project, and the nodes with the mixer.
struct SavedConcert {
    QByteArray project;
    FileWrapper files;
};

inline SavedConcert save(WsDocument& document)
{
    SavedConcert saved {*document.pelionSongData(), {}};
    WsArchiverDelegate delegate(&document, WsArchiverDelegate::Concert);
    WsSplitKeyedArchiver archiver(saved.files);
    archiver.setDelegate(&delegate);
    document.concert()->encodeWithSplitCoder(archiver);
    archiver.openArchiveNamed("mixer");
    archiver.encodeObjectForKey(document.mixerModel(), "mixerModel");
    archiver.closeArchive();
    archiver.finishEncoding();
    return saved;
}

inline void open(const SavedConcert& saved, WsDocument& document)
{
    // A failed assertion leaves only this function, so the caller goes on with a document that has
    // no restored concert or mixer.
    ASSERT_TRUE(document.openPelionDocument(saved.project, {}));
    WsUnarchiverDelegate delegate(&document, WsUnarchiverDelegate::Concert);
    WsSplitKeyedUnarchiver unarchiver(saved.files);
    unarchiver.setDelegate(&delegate);
    document.setConcert(std::dynamic_pointer_cast<WsConcert>(WsAbstractNode::decodeNodeWithSplitCoder(unarchiver)));
    unarchiver.openArchiveNamed("mixer");
    document.setMixerModel(unarchiver.decodeObjectForKey<WsMixerModel>("mixerModel"));
    unarchiver.closeArchive();
}

}  // namespace corvina_tests
