// Makes a project of a model that a probe has found. A plain PLY stays where it lies; all else is decoded.
import {
  begin_gaussian_import,
  cancel_gaussian_import,
  complete_gaussian_import,
  read_gaussian_import_chunk,
  restore_imported_model,
  write_gaussian_import_chunk,
} from '../program/commands';
import type { BegunImport, ProjectSummary } from '../program/records';
import { convert, type Traffic } from './convert';

interface Found {
  probeId: string;
  modelId: string;
  projectName: string;
}

type Tell = (share: number) => void;

// However they end, the program has no import going on afterwards.
export async function import_model(found: Found, tell: Tell, signal: AbortSignal) {
  signal.throwIfAborted();
  return finish(await begin_gaussian_import({ request: { ...found, colmapId: null } }), tell, signal);
}
// For a project that has lost its copy of such a model.
export async function restore_model(projectId: string, tell: Tell, signal: AbortSignal) {
  return finish(await restore_imported_model({ projectId }), tell, signal);
}

async function finish(begun: BegunImport, tell: Tell, signal: AbortSignal): Promise<ProjectSummary> {
  const { importId, sourceName: name, sourceSize: size, sourceFormat: format } = begun;
  const stop = () => cancel_gaussian_import({ importId }).catch(() => {});
  signal.addEventListener('abort', stop);
  try {
    signal.throwIfAborted();
    const traffic: Traffic = {
      read: (file, offset, length) =>
        read_gaussian_import_chunk({ importId, importFile: encodeURIComponent(file), offset, length }),
      write: (offset, piece) => write_gaussian_import_chunk({ importId, offset }, piece),
      adjust: async () => true,
    };
    const unknown = { splatCount: 0, shBands: 0, model: null };
    const facts = begun.needsConversion
      ? await convert({ task: 'decode', format, name, size }, traffic, tell, signal)
      : unknown;
    return await complete_gaussian_import({ request: { importId, ...(facts ?? unknown) } });
  } catch (failure) {
    await stop();
    throw signal.aborted ? signal.reason : failure;
  } finally {
    signal.removeEventListener('abort', stop);
  }
}
