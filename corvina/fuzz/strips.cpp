// Drops the input on a patch as a channel strip setting, and pastes it there as each part of a copied strip.
#include <QMimeData>

#include "corvina/Source/Mixer/Commands/CopiedChannels.h"
#include "corvina/Source/Mixer/Commands/NewChannelConfiguration.h"
#include "corvina/Source/Mixer/Commands/WsNewChannelController.h"
#include "corvina/fuzz/TriedConcert.h"
#include "platform/base/Log.h"
#include "platform/model/fuzz/PropertyListMutator.h"
#include "platform/testing/TemporaryFolder.h"

namespace {

// Adds a second patch with an audio channel and keeps a copy of that channel as clipboard data.
// The members are initialized in the order of their declaration, so `other` must stay above
// `copied`, which uses it. Both are made outside tryOut() and thus survive its undoing.
struct ConcertWithStrip : TriedConcert {
    std::shared_ptr<WsPatch> other = addPatch("Other");
    std::unique_ptr<QMimeData> copied = CopiedChannels::dataOf({add(WsChannelType::Audio, other)}, document);
};

// A setting that cannot be read is an expected outcome, so the text in `error` is dropped.
void drop(const QString& setting, WsAbstractNode& patch)
{
    NewChannelConfiguration configuration;
    QString error;
    WsNewChannelController::createChannelWithCSTPathAtIndexInNode(setting, 0, patch, false, configuration, error);
}

// Data that is not recognized leaves `copied` empty, and nothing happens. canPaste() is asked
// separately for copies and for aliases, as the answer may differ.
void paste(const QMimeData& data, WsAbstractNode& patch)
{
    const auto copied = CopiedChannels::in(&data);
    for (const bool asAliases : {false, true})
        if (copied && copied->canPaste(patch, asAliases))
            for (const auto& channel : copied->read(patch, asAliases))
                patch.insertChannelAtIndexInteractively(channel, 0, false);
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size)
{
    startApplication();
    const LogCapture quiet;
    static auto& concert = *new ConcertWithStrip;
    static const TemporaryFolder folder;
    const QByteArray input(reinterpret_cast<const char*>(data), qsizetype(size));
    const auto setting = QString::fromStdString(folder.write("Input.cst", {input.data(), size}));
    concert.tryOut([&] { drop(setting, *concert.patch); });
    // Replaces one format at a time and leaves the others genuine, so that the reader gets as far
    // as the damaged part. With formats a, b and c, the pastes have (input, b, c), (a, input, c)
    // and (a, b, input).
    for (const auto& damaged : concert.copied->formats()) {
        QMimeData copy;
        for (const auto& format : concert.copied->formats())
            copy.setData(format, format == damaged ? input : concert.copied->data(format));
        // A tryOut() for each paste, so that every one starts from the same concert.
        concert.tryOut([&] { paste(copy, *concert.patch); });
    }
    return 0;
}
