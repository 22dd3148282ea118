#include "activity/event.h"

#include "json/pointer.h"

namespace torvane::activity {

JSON_RECORD(PipelineOperation, optional("sourceId", &PipelineOperation::source_id),
            required("id", &PipelineOperation::id),
            required("attempt", &PipelineOperation::attempt));

JSON_RECORD(
    PipelineEvent, optional("operation", &PipelineEvent::operation),
    nullable("taskId", &PipelineEvent::task_id), nullable("runId", &PipelineEvent::run_id),
    defaulted("revision", &PipelineEvent::revision), required("sequence", &PipelineEvent::sequence),
    required("timestamp", &PipelineEvent::timestamp), required("kind", &PipelineEvent::kind),
    required("level", &PipelineEvent::level), required("stage", &PipelineEvent::stage),
    optional("substage", &PipelineEvent::substage), nullable("engine", &PipelineEvent::engine),
    required("progress", &PipelineEvent::progress).or_null(),
    nullable("stageProgress", &PipelineEvent::stage_progress),
    required("indeterminate", &PipelineEvent::indeterminate),
    required("message", &PipelineEvent::message), nullable("current", &PipelineEvent::current),
    nullable("total", &PipelineEvent::total), nullable("unit", &PipelineEvent::unit),
    required("elapsedMs", &PipelineEvent::elapsed_ms),
    nullable("acceleration", &PipelineEvent::acceleration),
    optional("runtime", &PipelineEvent::runtime));

}  // namespace torvane::activity
