# Writes the files of a folder into a C++ source: cmake -DFOLDER=web -DOUTPUT=webpages.cpp -P embed.cmake
file(GLOB_RECURSE files RELATIVE ${FOLDER} ${FOLDER}/*)
set(arrays "")
set(rows "")
set(number 0)
foreach(name ${files})
    file(READ ${FOLDER}/${name} bytes HEX)
    string(REGEX REPLACE "([0-9a-f][0-9a-f])" "0x\\1," bytes "${bytes}")
    string(APPEND arrays "constexpr unsigned char file${number}[] = {${bytes}0};\n")
    string(APPEND rows "    {\"${name}\", {reinterpret_cast<const char*>(file${number}), sizeof file${number} - 1}},\n")
    math(EXPR number "${number} + 1")
endforeach()
file(WRITE ${OUTPUT} "#include \"websrv/webpages.h\"\n\nnamespace {\n\n${arrays}\n"
     "const web_page pages[] = {\n${rows}};\n\n} // namespace\n\n"
     "std::span<const web_page> web_pages() {\n    return pages;\n}\n")
