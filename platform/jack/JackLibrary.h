// The JACK client library. JACK and PipeWire each have one, with the same name, and each connects only to its own
// server. So neither is linked: the library of the running server is loaded. Only for use in platform/.
//
//     if (const JackLibrary* jack = JackLibrary::forRunningServer({}))
//         client = jack->client_open(...);
#pragma once

#include <jack/jack.h>
#include <jack/midiport.h>

#include <string>

// clang-format off
#define JACK_FUNCTIONS(X) \
    X(activate) X(client_close) X(client_open) X(connect) X(deactivate) X(disconnect) X(free) X(get_buffer_size) X(get_cycle_times) \
    X(get_ports) X(get_sample_rate) X(get_time) X(on_shutdown) \
    X(midi_clear_buffer) X(midi_event_get) X(midi_event_write) X(midi_get_event_count) X(midi_max_event_size) \
    X(port_by_id) X(port_by_name) X(port_flags) X(port_get_aliases) X(port_get_all_connections) X(port_get_buffer) \
    X(port_get_latency_range) X(port_name) X(port_name_size) X(port_register) X(port_rename) X(port_type) \
    X(port_unregister) X(recompute_total_latencies) X(set_buffer_size) X(set_buffer_size_callback) \
    X(set_error_function) X(set_freewheel_callback) X(set_graph_order_callback) X(set_info_function) \
    X(set_port_connect_callback) X(set_port_registration_callback) X(set_port_rename_callback) \
    X(set_process_callback) X(set_sample_rate_callback) X(set_xrun_callback)
// clang-format on

// A library stays loaded until the program exits. Its functions are named like JACK's, without the prefix "jack_".
struct JackLibrary {
    // Returns null if no server is running or its library is not installed. A server that is named, here or in
    // JACK_DEFAULT_SERVER, is a JACK server; otherwise JACK's default server is preferred to PipeWire. Not real-time
    // safe.
    static const JackLibrary* forRunningServer(const std::string& server);
    // Identifies a server process: changes when the server has been restarted under the same name.
    uint64_t instanceOfServer(const std::string& server) const;
    // Returns `wanted`, or `wanted` with a number if another user keeps JACK from making a client of that name.
    std::string possibleClientName(const std::string& wanted, const std::string& server) const;

#define X(name) decltype(&::jack_##name) name = nullptr;
    JACK_FUNCTIONS(X)
#undef X
    bool isJack2 = false;
};
