// An infrared remote control, with which the program is driven in full screen. Each press or release of a button comes as
// a burst of changes of the receiver's elements, whose numbers together tell the button. Main thread only.
//
//     auto& remote = KorvanRemote::sharedInstance();
//     remote.setDelegate([](int button, bool isPressed) { ... });
//     remote.startListening();
#pragma once

#include <QMap>
#include <QString>
#include <functional>
#include <memory>
#include <vector>

#include "frameworks/KxCore/ui/JxSingleton.h"

// Finds and opens the receiver of this machine.
class RemoteSource {
public:
    struct Change {
        int element = 0;
        int value = 0;
    };
    using Burst = std::vector<Change>;

    virtual ~RemoteSource() = default;
    virtual bool isAvailable() const { return false; }
    // Tells every burst from now on. Exclusively: no other program hears the remote control meanwhile.
    virtual bool open(bool /*exclusively*/, std::function<void(const Burst&)> /*hear*/) { return false; }
    virtual void close() {}
};

class KorvanRemote : public JxSingleton<KorvanRemote> {
public:
    // Without a source there is no receiver.
    explicit KorvanRemote(std::unique_ptr<RemoteSource> source = std::make_unique<RemoteSource>());

    using Delegate = std::function<void(int button, bool isPressed)>;
    void setDelegate(Delegate delegate) { m_delegate = std::move(delegate); }

    bool isRemoteAvailable() const { return m_source->isAvailable(); }
    // Do nothing when they have nothing to do.
    void startListening();
    void stopListening();
    bool isListeningToRemote() const { return m_isListening; }
    // From the next start on.
    void setOpenInExclusiveMode(bool isExclusive) { m_openInExclusiveMode = isExclusive; }
    // Which remote control the receiver has last heard.
    int remoteId() const { return m_remoteId; }

private:
    void hear(const RemoteSource::Burst& burst);
    void report(const QString& cookies, int sumOfValues) const;

    const std::unique_ptr<RemoteSource> m_source;
    Delegate m_delegate;
    bool m_openInExclusiveMode = true;
    bool m_isListening = false;
    int m_remoteId = 0;
};
