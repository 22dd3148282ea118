#include "pipeline/state/artifact_manifest.h"

#include "json/record.h"

namespace torvane::pipeline {

JSON_RECORD(ArtifactFile, required("relativePath", &ArtifactFile::relative_path),
            defaulted("fileType", &ArtifactFile::file_type),
            required("fileSize", &ArtifactFile::file_size),
            optional("modifiedNanos", &ArtifactFile::modified_nanos),
            optional("sha256", &ArtifactFile::sha256));

JSON_RECORD(ArtifactManifest, defaulted("attemptId", &ArtifactManifest::attempt_id),
            required("upstreamIdentity", &ArtifactManifest::upstream_identity),
            required("expectedCount", &ArtifactManifest::expected_count),
            nullable("semanticIdentity", &ArtifactManifest::semantic_identity),
            defaulted("artifactIdentity", &ArtifactManifest::artifact_identity),
            required("files", &ArtifactManifest::files));

JSON_RECORD(ArtifactManifestSet, defaulted("version", &ArtifactManifestSet::version),
            defaulted("entries", &ArtifactManifestSet::entries));

}  // namespace torvane::pipeline
