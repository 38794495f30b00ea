#include "base/text.h"
#include "commands/mci.h"
#include "commands/mcigroups.h"
#include "commands/vt100.h"
#include "hub/command.h"
#include "hub/config.h"

namespace {

constexpr const char* MAIN_HELP = R"(
HELP          show this help screen
HELP\CAL      show the calibration help screen
HELP\NETWORK  show the network help screen
HELP\PPP      show the PPP help screen
HELP\CONFIG   show the machine configuration help screen
HELP\VIDEO    show the video help screen
SET\HELP      show the SET command help screen
ENQUIRE\HELP  show the ENQUIRE command help screen
SAVE          save modified variables to EEPROM
STORE         save modified variables to EEPROM
STATUS        show status & variables
TIME          show the current time
)";

constexpr const char* SET_HELP = R"(SET\BOARD_REV\<rev>  set the hardware board revision
SET\BS8418\<on/off>  set BS8418 default values
SET\FSTORE\<NONE/T2FM/C5FMf>  set framestore type
SET\HELP             show this help screen
SET\RAW_ALARM\<on/off>  set raw alarm or BS4737 operation
SET\STANDARD\<std>   set the video standard PAL or NTSC
)";

constexpr const char* ENQUIRE_HELP = R"(ENQUIRE\ACCOUNT      show the account code
ENQUIRE\APPDRIVE     show the application drive letter
ENQUIRE\APPLICATION  show the application name
ENQUIRE\ARC_HOST     show the ARC hostname
ENQUIRE\ARC_ID       show the system ID to the ARC
ENQUIRE\ARC_IP\n     show the ARC IPaddress for PPP port n
ENQUIRE\ARC_PORT     show the ARC network reporting port n
ENQUIRE\ARC_PROFILE  show the dial profile for the ARC
ENQUIRE\BASE_IP      show the IP address of PPP Link1
ENQUIRE\BOARD_REV    show the board revision
ENQUIRE\BS8418       enquire BS8418 default operation enable
ENQUIRE\BUILD_OPT    show the Build Options mask
ENQUIRE\CAL_COUNTER  show the calibration count
ENQUIRE\COAX_TLM     show the enable/disable state
ENQUIRE\DATADRIVE    show the datadrive drive letter
ENQUIRE\DNS_PRI      show the IP address of the primary DNS
ENQUIRE\DNS_SEC      show the IP address of the secondary DNS
ENQUIRE\ETHER_IP     show the Ethernet IP address of the system
ENQUIRE\ETHER_PORT    show the Ethernet port settings
ENQUIRE\FIRST_CAL    show the first calibration date
ENQUIRE\FTPDRIVE     show the default FTP drive letter
ENQUIRE\FTPSTORE     show the type of framestore card fitted
ENQUIRE\GATEWAY      show the IP address of the gateway
ENQUIRE\HELP         show this help screen
ENQUIRE\LAST_CAL     show the last calibration date
ENQUIRE\MAC_ID\device  show the MAC address of the system
ENQUIRE\MODEM\n      show the modem type on PPP port n
ENQUIRE\NVRDRIVE     show the default NV RAM drive letter
ENQUIRE\OPERATOR_ID  show the operator ID from the last calibration
ENQUIRE\PCB_SNUM      show the PCB serial number
ENQUIRE\PHONE\n      show the phone number for PPP port n
ENQUIRE\RAW_ALARM    show alarm contact operation
ENQUIRE\SERIAL_MODE\n show the selected mode for serial port n
ENQUIRE\SNUM         show the machine serial number
ENQUIRE\SPOT_MONITOR show the spot monitor output
ENQUIRE\STANDARD     show the video standard
ENQUIRE\SUBNET       show the IP subnet mask
ENQUIRE\SYSTEM       show the system name
ENQUIRE\SYS_CAMS     show the number of video inputs
ENQUIRE\SYS_VAR\<name> show the value of the specified system variable
ENQUIRE\TEMPDRIVE    show the drive letter for temp drive
ENQUIRE\TERM         show the current camera termination mask
ENQUIRE\TEST_JIG     show the last calibration jig number
ENQUIRE\TEST_STAGE   show the current test stage
ENQUIRE\TIMEZONE     show the timezone INI filename
ENQUIRE\USERNAME     show the username 
ENQUIRE\WEBDRIVE     show the drive letter for webpages
)";

// The first line stands behind the name of the product.
constexpr const char* VIDEO_HELP = R"( Video Commands
SET\STANDARD Sets video stadard to PAL(0) or NTSC(1)
VIDSAVE      Saves the current video setup to EEPROM
VIDSET\path\code\value  Sets up a video register
        path 0-3 to specify codec & preselector
        code 1 = contrast (0x000..0x1FF)
             2 = brightness(0x00..0xFF)
             3 = sat_u (0x000..0x1FF)
             4 = sat_v (0x000..0x1FF)
             5 = hue  (0x000..0x1FF)
VIDGET\path\code  Report the value of a video register
)";

constexpr const char* CONFIG_HELP = R"( Machine Configuration
ACCOUNT\<name code>\<site number>  set the account code name
APPLICATION\<name>           set the application name
APPDRIVE\<drive letter>      set the application drive
ARC_HOST\<hostname>          set the default ARC hostname (or IP address)
ARC_ID\<identification>      set the unique ID for ARC reporting
ARC_PORT\<netwrok port>      set the network port for ARC reporting
ARC_PROFILE\<profile>        set the default profile to connect to the ARC
DATADRIVE\<drive letter>     set the data drive
FORMAT\drive letter          formats the specified drive
FTPDRIVE\<drive letter>      set the default ftp drive
NVRDRIVE\<drive letter>      set the default non-volatile RAM drive
TEMPDRIVE\<drive letter>     set the temp drive
WEBDRIVE\<drive letter>      set the default web drive
SECURITY\<port>\<mode>       enable/disable passwords on Command Line Interface
           port ENG     engineering telnet server  
                DEBUG   serial debug port
           mode PASS    password required  
                OPEN    no password required
                OFF     feature disabled
SERIAL_MODE\COM<port>\<mode>    set serial port mode
           port 1 - max supported by platform
           mode DISABLED  
                DEBUG   serial debug output (port 1 default)
                PPP     serial PPP connection (port 2 default)
                ENHCOM  enhanced communicator (port 3 default)
                TELEM   serial telemetry control (port 4 default)
                GENERAL general purpose serial IO
                DAL100  DAL audio output (port 3 or 4 only)
                DAL200  DAL audio output (port 3 or 4 only)
SET_TERM\<camera mask>       HEX value to enable/disable termination
SET_TIME\YY\MM\DD\HH\MM      set the RTC
SYSTEM\<name>                set the system name
TIMEZONE\<filename>          set the timezone INI filename
USERNAME\<name>              set the software username
)";

constexpr const char* PPP_HELP = R"( PPP setup
ARC_IP\<port>\aaa\bbb\ccc\ddd    set the IP address of the ARC
MODEM\COM<port>\<product code>      set the modem product code
  Use MODEMS command to list valid modem product codes
PASSWORD\<old>\<new>\<new>       update the password
PHONE\<port>\<number>            set the ARC phone numbers
)";

constexpr const char* NETWORK_HELP = R"( Network Setup
ETH0_GATEWAY\aaa\bbb\ccc\ddd     set the IP address of the gateway
ETH1_GATEWAY\aaa\bbb\ccc\ddd     set the IP address of the gateway
BASE_IP\aaa\bbb\ccc\ddd     set the base IP address of the PPP links
DNS_PRI\aaa\bbb\ccc\ddd    )"
                                     "\t"
                                     R"(set the primary DNS IP address
DNS_SEC\aaa\bbb\ccc\ddd     set the secondary DNS IP address
ETH0_IP\aaa\bbb\ccc\ddd    set the ethernet IP address
ETH1_IP\aaa\bbb\ccc\ddd    set the ethernet IP address
ETH0_MAC\device\aa\bb\cc\dd\ee\ff    set the MAC address (values in hex)
ETH1_MAC\device\aa\bb\cc\dd\ee\ff    set the MAC address (values in hex)
ETH0_SUBNET\aaa\bbb\ccc\ddd      set the subnet mask
ETH1_SUBNET\aaa\bbb\ccc\ddd      set the subnet mask
ETHER_MASK\<hex>                set bitmask of enabled ports eg 3 to enable 0&1
ETHER_PORT\<port>\<speed>\<mode>  set ethernet port settings
                                  <port> ethernet port number 0 or 1
                                  <speed> 10 or 100, 0 enables autonegotiation
                                  <mode> full or half for duplex/simplex operation
Deprecated commands -set eth0 parameters
ETHER_IP\aaa\bbb\ccc\ddd     set the IP address of the gateway
GATEWAY\aaa\bbb\ccc\ddd     set the IP address of the gateway
MAC_ID\device\aa\bb\cc\dd\ee\ff    set the MAC address (values in hex)
SUBNET\aaa\bbb\ccc\ddd      set the subnet mask
)";

constexpr const char* CAL_HELP = R"( Test and Calibration
ALARM_TEST                   Check the alarm inputs with known resistors
BUILD_OPT\<hex mask>         set build option bitmask
                             bit 0  - not used                      0x0001
                             bit 1  - not used                      0x0002
                             bit 2-4  - Processor crystal Frequency
                             bit 5  - Techwell quad codec fitted    0x0020
                             bit 6  - not used                      0x0040
                             bit 7  - not used                      0x0080
                             bits 8-10  - board revision
                             bit 11 - SET if spot monitor supported 0x0800
                             bit 12 - SET if video out supported    0x1000
                             bit 13 - SET if G-Sensor fitted)"
                                 "\t\t"
                                 R"(0x2000
CAL_ERROR\<presel>           report deviation from video defaults 
                             returns CAL_ERROR\presel\black\white
CBUS_CHECK\<address>         check for connection of specified module
CHROMA_GAIN\<input>          automatic gain calibration
LUMA_GAIN\<input>\<signal>   automatic gain calibration
                             input 0 - camera 1
                             input 1 - camera 2 etc
                             signal 0 - 100% colour bars
                             signal 1 - field square wave
                             signal 2 - black burst
                             signal 3 - white level
OPERATOR_ID\<string>         set the operator ID
PCB_SNUM\<serial>            set the PCB serial number
REL_DRIVE\<channel>\<value>  drive the relay to the specified state
SERIAL_CHECK\<port1>\<port2> loopback test across serial ports
SNUM\<serial>                set the machine serial number
SYS_CAMS\<cameras>           set the number of video inputs
TACHO                         read the tacho pulse input
TEST_JIG\<string>            set the test jig identifier
TEST_STAGE\<stage>           set the current test stage
VID_SEL\<channel>            select <channel> for calibration
)";

void show(std::string_view text) {
    for (const std::string_view line : str_split(text.substr(0, text.size() - 1), "\n")) {
        console_printf("%s\r\n", std::string(line).c_str());
    }
}

int show_topic(const char* text) {
    vt100_clear_screen();
    show(config.product_name + text);
    mci_show_main_help();
    return 0;
}

template <const char* const& TEXT> int topic(const mci_message&) {
    return show_topic(TEXT);
}

template <void (*SHOW)()> int screen(const mci_message&) {
    SHOW();
    return 0;
}

} // namespace

void mci_show_main_help() {
    show(MAIN_HELP);
}

void mci_show_set_help() {
    vt100_clear_screen();
    show(SET_HELP);
}

void mci_show_enquire_help() {
    vt100_clear_screen();
    show(ENQUIRE_HELP);
}

void mci_help_init() {
    mci_add(mci_table::set, {{"HELP", screen<mci_show_set_help>}});
    mci_add(mci_table::enquire, {{"HELP", screen<mci_show_enquire_help>}});
    mci_add(mci_table::help, {{"CAL", topic<CAL_HELP>},
                              {"NETWORK", topic<NETWORK_HELP>},
                              {"PPP", topic<PPP_HELP>},
                              {"CONFIG", topic<CONFIG_HELP>},
                              {"VIDEO", topic<VIDEO_HELP>}});
}
