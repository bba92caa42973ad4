// Base class for singletons, such as services and panels:
//
//     class WsLoadInfo : public JxSingleton<WsLoadInfo> { ... };
//     WsLoadInfo::sharedInstance().cpuLoad();
//
// Unlike a static object, the instance is destroyed together with the application object, while widgets, timers and
// settings still work.
#pragma once

#include <QCoreApplication>
#include <memory>

template <typename T>
class JxSingleton {
public:
    // Returns the instance; the first call creates it, and must be on the main thread.
    static T& sharedInstance()
    {
        if (!s_instance) {
            s_instance.reset(new T);
            qAddPostRoutine(releaseSharedInstance);
        }
        return *s_instance;
    }

    // Destroys the instance; the next call of sharedInstance() creates a new one.
    static void releaseSharedInstance()
    {
        qRemovePostRoutine(releaseSharedInstance);
        s_instance.reset();
    }

protected:
    JxSingleton() = default;
    ~JxSingleton() = default;

private:
    static inline std::unique_ptr<T> s_instance;
};
