// Opens the input as a concert or a patch file, as the program does. What has opened can be saved, and opened again.
//
// The input is a property list: a dictionary for each folder, with the data of its files.
#include <cstdlib>

#include "corvina/Source/Controllers/Document/WsDocument.h"
#include "corvina/Source/Controllers/Document/WsDocumentController.h"
#include "corvina/Source/Patchlist/ImportQuestions.h"
#include "corvina/Source/Patchlist/PatchFile.h"
#include "corvina/fuzz/TriedConcert.h"
#include "platform/base/Log.h"
#include "platform/model/application/EngineServices.h"
#include "platform/model/files/FileWrapper.h"
#include "platform/model/fuzz/DamagedPropertyList.h"
#include "platform/testing/TemporaryFolder.h"

namespace {

// Input that is no property list, or whose root is no dictionary, gives an empty map, because
// QVariant::toMap() returns one for other types. Callers need no check of their own.
QVariantMap treeIn(const uint8_t* data, size_t size)
{
    return readPropertyList({reinterpret_cast<const char*>(data), qsizetype(size)}).toMap();
}

// Builds the folder recursively: a dictionary becomes a folder, and a value of another type
// becomes a file. {"Nodes": {"a": data}, "b": data} gives a folder with the file b and a folder
// Nodes, which has the file a. A value that has no conversion to bytes becomes an empty file.
std::shared_ptr<FileWrapper> packageOf(const QVariantMap& tree)
{
    auto package = std::make_shared<FileWrapper>();
    for (const auto& [name, member] : tree.asKeyValueRange()) {
        const bool isFolder = member.typeId() == QMetaType::QVariantMap;
        package->add(name, isFolder ? packageOf(member.toMap()) : std::make_shared<FileWrapper>(member.toByteArray()));
    }
    return package;
}

// Damages a file somewhere in the tree.
void damage(QVariant& member, std::mt19937& random)
{
    // An empty folder is not entered, as there is no member to choose and the modulus would be
    // zero. It is handled as a file without contents below, and so turns into data.
    if (member.typeId() == QMetaType::QVariantMap && !member.toMap().isEmpty()) {
        auto folder = member.toMap();
        damage(*std::next(folder.begin(), std::ptrdiff_t(random() % size_t(folder.size()))), random);
        // `folder` is a copy, so the damage done inside it has to be put back at each level on the
        // way up.
        member = folder;
        return;
    }
    auto bytes = member.toByteArray();
    const auto size = size_t(bytes.size());
    // Leaves room to grow. For a file of 100 bytes the mutator gets 100 as the size and 4196 as
    // the limit, and what it returns becomes the new length.
    bytes.resize(bytes.size() + 4096);
    bytes.resize(qsizetype(
        mutatePropertyList(reinterpret_cast<uint8_t*>(bytes.data()), size, size_t(bytes.size()), unsigned(random()))));
    member = bytes;
}

void readPatches(const QString& path)
{
    // One concert serves all inputs, which works because tryOut() takes back the changes of each.
    static auto& concert = *new TriedConcert;
    concert.tryOut([&] {
        ImportQuestions questions;
        const auto read = [&] {
            return patchFile::read(path, concert.document, questions,
                [](Coder& coder) { return WsAbstractNode::decodeNodesWithCoder(coder); });
        };
        // The same `questions` goes into every pass, so what ask() leaves there is known to the
        // next read.
        while (read().isEmpty() && questions.ask())
            continue;
    });
}

}  // namespace

// Called by libFuzzer in place of its own changes to the bytes. Those would mostly spoil the outer
// list, whereas this unpacks it, damages one file inside and packs it again. The same seed gives
// the same result.
extern "C" size_t LLVMFuzzerCustomMutator(uint8_t* data, size_t size, size_t mostBytes, unsigned seed)
{
    std::mt19937 random(seed);
    QVariant tree = treeIn(data, size);
    damage(tree, random);
    const auto damaged = writePropertyList(tree, PropertyListFormat::Binary);
    // Nothing has been copied yet, so `data` still holds the old input, and its old size is the
    // right answer.
    if (damaged.isEmpty() || size_t(damaged.size()) > mostBytes)
        return size;
    std::ranges::copy(damaged, data);
    return size_t(damaged.size());
}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size)
{
    startApplication();
    // The comma expression turns the call into the initial value of a static, so it runs at the
    // first input and not again.
    [[maybe_unused]] static const bool hasServices = (installEngineServices(), true);
    static const TemporaryFolder folder;
    static const auto path = QString::fromStdString(folder.path() / "Live.concert");
    static const auto copy = QString::fromStdString(folder.path() / "Copy.concert");
    static auto* const documents = new WsDocumentController;
    const LogCapture quiet;
    const auto package = packageOf(treeIn(data, size));
    if (package->write(path))
        return 0;
    // A member of this name at the top marks a patch file. Anything else is opened as a concert.
    if (package->member("nodes.plist")) {
        readPatches(path);
        return 0;
    }
    // To refuse the input is a valid result. Once it has opened, however, a failure to save it or
    // to open the copy leaves `again` null, and the abort makes libFuzzer report the input.
    if (auto* document = documents->openDocumentWithContentsOfURLDisplay(path, false, nullptr)) {
        const bool isSaved = document->saveToURLForSaveOperation(copy, WsDocument::SaveOperation::SaveAs);
        document->close();
        auto* again = isSaved ? documents->openDocumentWithContentsOfURLDisplay(copy, false, nullptr) : nullptr;
        if (!again)
            std::abort();
        again->close();
    }
    // Handles events that are still queued, such as the rejection of an alert, before the next
    // input begins.
    QCoreApplication::processEvents();
    return 0;
}
