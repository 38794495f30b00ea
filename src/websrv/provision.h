#pragma once

// What the web server needs on the card and finds missing is made at the start: realms, certificate and
// pages.

inline constexpr const char* SERVER_PEM = "/appdrive/etc/server.pem";
inline constexpr const char* DH_PEM = "/appdrive/etc/dh1024.pem";

void web_provision();
