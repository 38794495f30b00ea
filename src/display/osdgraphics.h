#pragma once

// Boxes, digital zoom and privacy zones of the segments, as short text commands set them:
//
//     box(ID,SEGMENT,RGB,X1,Y1,X2,Y2);remove(ID,SEGMENT);clear(SEGMENT)
//     setzoom(SEGMENT,PERCENT,X,Y);setzoom_relative(SEGMENT,DX,DY);privacy(SEGMENT,X,Y,X2,Y2)

#include <string_view>

void osdgraphics_command(std::string_view text);
