// What engines write when something goes wrong, recognised by their words. Case (of ASCII letters)
// never counts.
#pragma once

#include <string_view>

namespace torvane::engines {

bool is_disk_full_text(std::string_view text);
bool is_database_locked_text(std::string_view text);
// Graphics memory, told in any line of the text; the machine's own memory doesn't count.
bool is_trainer_out_of_memory_text(std::string_view text);
bool is_buffer_too_big_text(std::string_view text);
bool is_device_lost_text(std::string_view text);
bool is_unsupported_feature_text(std::string_view text);
bool is_storage_failure_text(std::string_view text);
bool is_dataset_read_failure_text(std::string_view text);
bool is_no_usable_sparse_model_text(std::string_view text);
bool is_non_finite_loss_text(std::string_view text);
bool is_exception_text(std::string_view text);

// The text is COLMAP's message for a mapper run that made no model, and nothing else.
bool no_sparse_model_error(std::string_view text);
// The line tells of an error that explains more than "no model".
bool is_diagnostic_line(std::string_view line);

}  // namespace torvane::engines
