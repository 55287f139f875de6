// The pause between two frames that the user has set.
#pragma once

int rori_zigbee_smb_set_del();
