// Provides pictures and colours by id for the framework's cells. Libraries that use such cells install their own
// provider as the default. Main thread only.
#pragma once

#include <QColor>
#include <memory>

#include "platform/model/application/Picture.h"

constexpr int kImage_None = -1;  // no picture

// The display states of a button. Pictures need not exist for all states.
enum class JxState { Off, OffPressed, OffDisabled, On, OnPressed, OnDisabled };

class JxResourceProvider {
public:
    virtual ~JxResourceProvider() = default;

    // The current default provider. The initial one has no pictures.
    static JxResourceProvider& defaultResourceProvider() { return *provider(); }
    static void setDefaultResourceProvider(std::unique_ptr<JxResourceProvider> other) { provider() = std::move(other); }

    virtual Picture imageForIDAndState(int /*id*/, JxState /*state*/) { return {}; }
    Picture imageForID(int id) { return imageForIDAndState(id, JxState::Off); }
    virtual QColor colorForIDAndState(int /*id*/, JxState /*state*/) { return {}; }

    // ---- Offered: Corvina does not call these ----

    QColor colorForID(int id) { return colorForIDAndState(id, JxState::Off); }

private:
    static std::unique_ptr<JxResourceProvider>& provider()
    {
        static auto provider = std::make_unique<JxResourceProvider>();
        return provider;
    }
};
