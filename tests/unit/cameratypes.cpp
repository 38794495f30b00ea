#include "netcams/cameratypes.h"

#include <gtest/gtest.h>

namespace {

TEST(CameraTypes, MakeTheAddressesOfPictures) {
    const std::vector<camera_type> types =
        read_camera_types("# ours\n"
                          "before=any\n"
                          "[Gate camera]\n"
                          "jpg_image_url=<ip>/p.jpg?c=<cam>&r=<res>&x=<odd>\n"
                          "high=4CIF\nmed=CIF\nlow=QCIF\n"
                          "user=op\npassword=secret\nmultiple=True\n"
                          "[Recorder]\n"
                          "mpeg_image_url=<ip>/video\n"
                          "image_url=<ip>/jpeg?fps=<fps>&ms=<jvcfps>\n"
                          "zarno=compatible\nstream=JFIF-raw\n");
    ASSERT_EQ(types.size(), 2u);
    EXPECT_EQ(types[0].name, "Gate_camera");
    EXPECT_EQ(types[0].user + types[0].password, "opsecret");
    EXPECT_TRUE(types[0].has_resolutions);
    const camera_address gate = {"10.0.0.7:8080", 1, 3, 40, 0};
    EXPECT_EQ(expand_camera_url(types[0].jpeg_url, types[0], gate), "10.0.0.7:8080/p.jpg?c=3&r=CIF&x=");
    EXPECT_EQ(types[0].mpeg_url, types[0].jpeg_url);
    EXPECT_EQ(expand_camera_url(types[1].jpeg_url, types[1], gate), "10.0.0.7:8080/jpeg?fps=40&ms=1000");
    EXPECT_EQ(types[1].mpeg_url, "<ip>/video");
    EXPECT_EQ(types[1].native, 2);
    EXPECT_TRUE(types[1].is_raw);
    const std::string copies = camera_type_text(types[0]) + camera_type_text(types[1]);
    EXPECT_EQ(read_camera_types(copies), types);
    EXPECT_EQ(expand_camera_url("10.0.0.7/a.jpg", types[0], gate), "10.0.0.7/a.jpg");
    EXPECT_EQ(expand_camera_url("a<ip", types[0], gate), "a"); // never ends
    for (const auto& [resolution, rate, expected] :
         {std::tuple(0, 1, "4CIF 1000"), {1, 10, "CIF 100"}, {2, 11, "QCIF 66"}, {9, 30, "QCIF 33"}}) {
        EXPECT_EQ(expand_camera_url("<res> <jvcfps>", types[0], {"", resolution, 1, rate, 0}), expected);
    }
}

TEST(CameraTypes, TakeAnotherLogInAndKeepTheRestOfTheirFile) {
    const std::string file =
        "# ours\n[]\nuser=none\n[Gate]\n#user=a comment\nusers=old\nimage_url=<ip>/a\npass=old\n"
        "[Yard]\nuser=yard\npass=yard\n";
    const std::string changed = change_camera_login(file, 0, "op", "a=b#c");
    EXPECT_EQ(changed,
              "# ours\n[]\nuser=none\n[Gate]\nuser=op\npass=a=b#c\n#user=a comment\nimage_url=<ip>/a\n"
              "[Yard]\nuser=yard\npass=yard\n");
    const std::vector<camera_type> types = read_camera_types(change_camera_login(changed, 1, "", ""));
    ASSERT_EQ(types.size(), 2u);
    EXPECT_EQ(types[0].user + types[0].password + types[0].jpeg_url, "opa=b#c<ip>/a");
    EXPECT_EQ(types[1].user + types[1].password, "");
}

TEST(CameraTypes, KeepEachPasswordAsItIs) {
    for (const std::string password : {" two  ", "\"", "\"two\"", "\" two\"", "\"\" two\"\"", "\" \" "}) {
        const std::vector<camera_type> types =
            read_camera_types(change_camera_login("[Gate]\n", 0, "op ", password));
        ASSERT_EQ(types.size(), 1u);
        EXPECT_EQ(types[0].user, "op ");
        EXPECT_EQ(types[0].password, password);
        EXPECT_EQ(read_camera_types(camera_type_text(types[0])), types) << password;
    }
}

TEST(CameraTypes, FindTheHostInWhatPeopleWrite) {
    for (const char* address : {"10.0.0.7:81", "10.0.0.7:81/a.jpg?from=http://b/", "http://10.0.0.7:81/a"}) {
        EXPECT_EQ(address_host(address), "10.0.0.7:81") << address;
    }
    EXPECT_EQ(address_scheme("rtsp://10.0.0.7/a"), "rtsp");
    EXPECT_EQ(address_scheme("10.0.0.7/a?from=http://b/"), "");

    std::string address = "rtsp://op:a+b%2Fc:d@e@10.0.0.7:81/a@b";
    EXPECT_EQ(take_login(address), (camera_login{"op", "a+b/c:d@e"}));
    EXPECT_EQ(address, "rtsp://10.0.0.7:81/a@b");
    EXPECT_EQ(take_login(address), camera_login());
    EXPECT_EQ(address, "rtsp://10.0.0.7:81/a@b");
}

} // namespace
