// An infrared remote control for full screen mode. Pressing or releasing a button causes a burst of changes in the
// receiver's elements; the combination of their numbers identifies the button. Main thread only.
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

// Finds and opens the receiver of this machine. The default implementation has none.
class RemoteSource {
public:
    struct Change {
        int element = 0;
        int value = 0;
    };
    using Burst = std::vector<Change>;

    virtual ~RemoteSource() = default;
    virtual bool isAvailable() const { return false; }
    // Starts to report all bursts. `exclusively` blocks the remote control for other programs.
    virtual bool open(bool /*exclusively*/, std::function<void(const Burst&)> /*hear*/) { return false; }
    virtual void close() {}
};

class KorvanRemote : public JxSingleton<KorvanRemote> {
public:
    // Pass null if there is no receiver.
    explicit KorvanRemote(std::unique_ptr<RemoteSource> source = std::make_unique<RemoteSource>());

    using Delegate = std::function<void(int button, bool isPressed)>;
    void setDelegate(Delegate delegate) { m_delegate = std::move(delegate); }

    // Repeated calls have no effect.
    void startListening();
    void stopListening();

    // ---- Offered: Corvina does not call these ----

    bool isListeningToRemote() const { return m_isListening; }
    // Takes effect at the next startListening().
    void setOpenInExclusiveMode(bool isExclusive) { m_openInExclusiveMode = isExclusive; }
    bool isRemoteAvailable() const { return m_source->isAvailable(); }
    // The remote control from which the receiver has last got a signal.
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
