// Tables of the records that stand above this layer.
#include "base/engine_failure.h"
#include "base/error.h"
#include "json/record.h"

namespace torvane {

JSON_RECORD(ProcessTermination, nullable("exitCode", &ProcessTermination::exit_code),
            optional("windowsStatus", &ProcessTermination::windows_status),
            optional("signal", &ProcessTermination::signal),
            optional("coreDumped", &ProcessTermination::core_dumped));

JSON_RECORD(FailureFacts, sparse("names", &FailureFacts::names),
            sparse("words", &FailureFacts::words), sparse("file", &FailureFacts::file),
            sparse("advice", &FailureFacts::advice));

}  // namespace torvane
