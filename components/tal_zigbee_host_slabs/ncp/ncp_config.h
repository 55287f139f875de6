// What the co-processor is told after each reset: its configuration values, policies and
// limits. Host loop only.
#pragma once

// A refusal is logged, and the rest is set all the same; it ends when the link does.
void ncpConfigure();
void ncpConfigPrint();  // the sizes that hold
