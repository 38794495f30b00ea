#include "telemetry/driver.h"

#include <algorithm>
#include <numeric>

std::atomic<int32_t> telm_offset = 0;

namespace {

std::atomic<int> matrix_monitor = 0;

constexpr const char* status_texts[] = {
    "Success",
    "Bad Parameter",
    "Camera Busy",
    "Telemetry Off",
    "In Queue Full",
    "Out Queue Full",
    "Unsupported Cmd",
    "Bad Protocol",
    "Bad Context",
    "Init Fail",
    "COM Port Not Assigned",
    "COM Port Not Configured",
    "Response timeout",
    "Internal Comms Failure",
    "Interface mis-match",
    "Inavlid response packet",
    "Response LRC mismatch",
    "Unexpected type of response",
    "Miscellaneous Error",
};

} // namespace

const char* tlm_status_text(int status) {
    return status_texts[std::clamp(-status, 0, int(std::size(status_texts)) - 1)];
}

int tlm_address(const tlm_cam_t& camera) {
    return camera.number.number() + telm_offset - (camera.row->numbering == tlm_numbering::from_0);
}

int tlm_get_matrix_context() {
    return matrix_monitor;
}

void tlm_set_matrix_context(int monitor) {
    matrix_monitor = monitor;
}

std::string tlm_bytes(std::initializer_list<int> values) {
    return {values.begin(), values.end()};
}

uint8_t tlm_sum(std::string_view bytes) {
    return uint8_t(std::accumulate(bytes.begin(), bytes.end(), 0));
}

bool tlm_change_bits(std::span<const tlm_bits> rows, tlm_op operation, std::span<uint8_t> bytes) {
    const auto row = std::ranges::find(rows, operation, &tlm_bits::operation);
    if (row == rows.end()) {
        return false;
    }
    bytes[row->byte] = uint8_t((bytes[row->byte] & ~row->clears) | row->sets);
    return true;
}

int tlm_accept(tlm_op operation, int first, int second) {
    const bool has_bad_state = second < 0 || second > 1;
    switch (operation) {
    case tlm_op::aux_control:
        return first > 9 || has_bad_state ? TLM_BAD_PARAMETER : TLM_SUCCESS;
    case tlm_op::define_zone:
        return first < 1 || first > 8 || has_bad_state ? TLM_BAD_PARAMETER : TLM_SUCCESS;
    default:
        return TLM_SUCCESS;
    }
}
