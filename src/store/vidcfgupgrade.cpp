#include "store/vidcfgupgrade.h"

#include "base/path.h"
#include "drives/allocation.h"
#include "drives/vidcfg.h"
#include "hub/cgi.h"
#include "os/log.h"
#include "store/realmconfig.h"
#include "store/realmsetup.h"
#include "store/variables.h"
#include "sysvars/forms.h"

namespace {

bool convert(const named_realm& realm) {
    const realm_config& config = realm.config;
    if (fs_add_full_realm(realm.path, config.filesize, config.part_offset, config.record_domain) != 1) {
        return false;
    }
    log_printf(LOG_DEBUG, "FSIMAGEP: conversion of realm %s: success, allocating device\n",
               realm.path.c_str());
    const bool allocated = vid_allocate(path_root(realm.path)) == 1;
    log_printf(LOG_DEBUG, "FSIMAGEP: allocation of realm %s: %s\n", realm.path.c_str(),
               allocated ? "success" : "failed");
    return allocated;
}

int upgrade(web_answer& to, const web_query<>&) {
    log_printf(LOG_DEBUG, "FSIMAGEP: execute vidcfg upgrade process\n\n");
    std::vector<named_realm> realms;
    if (vid_storage_web_override || !read_video_configuration(vidcfg_path(), realms)) {
        log_printf(LOG_DEBUG, "FSIMAGEP: old system is not in use, no upgrade required.\n");
        return to.text("true");
    }
    log_printf(LOG_DEBUG, "FSIMAGEP: found %d realms for conversion, converting\n", int(realms.size()));
    bool all = true;
    for (size_t i = 0; i < realms.size(); ++i) {
        log_printf(LOG_DEBUG, "FSIMAGEP: converting realm %d: %s\n", int(i), realms[i].path.c_str());
        all = convert(realms[i]) && all;
    }
    if (all) {
        vid_storage_web_override = 1;
        vid_storage_web_upgrade = 1;
        sysvar_changed("vid_storage_web_override");
        sysvar_changed("vid_storage_web_upgrade");
        schedule_update_svars();
        log_printf(LOG_DEBUG, "FSIMAGEP: upgrade process successful\n");
    }
    return to.text(all ? "1" : "0");
}

} // namespace

void vidcfg_upgrade_init() {
    web_cgi_register("vidcfg_upgrade.cgi", upgrade);
}
