#include "startup/steps.h"

#include "recording/eventpictures.h"
#include "recording/recorder.h"
#include "recording/recordtrouble.h"
#include "recording/textstore.h"
#include "startup/housekeeping.h"
#include "startup/upgrade.h"

#include "alarms/alarmio.h"
#include "alarms/analytics.h"
#include "alarms/baxnet.h"
#include "alarms/globalrelays.h"
#include "alarms/recordindicator.h"
#include "alarms/sitestate.h"
#include "alarms/sysevents.h"
#include "alarms/vmd.h"
#include "alarms/vmdalarms.h"
#include "alarms/zones.h"
#include "archive/archivecommands.h"
#include "archive/archiver.h"
#include "archive/discdrive.h"
#include "archive/manualarchive.h"
#include "archive/mediamessages.h"
#include "archive/partitioncopy.h"
#include "base/ip4.h"
#include "base/random.h"
#include "board/chips/contacts.h"
#include "board/chips/gpio.h"
#include "board/chips/hdmi.h"
#include "board/chips/panel.h"
#include "board/chips/sensors.h"
#include "board/chips/soundcodec.h"
#include "board/folder.h"
#include "board/hostfile.h"
#include "board/media/camera.h"
#include "board/options.h"
#include "board/process.h"
#include "board/screen.h"
#include "bus/busmaster.h"
#include "bus/ioboard.h"
#include "commands/console.h"
#include "commands/serialparser.h"
#include "disks/drivemgr.h"
#include "disks/keyboards.h"
#include "display/monitorkeys.h"
#include "display/voutconfig.h"
#include "display/voutput.h"
#include "drivers/gpiopins.h"
#include "drivers/rtc.h"
#include "drivers/systemboard.h"
#include "drivers/uart.h"
#include "drives/allocation.h"
#include "drives/cardtrouble.h"
#include "drives/diskmonitor.h"
#include "drives/drives.h"
#include "drives/usbnames.h"
#include "drives/vidcfg.h"
#include "gps/gps.h"
#include "gps/gpstest.h"
#include "gps/routetracking.h"
#include "gps/tracklog.h"
#include "hub/autotest.h"
#include "hub/config.h"
#include "hub/diagnostics.h"
#include "hub/login.h"
#include "hub/namedpipe.h"
#include "logs/errlog.h"
#include "logs/eventbase.h"
#include "logs/eventlist.h"
#include "logs/eventpipe.h"
#include "logs/seclog.h"
#include "logs/sidelogs.h"
#include "logs/userlog.h"
#include "multicast/announcer.h"
#include "multicast/groups.h"
#include "multicast/rtspserver.h"
#include "multicast/sender.h"
#include "net/daemon.h"
#include "net/firewall.h"
#include "net/line/dialup.h"
#include "net/logserver.h"
#include "net/netcommands.h"
#include "net/netmgr.h"
#include "net/netstatus.h"
#include "net/ping.h"
#include "net/sntp.h"
#include "net/telnet.h"
#include "net/udpdevice.h"
#include "net/url.h"
#include "net/zqnet.h"
#include "netcams/cameracontrol.h"
#include "netcams/netcams.h"
#include "os/log.h"
#include "os/os.h"
#include "os/servant.h"
#include "os/timerfn.h"
#include "peers/remotecameras.h"
#include "peers/server.h"
#include "peers/udpstatus.h"
#include "pictures/addtext.h"
#include "pictures/audiochannels.h"
#include "pictures/cameraxml.h"
#include "pictures/eventtext.h"
#include "pictures/imgrequest.h"
#include "pictures/presentation.h"
#include "pictures/profiles.h"
#include "pictures/recordprofiles.h"
#include "reports/arc.h"
#include "reports/mail.h"
#include "reports/sms.h"
#include "reports/unitreports.h"
#include "script/basic/shell.h"
#include "script/qnc/runner.h"
#include "services/ftpserver.h"
#include "services/mdns.h"
#include "services/smbserver.h"
#include "services/sms.h"
#include "services/snmp.h"
#include "services/webcam.h"
#include "sound/audiocgi.h"
#include "sound/audiodevice.h"
#include "sound/messages.h"
#include "sound/monitorsound.h"
#include "sound/networksound.h"
#include "sound/soundsettings.h"
#include "sound/soundsource.h"
#include "sshd/server.h"
#include "startup/wdogservice.h"
#include "store/storecgi.h"
#include "store/storestart.h"
#include "streams/imgstreams.h"
#include "streams/localstreams.h"
#include "streams/stream.h"
#include "sysvars/clock.h"
#include "sysvars/engmode.h"
#include "sysvars/forms.h"
#include "sysvars/notify.h"
#include "sysvars/recordvars.h"
#include "sysvars/shared.h"
#include "sysvars/statusline.h"
#include "sysvars/svarstream.h"
#include "sysvars/timezone.h"
#include "sysvars/unitvars.h"
#include "telemetry/telemetry.h"
#include "unit/bootloader.h"
#include "unit/eeprom.h"
#include "unit/exceptions.h"
#include "unit/records.h"
#include "unit/relays.h"
#include "unit/restart.h"
#include "unit/rtcvar.h"
#include "unit/serial.h"
#include "unit/steadytime.h"
#include "unit/unitclock.h"
#include "unit/watchdog.h"
#include "unit/zoneinputs.h"
#include "video/camreport.h"
#include "video/dsp.h"
#include "video/video.h"
#include "websrv/live.h"
#include "websrv/notifycgi.h"
#include "websrv/replay.h"
#include "websrv/request.h"

namespace {

bool always() {
    return true;
}
bool normal() {
    return safe_mode() == SAFE_MODE_OFF;
}
bool with_scripts() {
    return normal() && config.scripts;
}
bool has_monitor() {
    return config.display && normal();
}
bool in_safe_mode() {
    return safe_mode() != SAFE_MODE_OFF;
}

bool moves_cameras() {
    return normal() && config.telemetry;
}

int debug_port = 2; // the serial port of the debug output and the serial console; 0: none

void probe_clock() {
    board_rtc_probe();
    rtc_drv_nv_init(RTC_WORDS);
    rtcvar_prepare();
    restart_report_fault();
    time_start();
    steady_time_start();
}

void check_reboot_count() {
    log_printf(LOG_DEBUG, "HDWR_DRV: checking reboot count\n");
    if (board_rtc_state() == RTC_ABSENT) {
        return;
    }
    safe_mode_set(rtc_boot_check());
    if (in_safe_mode()) {
        log_printf(LOG_DEBUG, "HDWR_DRV: Safe_mode = %d\n", safe_mode());
    }
}

void choose_log_output() {
    if (in_safe_mode()) {
        debug_port = config.debug_port_index + 1;
    }
    if (!ser_set_may_debug(debug_port)) {
        debug_port = 0;
    }
    if (debug_port == 0) {
        log_printf(LOG_DEBUG, "MAIN: serial_debug not defined\n");
    } else {
        const std::string device = "/tool/com" + std::to_string(debug_port);
        logger_set_output(device.c_str());
        log_printf(LOG_DEBUG, "MAIN: logger started on %s\n", device.c_str());
    }
    logger_enable_output(true);
}

void log_banner() {
    log_printf(LOG_DEBUG, "\n\vMAIN: ************************************************\n");
    log_printf(LOG_DEBUG, "MAIN: *\n");
    log_printf(LOG_DEBUG, "MAIN: * Product <%s>, Version <%s>\n", config.product_name.c_str(),
               config.version.c_str());
    log_printf(LOG_DEBUG, "MAIN: *\n");
    log_printf(LOG_DEBUG, "MAIN: ************************************************\n");
}

void log_safe_mode() {
    log_printf(LOG_DEBUG, "MAIN: >>>>>>>>>>>--------RUNNING IN SAFE MODE------------<<<<<<<<<<<<<<<\n");
}

void start_cameras() {
    if (config.recorder) {
        cameras_start();
    } else {
        cameras_start(1, 1); // a camera has one sensor
    }
    config.cameras = camera_inputs();
}

void start_codec_processor() {
    if (cw5631_dsp_start() != 0) {
        log_printf(LOG_DEBUG, "CW5631_DSP: Failed to start DSP\n");
    }
}

void seed_random() {
    const uint32_t time = uint32_t(time_current_secs());
    lfsr_seed16(uint16_t(time ^ timerfn_now()));
    lfsr_seed32(time ^ uint32_t(OS_CURRENT_TIME() << 16) ^ timerfn_now());
}

void start_drives() {
    std::string problem;
    if (!init_file_systems(problem)) {
        board_fail(problem);
    }
    log_printf(LOG_DEBUG, "MAIN: Wait for drives to mount\n");
    disk_monitor_wait(config.drive_wait_ms);
}

// A large drive that was in use when the power went is repaired first.
void check_application_drive() {
    constexpr int REPAIR_MS = 120'000;
    const auto is_mounted = [] { return check_drive_mounted(app_drive.get()) == 0; };
    if (is_mounted() || (disk_monitor_wait(REPAIR_MS) && is_mounted())) {
        return;
    }
    safe_mode_set(SAFE_MODE_DISK_ERROR);
    log_printf(LOG_DEBUG, "MAIN: >>>>>>>>>>>----APPLICATION DRIVE NOT FORMATTED----<<<<<<<<<<<<<<<\n");
    log_printf(LOG_DEBUG, "MAIN: >>>>>>>>>>>--------SWITCHING TO SAFE MODE---------<<<<<<<<<<<<<<<\n");
}

void report_clock() {
    if (time_current_secs() < 0) {
        log_printf(LOG_ERROR, "MAIN:>>>>>>>Illegal time read from RTC, reset to 00:00 01/01/1970<<<<<<\n");
        clock_set_rtc_logged(0, "Illegal time");
    }
    log_printf(LOG_DEBUG, "MAIN: RTC => %s\n",
               local_time_text(time_current_secs(), "%I:%M:%S %p, %A %d %B %Y").c_str());
}

void leave_out_sound() {
    log_printf(LOG_DEBUG,
               "MAIN: Don't initialise audio driver (config.audio_in 0x%x%08x), forced disable = %d\n",
               config.audio_inputs.high, config.audio_inputs.low, force_audio_disabled.load());
    config.audio_inputs = config.audio_outputs = {};
}

// What a client adds to the address; nothing when it is the port that clients expect.
std::string port_text(uint16_t port, const char* before) {
    return options.port_offset == 0 ? "" : before + std::to_string(port + options.port_offset);
}

void register_commands() {
    diagnostics_register();
    eeprom_command_init();
    if (config.recorder) {
        gpio_control_command_init();
        redboot_command_init();
    }
    sntp_command_init();
    ping_command_init();
    net_commands_init();
    net_status_init();
    autotest_init();
}

// By which others reach the unit; so does this machine.
std::string own_address() {
    if (options.bind != "0.0.0.0") {
        return options.bind;
    }
    net_addresses outside;
    return net_eth_addrs_get("eth0", outside) ? ip4_text(outside.address) : "127.0.0.1";
}

void announce() {
    std::string mode;
    if (in_safe_mode()) {
        mode = std::string(" in safe mode (") + safe_mode_text(safe_mode()) + ") and records nothing";
    }
    const std::string host = own_address();
    const std::string pages =
        "http://" + host + port_text(80, ":") + "/, https://" + host + port_text(443, ":");
    const std::string place = options.own_network.empty()
                                  ? ": " + pages + "/, console: telnet " + host + port_text(23, " ")
                                  : " in a network of its own"; // which tells its address
    host_say(config.product_name + " " + config.version + " is up" + mode + place);
    if (config.display && !in_safe_mode()) {
        host_say("Its monitor: vncviewer " + screen_socket());
    }
    if (const std::string open = login_open_to_all(); !open.empty()) {
        host_say("Open to everybody on the network: " + open +
                 ". Make an account on the page Settings, Users.");
    }
    if (options.new_folder) {
        data_folder_prepared();
    }
}

void log_times() {
    const auto time = [](int32_t seconds) { return local_time_text(seconds, "%c"); };
    log_printf(LOG_DEBUG, "MAIN: Started @ %s %s\n", time(time_current_secs()).c_str(),
               utc_offset_text().c_str());
    log_printf(LOG_DEBUG, "MAIN: Representable time range:-\n");
    log_printf(LOG_DEBUG, "MAIN: Earliest time: %s\n", time(0).c_str());
    log_printf(LOG_DEBUG, "MAIN: Latest time: %s\n\n", time(INT32_MAX).c_str());
}

constexpr start_step initialisation_steps[] = {
    {0, always, exception_report_init},
    {0, always, probe_clock},
    {0, always, gpio_start},
    {0, always, panel_start},
    {0, always, [] { contacts_start(config.contacts, config.end_of_line, config.relays); }},
    {0, always, sensors_start},
    {0, [] { return config.system_board; }, system_board_start},
    {0, always, hdmi_chip_start},
    {0, always, sound_codec_start},
    {0, always, named_pipes_init},
    {0, always, [] { log_printf(LOG_DEBUG, "MAIN: Starting up\n"); }},
    {0, always, records_load},
    {0, always, ser_set_init},
    {0, always, timerfn_init},
    {0, always, check_reboot_count},
    {0, always, cw_uart_init},
    {0, always, choose_log_output},
    {0, always, log_banner},
    {0, in_safe_mode, log_safe_mode},
    {0, always, eeprom_print_production_data},
    {0, normal, start_cameras},
    {0, normal, start_codec_processor},
};

constexpr start_step bring_up_steps[] = {
    // What everything else stands on
    {2, always, [] { mci_save_init(); }},
    {0, always, [] { redboot_read_boot_info(); }},
    {0, always, seed_random},
    {3, always, wdog_init},
    {0, always, [] { servant_init(); }},
    {0, normal, usb_names_init},
    {0, always, start_drives},
    {0, normal, keyboard_devices_start},
    {0, always, default_log_drives},
    {0, always, event_pipe_open},

    // What kind of start this is
    {0, [] { return safe_mode() == SAFE_MODE_OFF && config.recorder; }, disc_drives_start},
    {0, normal, upgrade_detect},
    {0, normal, check_application_drive},
    {0, normal, drv_alloc_init},
    {0, in_safe_mode, engmode_init},

    // The clock, and the log that tells why the unit started
    {4, always, report_clock},
    {0, always, [] { clock_init_timezones(); }},
    {0, always, errlog_init},
    {0, always, seclog_init},
    {0, always, connection_log_init},
    {0, always, status_line_init},

    // Every module's settings and commands
    {5, always, init_safe_sysvars},
    {0, always, ser_set_assign_usages},
    {0, always, ser_set_sysvars},
    {0, always, init_clock_sysvars},
    {0, always, record_vars_init},
    {0, always, drives_sysvars_init},
    {0, always, card_trouble_init},
    {0, always, drive_mgr_sysvars_init},
    {0, always, vidcfg_sysvars_init},
    {0, always, store_init},
    {0, always, storecgi_init},
    {0, always, media_messages_init},
    {0, always, record_trouble_init},
    {0, always, unitvars_init},
    {0, always, relays_init},
    {0, always, dbase_sysvars_init},
    {0, always, event_list_init},
    {0, always, user_log_sysvars_init},
    {0, always, system_zone_inputs_init},
    {0, always, cbus_init},
    {0, always, io_board_init},
    {0, always, alarm_io_init},
    {0, [] { return config.baxnet_port != 0; }, baxnet_start},
    {0, always, timesync_sysvars_register},
    {0, always, dialup_init},
    {0, always, zqnet_init},
    {0, always, sms_settings_init},
    {0, always, sms_init},
    {0, always, smb_srv_init},
    {0, always, webserver_sysvars_init},
    {0, normal, snmp_init},
    {0, always, register_commands},

    // The road of a picture
    {6, normal, video_init},
    {0, normal, camera_reports_init},
    {0, normal, imgrequest_init},
    {0, [] { return force_audio_disabled != 0; }, leave_out_sound},
    {0, normal, audio_channels_init},
    {0, normal, audio_device_init},
    {0, normal, sound_settings_init},
    {0, normal, messages_init},
    {0, normal, audio_cgi_init},
    {0, normal, profiles_init},
    {0, normal, record_profiles_init},
    {0, normal, mail_init},
    {0, normal, webcam_init},
    {0, normal, archiver_init},
    {0, normal, archive_commands_init},
    {0, normal, manual_archive_init},
    {0, normal, partition_copies_init},
    {0, normal, arc_init},
    {0, normal, site_state_init},
    {0, normal, grelay_init},
    {0, normal, record_indicator_init},
    {0, normal, zones_init},
    {0, normal, recorder_init},
    {0, normal, event_pictures_init},
    {0, normal, vmd_init},
    {0, normal, vmd_alarms_init},
    {0, normal, gps_init},
    {0, normal, route_tracking_init},
    {0, normal, track_log_init},
    {0, normal, analytics_init},
    {0, normal, sysevents_init},
    {0, normal, streams_init},
    {0, normal, img_streams_init},
    {0, normal, local_streams_init},
    {0, normal, peer_server_init},
    {0, normal, remote_cameras_init},
    {0, normal, netcams_init},
    {0, moves_cameras, add_telem_sysvars},
    {0, normal, event_text_init},
    {0, normal, presentation_init},
    {0, normal, xml_config_init},
    {0, normal, addtext_register_sysvars},
    {0, normal, live_pictures_init},
    {0, normal, replay_pictures_init},
    {0, normal, replay_device_init},
    {0, normal, multicast_init_sysvars},
    {0, normal, udp_status_register},
    {0, has_monitor, voutconfig_init},
    {0, has_monitor, [] { init_voutput(1); }},
    {0, has_monitor, monitor_sound_init},
    {0, with_scripts, qnc_init},
    {0, with_scripts, basic_init},

    // The saved settings come back, and from here on changes are kept and told
    {7, always, notify_init},
    {0, always, notify_cgi_init},
    {0, always, svar_stream_init},
    {0, always, forms_init},
    {0, with_scripts, qnc_start_up}, // brings variables of its own, which then get their saved values
    {0, normal, [] { read_sysvars_from_disk(); }},
    {0, always, dbase_init},
    {0, always, user_log_start},
    {0, [] { return config.ram_disk; }, ram_disks_configure},
    {0, normal, vidcfg_load},
    {0, always, firewall_init},
    {0, normal, [] { url_init(); }},
    {0, normal, text_store_init},
    {0, normal, addtext_init},
    {0, normal, io_board_start},
    {0, normal, [] { cbus_start(); }},
    {0, normal, grelay_start},
    {0, normal, zones_start},
    {0, normal, site_state_start},
    {0, normal, audio_channels_start},
    {0, normal, sound_settings_start},
    {0, normal, sound_source_start},
    {0, normal, network_sound_start},
    {0, normal, recorder_start},
    {0, normal, record_trouble_start},
    {0, normal, card_trouble_start},
    {0, normal, vmd_alarms_start},
    {0, normal, vmd_start},
    {0, normal, route_tracking_start},
    {0, normal, track_log_start},
    {0, normal, gps_start},
    {0, normal, gps_test_register},
    {0, normal, netcams_start},
    {0, normal, camera_control_start},
    {0, moves_cameras, telemetry_init},
    {0, normal, remote_cameras_start},
    {0, has_monitor, monitor_keys_start},
    {0, has_monitor, start_voutput},

    // The services, once they have something true to say
    {8, always, console_init},
    {0, always, [] { serial_parser_start(debug_port); }},
    {0, normal, [] { sntp_server_start(123); }},
    {0, always, tn_drv_init},
    {0, always, udp_drv_init},
    {0, normal, multicast_start},
    {0, normal, mcast_announcer_start},
    {0, normal, rtsp_server_init},
    {0, normal, udp_status_init},
    {0, always, logserver_init},
    {0, always, webserver_init},
    {0, always, ftp_server_init},
    {0, always, sshd_init},
    {0, normal, smb_srv_start},
    {0, always, [] { daemon_start(safe_mode() ? "" : "/appdrive/etc/daemons.ini"); }},
    {0, normal, mdns_start},
    {0, normal, snmp_start},
    {0, always, wdog_service_start},
    {0, always, errlog_startup_log},
    {0, with_scripts, qnc_default},
    {0, with_scripts, basic_start},
    {10, always, log_times},
    {0, normal, analytics_run},
    {0, normal, mail_start},
    {0, normal, arc_start},
    {0, normal, unit_reports_start},
    {0, normal, sms_start},
    {0, normal, webcam_start},
    {0, normal, archiver_start},
    {0, normal, camera_reports_start},
    {0, always, housekeeping_start},
    {0, always, announce},
};

} // namespace

const std::span<const start_step> initialisation = initialisation_steps;
const std::span<const start_step> main_task_steps = bring_up_steps;

void take_steps(std::span<const start_step> steps) {
    for (const start_step& step : steps) {
        if (!step.when()) {
            continue;
        }
        if (step.state != 0) {
            system_up_state_update(&step.state);
        }
        step.run();
    }
}
