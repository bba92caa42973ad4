// Sends the input in two parts to a running program, as a second start does with its files.
#include <QCoreApplication>
#include <QDir>
#include <QLocalSocket>

#include "platform/base/Log.h"
#include "platform/model/application/SingleProgram.h"
#include "platform/testing/TemporaryFolder.h"

namespace {

struct Running {
    Running()
    {
        // Has to come before the program is made, so that its socket lands in the temporary
        // folder, where the search below finds it.
        qputenv("XDG_RUNTIME_DIR", folder.path().c_str());
        program = std::make_unique<SingleProgram>("fuzz");
        program->handOver({});
        program->listen([](const QStringList& files, auto) { files.join('\n'); });
        const QDir entries(QString::fromStdString(folder.path()));
        // QDir::System lists sockets, which an ordinary listing leaves out.
        address = entries.filePath(entries.entryList(QDir::System).value(0));
    }
    // Declared first, so that the folder is destroyed after the program that uses it.
    const TemporaryFolder folder;
    std::unique_ptr<SingleProgram> program;
    QString address;
};

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size)
{
    // QCoreApplication keeps a reference to the count, so that has to live as long.
    static int count = 0;
    static auto* const application = new QCoreApplication(count, nullptr);
    static const Running running;
    const LogCapture quiet;
    QLocalSocket caller;
    caller.connectToServer(running.address);
    if (!caller.waitForConnected())
        std::abort();
    const QByteArray input(reinterpret_cast<const char*>(data), qsizetype(size));
    // An input of 5 bytes is sent as 2 and 3. Processing events after each part lets the program
    // read an incomplete message first.
    for (const auto& part : {input.first(input.size() / 2), input.sliced(input.size() / 2)}) {
        caller.write(part);
        caller.flush();
        application->processEvents();
    }
    caller.abort();
    // Lets the program notice the lost connection before the next input.
    application->processEvents();
    return 0;
}
