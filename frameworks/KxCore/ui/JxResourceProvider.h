// Pictures and colours that the framework's cells ask for by number: a library that shows such cells makes its own
// provider the default one. Main thread only.
#pragma once

#include <QColor>
#include <memory>

#include "platform/ui/Picture.h"

constexpr int kImage_None = -1;  // the number of no picture

// What a button looks like. A picture can lack some of its states.
enum class JxState { Off, OffPressed, OffDisabled, On, OnPressed, OnDisabled };

class JxResourceProvider {
public:
    virtual ~JxResourceProvider() = default;

    // Always the same one, until another takes its place. The first knows no pictures.
    static JxResourceProvider& defaultResourceProvider() { return *provider(); }
    static void setDefaultResourceProvider(std::unique_ptr<JxResourceProvider> other) { provider() = std::move(other); }

    virtual Picture imageForIDAndState(int /*id*/, JxState /*state*/) { return {}; }
    Picture imageForID(int id) { return imageForIDAndState(id, JxState::Off); }
    virtual QColor colorForIDAndState(int /*id*/, JxState /*state*/) { return {}; }
    QColor colorForID(int id) { return colorForIDAndState(id, JxState::Off); }

private:
    static std::unique_ptr<JxResourceProvider>& provider()
    {
        static auto provider = std::make_unique<JxResourceProvider>();
        return provider;
    }
};
