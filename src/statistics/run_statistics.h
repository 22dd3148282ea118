// Tells the statistics how runs go: when one begins, what each stage takes, how it ends, and how
// well the planner has chosen.
#pragma once

#include "statistics/statistics_service.h"
#include "tasks/run_observer.h"

namespace torvane::statistics {

// The statistics have to live longer than the run.
std::unique_ptr<tasks::RunObserver> observe_run(StatisticsService& statistics,
                                                const tasks::TaskRecord& task);

}  // namespace torvane::statistics
