// Ends what this program has started when the program itself is killed and can't do it any more.
#pragma once

namespace torvane::platform {

// From now on the process group ends at the latest with this program, however that ends.
void guard_process_group(int group);
// Call it while the group's first process has not been waited for: its number is free afterwards.
void release_process_group(int group);

}  // namespace torvane::platform
