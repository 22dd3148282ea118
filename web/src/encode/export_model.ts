// Makes the file of an export that the program has begun, for the user and for agents.
import {
  cancel_gaussian_model_export,
  complete_gaussian_model_export,
  listen,
  prepare_gaussian_model_export,
  read_gaussian_model_export_chunk,
  start_gaussian_model_encoding,
  write_gaussian_model_export_chunk,
} from '../program/commands';
import type { ExportedModel, ModelFormat } from '../program/records';
import { convert, type Phase, type TellPhase, type Traffic } from './convert';

interface Wishes {
  adjust: Traffic['adjust'];
  tell: TellPhase;
  signal: AbortSignal;
}

// Null when the user wanted no adjusted model. The export is over in any case, however this ends.
export async function export_model(exportId: string, format: ModelFormat, wishes: Wishes): Promise<ExportedModel | null> {
  const { adjust, tell, signal } = wishes;
  const preparing = 0.2; // of all that there is to do
  const tell_rest = (share: number, phase: Phase) => tell(preparing + (1 - preparing) * share, phase);
  const stop_listening = listen('gaussian-model-export-progress', (step) => {
    if (step.exportId !== exportId || step.progress === null) return;
    if (step.phase === 'preparing') tell((preparing * step.progress) / 100, 'preparing');
    else if (format === 'ply') tell_rest(step.progress / 100, 'encoding');
  });
  const stop = () => cancel_gaussian_model_export({ exportId }).catch(() => {});
  // Preparing can take a while, and the program stops it only when told.
  signal.addEventListener('abort', stop);
  try {
    signal.throwIfAborted();
    const { fileSize: size } = await prepare_gaussian_model_export({ exportId });
    await start_gaussian_model_encoding({ exportId, format });
    if (format === 'ply') return await complete_gaussian_model_export({ exportId });

    const traffic: Traffic = {
      read: (exportFile, offset, length) => read_gaussian_model_export_chunk({ exportId, exportFile, offset, length }),
      write: (offset, piece) => write_gaussian_model_export_chunk({ exportId, offset }, piece),
      adjust,
    };
    const found = await convert({ task: 'encode', format, size }, traffic, tell_rest, signal);
    if (!found) {
      await stop();
      return null;
    }
    const { splatCount, shBands } = found;
    return await complete_gaussian_model_export({ exportId, validation: { splatCount, shBands } });
  } catch (failure) {
    await stop();
    throw signal.aborted ? signal.reason : failure;
  } finally {
    stop_listening();
    signal.removeEventListener('abort', stop);
  }
}
