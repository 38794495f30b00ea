#include "pictures/cameraxml.h"

#include "base/xml.h"

#include <gtest/gtest.h>

namespace {

std::string document(const std::string& camera) {
    return "<infoList><info><cameraList>" + camera + "</cameraList></info></infoList>";
}

TEST(CameraXml, TellsWhatIsNewAndListsAll) {
    img_heap_create();
    std::vector<std::string> told;
    camera_described.listen([&told](IMG_STRUCT* img) {
        EXPECT_EQ(img->pic->vid_format, PIC_MODE_XML);
        told.push_back(std::to_string(img->pic->cam) +
                       std::string(reinterpret_cast<const char*>(img->data()), img->size()));
    });
    const std::string gate = document("<camera><id>1</id><title>Gate &amp; yard</title></camera>");
    xml_config_set(camera_number(7), gate);
    xml_config_set(camera_number(7), gate);
    xml_config_set(camera_number(8), "<no document");
    xml_config_set(camera_number(9), document("<camera><id>9</id></camera>"));
    xml_config_set(camera_number(9), "");
    xml_config_set(camera_number(33), gate);
    EXPECT_EQ(told.size(), 3u);
    EXPECT_EQ(told[0], "7" + gate);
    EXPECT_EQ(xml_config_get(camera_number(7)), gate);
    EXPECT_EQ(xml_config_get(camera_number(9)), "");

    const xml_tree all = xml_parse(xml_config_all());
    const xml_node* list = xml_api_child(xml_api_first_child(all.get()), "cameraList");
    EXPECT_EQ(xml_api_to_xml(list),
              "<cameraList><camera><id>7</id><title>Gate &amp; yard</title></camera></cameraList>");
}

} // namespace
