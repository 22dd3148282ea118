// Makes a project of a model that a probe has found. A plain PLY stays where it lies; all else is decoded.
import {
  begin_gaussian_import,
  cancel_gaussian_import,
  complete_gaussian_import,
  read_gaussian_import_chunk,
  write_gaussian_import_chunk,
} from '../program/commands';
import type { ProjectSummary } from '../program/records';
import { convert, type Traffic } from './convert';

interface Found {
  probeId: string;
  modelId: string;
  projectName: string;
}

// However it ends, the program has no import going on afterwards.
export async function import_model(found: Found, tell: (share: number) => void, signal: AbortSignal): Promise<ProjectSummary> {
  signal.throwIfAborted();
  const begun = await begin_gaussian_import({ request: { ...found, colmapId: null } });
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
