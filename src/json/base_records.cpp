// Tables of the records that stand above this layer.
#include "base/engine_failure.h"
#include "json/record.h"

namespace torvane {

JSON_RECORD(ProcessTermination, nullable("exitCode", &ProcessTermination::exit_code),
            optional("windowsStatus", &ProcessTermination::windows_status),
            optional("signal", &ProcessTermination::signal),
            optional("coreDumped", &ProcessTermination::core_dumped));

}  // namespace torvane
