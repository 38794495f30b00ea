#include "archive/isotree.h"

uint32_t iso_record_size(const iso_node& node) {
    return (uint32_t(node.name.size()) & ~1U) + 34;
}

std::vector<iso_node*> iso_folders(iso_image& image) {
    std::vector<iso_node*> folders = {&image.root};
    for (size_t i = 0; i < folders.size(); ++i) {
        for (const auto& child : folders[i]->children) {
            if (child->is_folder) {
                folders.push_back(child.get());
            }
        }
    }
    return folders;
}

std::vector<iso_node*> iso_files(iso_image& image) {
    std::vector<iso_node*> files;
    for (const iso_node* folder : iso_folders(image)) {
        for (const auto& child : folder->children) {
            if (!child->is_folder) {
                files.push_back(child.get());
            }
        }
    }
    return files;
}

void iso_place_volume(iso_image& image) {
    uint32_t block = ISO_TABLES + image.table_blocks();
    int number = 0;
    for (iso_node* folder : iso_folders(image)) {
        folder->number = ++number;
        folder->extent = block;
        block += folder->blocks();
    }
    for (iso_node* file : iso_files(image)) {
        file->extent = block;
        block += file->blocks();
    }
}
