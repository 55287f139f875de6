// Tells the cloud what the gateway does in its place. Call from any thread; both
// requests wait for the connection, and take turns with the syncs.
#pragma once

// Sends the list of all stored rules of the type, until the cloud has it. It is made
// at the moment of sending, so it is never older than a word about a single rule.
void takeover_upload_schedule(int linkage_type);

// Says which kinds of rules can run here: once after each start, in three tries.
void report_ability();
