#pragma once

// One function for each family of protocols, in the file of its name

#include "telemetry/driver.h"

int pelco_driver(const tlm_cam_t& camera, tlm_op operation, int first, int second);
int kalatel_driver(const tlm_cam_t& camera, tlm_op operation, int first, int second);
int panasonic_driver(const tlm_cam_t& camera, tlm_op operation, int first, int second);
int philips_driver(const tlm_cam_t& camera, tlm_op operation, int first, int second);
int sensormatic_driver(const tlm_cam_t& camera, tlm_op operation, int first, int second);
int admatrix_driver(const tlm_cam_t& camera, tlm_op operation, int first, int second);
int vista_driver(const tlm_cam_t& camera, tlm_op operation, int first, int second);
int vantage_driver(const tlm_cam_t& camera, tlm_op operation, int first, int second);
int ernitec_driver(const tlm_cam_t& camera, tlm_op operation, int first, int second);
int samsung_driver(const tlm_cam_t& camera, tlm_op operation, int first, int second);
int ultrak_driver(const tlm_cam_t& camera, tlm_op operation, int first, int second);
int bbv_driver(const tlm_cam_t& camera, tlm_op operation, int first, int second);
int markmercer_driver(const tlm_cam_t& camera, tlm_op operation, int first, int second);
int jvc_driver(const tlm_cam_t& camera, tlm_op operation, int first, int second);
int sanyo_driver(const tlm_cam_t& camera, tlm_op operation, int first, int second);
int vicon_driver(const tlm_cam_t& camera, tlm_op operation, int first, int second);
int visca_driver(const tlm_cam_t& camera, tlm_op operation, int first, int second);
int axis_driver(const tlm_cam_t& camera, tlm_op operation, int first, int second);
int canon_driver(const tlm_cam_t& camera, tlm_op operation, int first, int second);
int sonyip_driver(const tlm_cam_t& camera, tlm_op operation, int first, int second);
