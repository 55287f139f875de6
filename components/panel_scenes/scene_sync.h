// Keeps the scenes equal to the cloud's rules.
//
// All are fetched a second after a connect, after "family_init_ok", after a change of the
// language, and when the cloud asks for it. Its notices add, change, hide or delete one. Syncs
// and notices are jobs of scene_jobs(), and a request that fails changes nothing.
#pragma once

int rori_iot_scene_sync_init();
int rori_iot_scene_event_init();  // after it
