#pragma once

// HTTPS: the web server behind TLS, with the certificate and key of "etc/server.pem".

void https_sysvars_init();
int https_init(); // 0, or -1: the service stays off
