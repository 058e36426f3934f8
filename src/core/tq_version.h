// The release of the system, as users see it.
#pragma once
#define TQ_VERSION "0.79a"
