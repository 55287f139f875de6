// Automation rules: "when the door opens, the light goes on". The user makes them
// in the app; the gateway keeps a copy and runs them itself, also without the cloud.
//
//   rule/    what a rule is, and how it is read
//   run/     the rules in force: reports in, commands out
//   store/   the copy on disk
//   cloud/   keeping the copy up to date, and telling what runs here
//
// docs/rules.md follows a rule and a report through the files.
#pragma once

// Puts this gateway's stored rules in force, and needs no link for it. The cloud's
// and the phones' commands are left out in the installer's mode. Later calls do
// nothing; call from one thread at a time.
int scene_linkage_init();
