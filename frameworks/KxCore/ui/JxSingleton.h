// A service or panel of which the program has one:
//
//     class WsLoadInfo : public JxSingleton<WsLoadInfo> { ... };
//     WsLoadInfo::sharedInstance().cpuLoad();
//
// Unlike a static object, the instance goes with the application, while widgets, timers and settings still work.
#pragma once

#include <QCoreApplication>
#include <memory>

template <typename T>
class JxSingleton {
public:
    // The one instance, made by the first call. That one comes from the main thread.
    static T& sharedInstance()
    {
        if (!s_instance) {
            s_instance.reset(new T);
            qAddPostRoutine(releaseSharedInstance);
        }
        return *s_instance;
    }

    // Ends the instance; the next call of sharedInstance() makes a new one.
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
