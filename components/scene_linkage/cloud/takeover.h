// Tells the cloud what the gateway does in its place. Call from any thread; both
// requests wait for the connection, and take turns with the syncs.
#pragma once

// Sends the list of all stored rules of the type, until the cloud has it. It is made
// at the moment of sending, so it is never older than a word about a single rule.
void takeover_upload_schedule(int linkage_type);

// Puts the stored rules in force (run/rule_set.h), and then sends that list, if wanted.
// Only the first call counts, unless it found no rule and told nobody.
enum class RULE_UPLOAD_E { no, yes };
void scene_linkage_rule_local_parse(int linkage_type, RULE_UPLOAD_E upload);

// Says which kinds of rules can run here: once after each start, in three tries.
void report_ability();
