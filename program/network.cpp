/*
 * Wires the board's cable and air to the chosen network, and tells the user where to reach the
 * printer. network_connect() runs before the firmware starts: it speeds up the clock, sets up
 * captures and the air port, then joins cable, home Wi-Fi and uplink in one switch. The uplink
 * leads to a TAP device or to a local network with forwarded ports. finish_start() ends the start,
 * called by announce() where ports are forwarded and by network_firmware_started() elsewhere.
 */
#include "program/network.h"

#include <cerrno>
#include <cstdlib>
#include <cstring>
#include <fcntl.h>
#include <map>
#include <unistd.h>

#include "machine/core/speed_request.h"
#include "machine/network/capture.h"
#include "machine/network/lan_switch.h"
#include "machine/network/local_network.h"
#include "machine/network/tap_network.h"
#include "machine/radio/networks.h"
#include "program/air_port.h"
#include "program/kept_files.h"
#include "program/port_claim.h"
#include "program/ports_file.h"
#include "program/sane_folder.h"
#include "program/terminal.h"

namespace {

constexpr bool udp = true;
// For example, port 8631 on this computer leads to the printer's 631. The usual numbers are all
// above 1023, so by Linux's default no root is needed. forward_ports() pairs sockets with rows by
// index, and announce() looks ports up by these names.
constexpr struct {
    const char *name;
    claimed_port usual;  // on this computer
    std::uint16_t printer_port;
} services[] = {
    {"ipp", {8631}, 631},       {"http", {8080}, 80},        {"https", {8443}, 443},
    {"lpd", {8515}, 515},       {"raw", {9100}, 9100},       {"scan", {9200}, 9200},
    {"snmp", {8161, udp}, 161}, {"mdns", {8353, udp}, 5353}, {"wsd", {12499}, 4499},
};

// Until the printer answers, its time passes faster: nearly all of it goes by while the cable's
// link settles and the address is confirmed.
constexpr unsigned start_speed = 40;
// A printer with an address of its own never answers on the forwarded ports.
constexpr std::chrono::seconds longest_start{10};

// `ports` also tells how the start ends: it stays empty when nothing is forwarded. Its keys point
// into the literals of `services`.
struct {
    std::string state_folder;
    std::map<std::string_view, std::uint16_t> ports;  // on this computer, by service
    // Never destroyed: the board uses it until the program ends.
    machine::speed_request &fast_start = *new machine::speed_request;
} network;

// Called when the printer answers.
void finish_start()
{
    network.fast_start.release();
    ports_file_write(network.state_folder);
}

// A text as one word of a shell's command.
std::string quote(const std::string &text)
{
    // A quote inside closes the word, adds an escaped quote and opens it again: it's becomes
    // 'it'\''s'.
    std::string word = "'";
    for (char each : text)
        word += each == '\'' ? "'\\''" : std::string{each};
    return word + "'";
}

// Shows what a user copies to try the printer.
void announce()
{
    // With the usual port, at("http") gives "://localhost:8080". The name has to be in `services`:
    // for another one, the map would add an entry with port 0.
    auto at = [](std::string_view service) {
        return "://localhost:" + std::to_string(network.ports[service]);
    };
    std::string ipp = "ipp" + at("ipp") + "/ipp/print";
    std::string sane =
        sane_folder_write(network.state_folder, "http" + at("http"), "http" + at("wsd"));
    std::string lines;
    auto add = [&lines](const std::string &line) { lines += "printer: " + line + "\n"; };
    add("web pages  http" + at("http") + "/");
    add("IPP        " + ipp);
    add("raw, LPD   socket" + at("raw") + "  lpd" + at("lpd") + "/auto");
    add("to add it  sudo lpadmin -p brivan -E -m everywhere -v " + ipp);
    add("to scan    SANE_CONFIG_DIR=" + quote(sane) + " scanimage -o page.png");
    terminal_show(lines);
    finish_start();
}

void forward_ports(machine::local_network &local)
{
    std::vector<claimed_port> usual;
    for (const auto &service : services)
        usual.push_back(service.usual);
    // The loop below counts on one socket for each service, in the same order.
    std::vector<int> sockets = port_claim("network", usual);
    for (std::size_t i = 0; i < sockets.size(); ++i) {
        const auto &[name, claimed, printer_port] = services[i];
        if (!local.forward(
                {.socket = sockets[i], .is_udp = claimed.is_udp, .printer_port = printer_port}))
            refuse(std::string{"can't forward a port: "} + std::strerror(errno));
        network.ports[name] = port_of(sockets[i]);
        ports_file_add(name, network.ports[name]);
    }
}

void connect_locally(machine::cable &cable, machine::local_network::reach allowed)
{
    // Never destroyed: its host thread runs until the program ends.
    static auto &local = *new machine::local_network{cable, allowed};
    // Has to come before start(), because announce() reads the ports that this fills in.
    forward_ports(local);
    local.is_guest = air_port_has;
    local.start(announce);
}

void use_tap(machine::cable &cable, const std::string &device)
{
    if (int error = machine::connect_to_tap(cable, device))
        refuse("can't use the TAP device \"" + device + "\": " + std::strerror(error) + "\n" +
               "To make one:\n" + "  sudo ip tuntap add dev " + device + " mode tap user $USER\n" +
               "  sudo ip link set " + device + " up\n" + "  sudo ip link set " + device +
               " master BRIDGE    # to join that bridge's LAN");
}

// Returns what takes the frames.
machine::cable::frame_handler start_capture(machine::link_type link, const std::string &path)
{
    // Stays true only if kept_file() doesn't call the function below, that is, when the descriptor
    // came through a restart. The file isn't truncated then, and writing goes on where it stopped.
    bool continues = true;
    // The link type is part of the name, so that the Ethernet and the Wi-Fi capture don't take
    // each other's descriptor after a restart.
    int file = kept_file("capture-" + std::to_string(static_cast<int>(link)), [&] {
        continues = false;
        return open(path.c_str(), O_WRONLY | O_CREAT | O_TRUNC | O_CLOEXEC, 0666);
    });
    if (file < 0)
        refuse("can't write \"" + path + "\": " + std::strerror(errno));
    // A short write, as on a full disk, counts as a failure too. The lambda then sets its own copy
    // of `file` to -1, so later records return at once and the message isn't repeated.
    auto store = [file, path](machine::frame_view record) mutable {
        if (file < 0 || write(file, record.data(), record.size()) == std::ssize(record))
            return;
        terminal_show("printer: can't write \"" + path + "\"; the capture ends here\n");
        file = -1;
    };
    return machine::capture(link, store, std::chrono::system_clock::now().time_since_epoch(),
                            continues);
}

// A pcap file holds one kind of frames only.
void capture_both(machine::board &board, const std::string &path)
{
    // The path "lan.pcap" gives "lan.pcap" for the cable and "lan.pcap.air" for the radio.
    board.ethernet().observe(start_capture(machine::link_type::ethernet, path));
    board.air().observe([take = start_capture(machine::link_type::wifi, path + ".air")](
                            const machine::air_frame &passing) { take(passing.mpdu); });
}

}  // namespace

void network_connect(machine::board &board, const options &chosen)
{
    using reach = machine::local_network::reach;
    network.state_folder = chosen.state;
    network.fast_start.hold(start_speed);
    // Sets the latest end of the fast clock, in case announce() never gets called. finish_start()
    // usually releases it sooner.
    network.fast_start.release(longest_start);
    // A file left by an earlier run would make the printer look ready, with ports that may be
    // wrong.
    ports_file_remove(chosen.state);
    // The handler can't capture anything, so it takes the folder from `network`, which has to be
    // set by now. It runs on quick_exit(), not on exit() or an exec.
    std::at_quick_exit([] { ports_file_remove(network.state_folder); });
    // Comes before the networks below join the air, so that the capture has their first frames.
    if (!chosen.capture.empty())
        capture_both(board, chosen.capture);
    air_port_open(board.air());
    static machine::neighbour_networks neighbours{board.air()};
    // Even without a network, the air port and the neighbours are there; only the switch, the home
    // network and the cable's connection are left out.
    if (chosen.network == network_kind::none)
        return;

    // Static, like the networks, because the board goes on using them after this function has
    // returned.
    static machine::lan_switch lan;
    static machine::home_network home{board.air(), lan};
    add_wps_verb(board.person(), home.registrar());
    lan.attach(board.ethernet());
    if (chosen.network == network_kind::tap)
        use_tap(lan.uplink(), chosen.tap_device);
    else
        connect_locally(lan.uplink(), chosen.network == network_kind::nat ? reach::anywhere
                                                                          : reach::answers_only);
}

void network_firmware_started()
{
    // True for no network and for TAP. The air port doesn't count, as it isn't entered in this
    // map.
    if (network.ports.empty())
        finish_start();
}
