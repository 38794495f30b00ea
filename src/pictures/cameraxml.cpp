#include "pictures/cameraxml.h"

#include "base/text.h"
#include "base/xml.h"
#include "os/timerfn.h"
#include "unit/unitclock.h"
#include "video/cameras.h"

#include <algorithm>
#include <array>
#include <mutex>
#include <vector>

notice<IMG_STRUCT*> camera_described("camera described");

namespace {

std::mutex lock;
std::array<std::string, MAX_CAMERAS> documents;

void add_text(xml_node* to, std::string_view name, std::string_view text) {
    xml_api_set_text(xml_api_add_child(to, name), text);
}

// The frame of all such documents, and in it the list that cameras are put into
xml_tree new_document(xml_node*& cameras) {
    xml_tree root = xml_api_new("infoList");
    xml_node* info = xml_api_add_child(root.get(), "info");
    add_text(info, "timeStamp", utc_time_text(time_current_secs(), "%Y-%m-%dT%H:%M:%SZ"));
    cameras = xml_api_add_child(info, "cameraList");
    return root;
}

// What the unit itself knows of a camera
xml_tree describe(camera_number camera) {
    xml_tree described = xml_api_new("camera");
    add_text(described.get(), "id", std::to_string(camera.number()));
    add_text(described.get(), "title", safe_get_cam_title(camera));
    const std::string configuration = get_camconfig(camera);
    for (const std::string_view pair : str_split(configuration, ";")) {
        if (const size_t equals = pair.find('='); equals != pair.npos) {
            add_text(described.get(), pair.substr(0, equals), pair.substr(equals + 1));
        }
    }
    return described;
}

xml_node* find_cameras(const xml_node* root) {
    return xml_api_child(xml_api_child(root, "info"), "cameraList");
}

// Held once; null when there is no memory for it
IMG_STRUCT* make_picture(camera_number camera, const std::string& document) {
    IMG_STRUCT* img = create_image_structure(sizeof(pic_struct) + document.size());
    if (!img) {
        return nullptr;
    }
    img->pic->version = PIC_VERSION;
    img->pic->cam = camera.number();
    img->pic->vid_format = PIC_MODE_XML;
    pic_header_fill_now(img->pic, int32_t(document.size()));
    std::ranges::copy(document, img->data());
    imgrequest_hold_image_structure(img);
    return img;
}

void tell_readers(camera_number camera, const std::string& document) {
    IMG_STRUCT* img = make_picture(camera, document);
    if (!img) {
        return;
    }
    camera_described.tell(img);
    imgrequest_release_image_structure(img);
}

// The documents follow the cameras' titles and sizes.
void update_documents(int32_t, uintptr_t) {
    static std::array<std::string, MAX_CAMERAS> known;
    for (const camera_number camera : mask64::first(camera_count()).cameras()) {
        xml_tree now = get_cam_mode(camera) != CAMERA_UNUSED ? describe(camera) : nullptr;
        const std::string text = xml_api_to_xml(now.get());
        if (text != known[camera.index()]) {
            known[camera.index()] = text;
            xml_node* cameras = nullptr;
            const xml_tree document = new_document(cameras);
            xml_api_insert(std::move(now), cameras);
            xml_config_set(camera, text.empty() ? "" : xml_api_to_xml(document.get()));
        }
    }
}

} // namespace

void xml_config_init() {
    timerfn_add_second_hook(update_documents, 0);
}

void xml_config_set(camera_number camera, const std::string& document) {
    if (!camera.is_valid()) {
        return;
    }
    std::unique_lock guard(lock);
    std::string& own = documents[camera.index()];
    const bool is_new = own != document;
    own = document;
    guard.unlock();
    if (is_new && !document.empty()) {
        tell_readers(camera, document);
    }
}

std::string xml_config_get(camera_number camera) {
    std::lock_guard guard(lock);
    return camera.is_valid() ? documents[camera.index()] : "";
}

IMG_STRUCT* xml_config_picture(camera_number camera) {
    const std::string document = xml_config_get(camera);
    return document.empty() ? nullptr : make_picture(camera, document);
}

std::string xml_config_all() {
    xml_node* cameras = nullptr;
    const xml_tree all = new_document(cameras);
    for (const camera_number camera : EVERY_CAMERA.cameras()) {
        const xml_tree document = xml_parse(xml_config_get(camera));
        xml_tree described = xml_api_cut(xml_api_child(find_cameras(document.get()), "camera"));
        xml_api_set_text(xml_api_child(described.get(), "id"),
                         std::to_string(camera.number())); // elsewhere it has another
        xml_api_insert(std::move(described), cameras);
    }
    return xml_api_to_xml(all.get());
}
