# The folders of the core, lowest layer first: a folder includes headers of
# those above it in this list only. `zigbee` lies in platform/, all others in
# components/.
set(RORI_CORE_FOLDERS
    runtime
    zigbee
    storage
    network_link
    gw_cntl
    svc_rori_cloud
    smart_frame
    svc_devos
    svc_gw_base
    lan
    subdev
    lan_cluster
    group_scene
    home_security
    scene_linkage
    tal_zigbee_host_slabs
    rori_z3
    zigbee_svc
    dp_engine
    wifi_provisioning
    svc_bt
    engineering
    gateway_replacement
    rori_iot_sdk
    absent
    panel_port
    panel_svc
    cloud_storage
    svc_rori_lan_pro_client
    lan_device
    panel_services
    svc_ctrl_center
    infrared
    panel_scenes
    home_control)

# Both programs link the others. `absent` answers under the names of the folders
# that `kembr` leaves out, so the two never meet in one group.
set(RORI_MASTER_ONLY dp_engine svc_bt engineering gateway_replacement)
set(RORI_KEMBR_ONLY
    absent
    panel_port
    panel_svc
    cloud_storage
    svc_rori_lan_pro_client
    lan_device
    panel_services
    svc_ctrl_center
    infrared
    panel_scenes
    home_control)
