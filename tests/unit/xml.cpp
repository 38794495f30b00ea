#include "base/xml.h"

#include <gtest/gtest.h>
#include <string>

namespace {

using namespace std::string_literals;

const std::string SAMPLE = R"(<a x="1 &lt; 2">t&amp;u<b/>v</a>)";
const std::string SAMPLE_WRITTEN = R"(<a x="1 &lt; 2">t&amp;u<b></b>v</a>)";

std::string rewritten(std::string_view text) {
    const xml_tree root = xml_parse(text);
    const std::string error = xml_error(root.get());
    return error.empty() ? xml_api_to_xml(root.get()) : error;
}

TEST(Xml, WritesWhatItHasRead) {
    const std::pair<std::string, std::string> documents[] = {
        {SAMPLE, SAMPLE_WRITTEN},
        {"<?xml version='1.0'?><?p one?><a>1\r\n2\r3</a><!-- c --><?q?>", "<?p one?>\n<a>1\n2\n3</a>\n<?q?>"},
        {"<a><![CDATA[<b>&amp;]]>&#65;&#x20AC;&#0;&no;&</a>",
         "<a>&lt;b&gt;&amp;amp;A\u20AC&amp;#0;&amp;no;&amp;</a>"},
        {"<a b = 'x\ny' b='2' c d=\"&quot;\"/>", "<a b=\"x y\" c=\"\" d=\"&quot;\"></a>"},
        {"<!DOCTYPE a [<!ENTITY % p 'in'><!ENTITY e 's%p;&lt;'><!-- ] > -->"
         "<!ATTLIST a k (u|v) 'u' n CDATA #IMPLIED f CDATA #FIXED ' f '>]><a k=' v  w '>&e;</a>",
         "<a k=\"v w\" f=\" f \">sin&lt;</a>"},
        {"\xFF\xFE<\0a\0>\0\x3D\xD8\0\xDE<\0/\0a\0>\0"s, "<a>\U0001F600</a>"},
        {"\xFE\xFF\0<\0a\0/\0>"s, "<a></a>"},
    };
    for (const auto& [text, written] : documents) {
        EXPECT_EQ(rewritten(text), written) << text;
    }
}

TEST(Xml, TellsMistakes) {
    std::string doubling = "<!DOCTYPE a [<!ENTITY e0 'eeeeeeee'>";
    for (int i = 1; i < 40; ++i) {
        const std::string inner = "&e" + std::to_string(i - 1) + ";";
        doubling += "<!ENTITY e" + std::to_string(i) + " '" + inner + inner + "'>";
    }
    std::string deep;
    for (int i = 0; i < 100'000; ++i) {
        deep += "<a>";
    }
    const std::pair<std::string, const char*> documents[] = {
        {"", "root tag missing"},
        {"text", "root tag missing"},
        {"<a>\n<b></a>", "unexpected closing tag </a>"},
        {"<a>\n<b>", "unclosed tag <b>"},
        {"<a/>\n<b/>", "markup outside of root element"},
        {"\n<a b='x>", "missing '"},
        {"\n<a b", "missing >"},
        {"\n<a><!-- ", "unclosed <!--"},
        {"\n<a><![CDATA[ ]]", "unclosed <![CDATA["},
        {"\n<!DOCTYPE a [ ", "unclosed <!DOCTYPE"},
        {"\n<!DOCTYPE a [<!ENTITY x '&y;'><!ENTITY y '&x;'>]><a/>", "circular entity declaration &y"},
        {"\n<!DOCTYPE a [<!ATTLIST a b CDATA x>]><a/>", "malformed <!ATTLIST"},
        {"\n<a>< b</a>", "unexpected <"},
        {"\n" + doubling + "]><a>&e39;</a>", "entities too large"},
        {"\n" + deep, "elements too deep"},
    };
    for (const auto& [text, error] : documents) {
        const int line = text.find('\n') == std::string::npos ? 1 : 2;
        EXPECT_EQ(rewritten(text), "[error near line " + std::to_string(line) + "]: " + error);
    }
}

TEST(Xml, TreesCanBeWalkedAndChanged) {
    const xml_tree root = xml_parse("<r>t<a i='1'/><b/><a i='2'/><c/></r>");
    const xml_node* first = xml_api_first_child(root.get());
    EXPECT_STREQ(xml_api_attr(xml_api_next(first), "i"), "2");
    EXPECT_STREQ(xml_api_name(xml_api_sibling(first)), "b");
    EXPECT_STREQ(xml_api_name(xml_api_sibling(xml_api_sibling(first))), "c");
    EXPECT_EQ(xml_api_sibling(xml_api_next(first)), nullptr);
    EXPECT_EQ(xml_api_to_string(root.get()),
              "<r>\r\n\t<a i=\"1\"></a>\r\n\t<a i=\"2\"></a>\r\n\t<b></b>\r\n\t<c></c>\r\n</r>\r\n");

    xml_api_remove(xml_api_child(root.get(), "c"));
    xml_api_set_text(xml_api_add_child(root.get(), "n"), "<");
    xml_api_set_attr(xml_api_child(root.get(), "a"), "i", "3");
    xml_tree moved = xml_api_cut(xml_api_child(root.get(), "b"));
    EXPECT_EQ(xml_api_insert(std::move(moved), xml_api_child(root.get(), "n")), 0);
    EXPECT_EQ(xml_api_to_xml(root.get()), "<r><n><b></b>&lt;</n>t<a i=\"3\"></a><a i=\"2\"></a></r>");

    EXPECT_EQ(xml_api_add_child(nullptr, "x"), nullptr);
    EXPECT_STREQ(xml_api_text(nullptr), "");
    EXPECT_EQ(xml_api_attr(nullptr, "x"), nullptr);
}

TEST(Xml, FindsElementsInPieces) {
    const std::string text = "junk " + SAMPLE + "\r\n" + SAMPLE;
    for (size_t cut = 1; cut < text.size(); ++cut) {
        XML_DOC_INFO info;
        xml_doc_init_info(info, "a");
        int found = 0;
        for (const std::string_view piece :
             {std::string_view(text).substr(0, cut), std::string_view(text).substr(cut)}) {
            for (bool whole = xml_doc_from_buffer(info, piece); whole;
                 whole = xml_doc_from_buffer(info, "")) {
                EXPECT_EQ(xml_api_to_xml(xml_api_parse_doc(info).get()), SAMPLE_WRITTEN);
                xml_doc_clean_buffer(info);
                ++found;
            }
        }
        EXPECT_EQ(found, 2) << cut;
    }
    XML_DOC_INFO info;
    xml_doc_init_info(info, "a");
    for (const char& byte : SAMPLE) {
        EXPECT_EQ(xml_doc_from_buffer(info, {&byte, 1}), &byte == &SAMPLE.back());
    }
}

} // namespace
