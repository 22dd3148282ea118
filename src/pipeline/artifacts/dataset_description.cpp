#include "pipeline/artifacts/dataset_description.h"

#include "json/record.h"
#include "platform/random.h"
#include "project/document.h"

namespace torvane::pipeline {

JSON_RECORD(TrainingDataset, required("path", &TrainingDataset::path),
            required("has_erp", &TrainingDataset::has_erp),
            required("max_edge", &TrainingDataset::max_edge),
            required("reference", &TrainingDataset::reference),
            defaulted("derivation_version", &TrainingDataset::derivation_version));

Result<DatasetDescription> load_dataset_description(const Path& dataset) {
  const auto document = json::read_file<json::Value>(dataset / kDatasetDescription);
  if (!document)
    return fail(
        document.error().with_io_context("training_preparation_operation=read_dataset_identity\n"
                                         "path_role=training_dataset_manifest"));
  const json::Array* parts = document->array();
  const std::string* identity = parts && parts->size() == 2 ? (*parts)[0].string() : nullptr;
  if (!identity || identity->empty()) return damaged("Missing training dataset identity");
  auto described = TRY(json::from_value<TrainingDataset>((*parts)[1]));
  return DatasetDescription{.identity = *identity, .dataset = std::move(described)};
}

Result<> save_dataset_description(const DatasetDescription& description) {
  // As text in between, which keeps the members' order.
  const auto dataset = TRY(json::read<json::Value>(TRY(json::compact_text(description.dataset))));
  return project::save_json_document(description.dataset.path / kDatasetDescription,
                                     json::Value(json::Array{description.identity, dataset}));
}

Result<> set_dataset_description_aside(const Path& dataset) {
  const Path file = dataset / kDatasetDescription;
  if (!platform::path_exists(file)) return {};
  return platform::move_new(file, dataset / fmt::format("inputs-dataset.previous-{}.json",
                                                        platform::random_uuid().text()));
}

}  // namespace torvane::pipeline
