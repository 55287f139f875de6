// What subdev_sigmesh.cpp needs of the keys; their other calls are in subdev_sigmesh.h.
#pragma once

void sigmesh_keys_load();
