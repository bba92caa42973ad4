#pragma once

#include <QCoreApplication>
#include <QThread>

#include "platform/base/MainThread.h"

// Runs `call` at once on the main thread. From another one it is handed over, and not waited for.
inline void runOnMainThread(std::function<void()> call)
{
    if (QThread::currentThread() == QCoreApplication::instance()->thread())
        call();
    else
        callOnMainThread(std::move(call));
}
