// Matter devices that the cloud gives this gateway.
#pragma once

int subdev_matter_init();
