#include "store/totals.h"

#include "store/realms.h"
#include "unit/steadytime.h"

std::atomic<int32_t> max_prot_part_percent;
notice<bool> protection_full("protection full");

namespace {

std::atomic<int32_t> max_protected_partitions;
std::atomic<int32_t> protected_partitions;
std::atomic<int32_t> reserved_partitions;
std::atomic<int32_t> vidcfg_realms;
std::atomic<int32_t> vid_realms;
std::atomic<int32_t> vid_partitions;
std::atomic<int32_t> vid_storage;
sv_array<int32_t, RECORD_DOMAINS> domain_vid_partitions;
sv_array<int32_t, MAX_REALMS> disabled_realms_reasons;
sv_text<64, MAX_REALMS> disabled_realms;

void show(const char* name, std::atomic<int32_t>& value, int32_t now) {
    if (value.exchange(now) != now) {
        sysvar_changed(name);
    }
}

void show_disabled(int number, int reason, const std::string& text) {
    if (disabled_realms_reasons[size_t(number)].exchange(reason) != reason ||
        disabled_realms.get(number) != text) {
        disabled_realms.set(text, number);
        sysvar_changed("disabled_realms_reasons");
        sysvar_changed("disabled_realms");
    }
}

void check_protection_alarm(const store_totals& totals) {
    static std::atomic<bool> was_full = false;
    const bool full = totals.max_protected > 0 && totals.protected_now >= totals.max_protected;
    if (was_full.exchange(full) != full) {
        protection_full.tell(full);
    }
}

} // namespace

store_totals count_totals() {
    store_totals totals;
    const int32_t now = steady_time();
    int with_room = 0;
    for_each_partition(domain_selector::any, [&](const realm& of, int file) {
        const partition_state& state = of.partitions[size_t(file)];
        const domain_index domain = index_of(of.config.record_domain);
        ++totals.partitions;
        with_room += state.order != 0 || !of.lacks_room; // on the host
        ++totals.of_domain[int(domain)];
        totals.reserved += state.record.protect == PROTECT_RESERVED && domain == domain_index::primary;
        totals.protected_now += state.record.protect != PROTECT_RESERVED && state.is_protected(now);
        totals.storage_mb += of.config.read_only ? 0 : of.config.filesize >> 20;
    });
    totals.max_protected = int(int64_t(with_room) * max_prot_part_percent / 100);
    return totals;
}

store_totals fs_get_totals() {
    std::lock_guard guard(store_lock);
    return count_totals();
}

void count_partitions() {
    const store_totals totals = fs_get_totals();
    show("vid_partitions", vid_partitions, totals.partitions);
    show("vid_storage", vid_storage, totals.storage_mb);
    show("max_protected_partitions", max_protected_partitions, totals.max_protected);
    show("protected_partitions", protected_partitions, totals.protected_now);
    show("reserved_partitions", reserved_partitions, totals.reserved);
    for (size_t domain = 0; domain < RECORD_DOMAINS; ++domain) {
        show("domain_vid_partitions", domain_vid_partitions[domain], totals.of_domain[domain]);
    }
    int used = 0;
    int usable = 0;
    for (int number = 0; number < MAX_REALMS; ++number) {
        std::unique_lock guard(store_lock);
        const realm_pointer entry = realms[size_t(number)];
        const store_status reason = entry && entry->disabled ? entry->reason : STORE_OK;
        used += entry != nullptr;
        usable += entry && !entry->disabled;
        guard.unlock();
        show_disabled(number, reason, reason ? entry->path : "");
    }
    show("vidcfg_realms", vidcfg_realms, used);
    show("vid_realms", vid_realms, usable);
    check_protection_alarm(totals);
}

void totals_init() {
    constexpr sv_flag shown = SV_READ_ONLY;
    create_sysvars<SV_SYSTEM>({
        {"max_prot_part_percent", max_prot_part_percent, 0, sv_within(0, 100).otherwise(10),
         count_partitions},
        {"max_protected_partitions", max_protected_partitions, shown},
        {"protected_partitions", protected_partitions, shown},
        {"reserved_partitions", reserved_partitions, shown},
        {"vidcfg_realms", vidcfg_realms, shown},
        {"vid_realms", vid_realms, shown},
        {"vid_partitions", vid_partitions, shown},
        {"domain_vid_partitions", domain_vid_partitions, shown},
        {"vid_storage", vid_storage, shown},
        {"disabled_realms_reasons", disabled_realms_reasons, shown},
        {"disabled_realms", disabled_realms, shown},
    });
}
