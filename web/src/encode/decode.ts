// Turns the formats of other programs into the one PLY that models are kept in, a piece at a time. The
// converter's readers know them all.
import {
  createChunkDataPool,
  readFile,
  readFileInfo,
  ReadStream,
  Transform,
  writeSource,
  type ChunkSource,
  type FileInfo,
  type InputFormat,
  type ReadFileSystem,
} from '@playcanvas/splat-transform';
import type { Tell, Write } from './splats';
import { has_y_up } from './spz_axes';
import { whole } from './whole';

// Some bytes of a file, fewer where it ends. A SOG in a folder has several files.
export type ReadAt = (file: string, offset: number, length: number) => Promise<Uint8Array>;

export interface Source {
  name: string;
  format: InputFormat;
  size: number;
  read: ReadAt;
}

export interface Facts {
  splatCount: number;
  shBands: number;
  model: string | null;
}

class Stream extends ReadStream {
  constructor(private at: number, private end: number, private read: (offset: number, length: number) => Promise<Uint8Array>) {
    super(end < Infinity ? end - at : undefined);
  }

  async pull(target: Uint8Array) {
    const wanted = Math.min(target.length, this.end - this.at);
    if (wanted <= 0) return 0;
    const piece = await this.read(this.at, wanted);
    target.set(piece);
    this.at += piece.length;
    this.bytesRead += piece.length;
    return piece.length;
  }
}

function files_of({ name, size, read }: Source): ReadFileSystem {
  return {
    async createSource(file) {
      const whole = file === name ? size : undefined;
      return {
        size: whole,
        seekable: true,
        read: (start = 0, end = whole ?? Infinity) =>
          new Stream(start, end, (offset, length) => read(file, offset, length)),
        close() {},
      };
    },
  };
}

function facts({ numGaussians, shBands, model }: Pick<FileInfo, 'numGaussians' | 'shBands' | 'model'>): Facts {
  return { splatCount: numGaussians, shBands, model: model === 'default' ? null : model };
}

// What a file says of itself, without reading its splats.
export async function inspect(source: Source): Promise<Facts> {
  const { name: filename, format: inputFormat } = source;
  return facts(await readFileInfo({ filename, inputFormat, fileSystem: files_of(source) }));
}

// Nothing is written for a model that the program refuses by its facts.
export async function decode(source: Source, write: Write, tell: Tell): Promise<Facts> {
  const { name: filename, format: inputFormat } = source;
  // Most readers look at the splats only when they are written.
  const refuse = (failure: Error) => {
    const is_text = failure.message.includes("'ascii'");
    throw new Error(is_text ? '这是文本格式的 PLY。请将它另存为二进制格式。' : '文件已损坏，或不是支持的格式。', { cause: failure });
  };
  const plain = await whole(source).catch(refuse);
  const fileSystem = files_of(plain);
  const [model] = await readFile({ filename, inputFormat, fileSystem }).catch(refuse);
  const found = facts(model!.meta);
  // Its reader takes a damaged one for an empty one.
  if (inputFormat === 'spz' && !found.splatCount && (await inspect(source)).splatCount) refuse(new Error('damaged SPZ'));
  const has = (layer: string) => model!.meta.availableLayers.has(layer as never);
  if (!found.splatCount || !['position', 'geometric', 'color'].every(has)) throw new Error('文件中没有高斯模型。');
  if (found.model === '2dgs' || found.shBands > 3) return found;

  const bytes = found.splatCount * (14 + ((found.shBands + 1) ** 2 - 1) * 3) * 4;
  let written = 0;
  const target = {
    mkdir: async () => {},
    createWriter: () => ({
      get bytesWritten() {
        return written;
      },
      async write(piece: Uint8Array) {
        await write(piece);
        tell(Math.min(1, (written += piece.length) / bytes));
      },
      close() {},
      abort() {},
    }),
  };
  const is_turned = inputFormat === 'spz' && (await has_y_up(source, plain, model!));
  const pool = createChunkDataPool();
  const options = { plyLogitOpacity: true };
  await writeSource({ filename, outputFormat: 'ply', source: only_splats(model!, is_turned), pool, options }, target).catch(refuse);
  await model!.close();
  return found;
}

// Without the columns that other programs add, which a model of ours may not have, and with y down.
function only_splats(model: ChunkSource, is_turned: boolean): ChunkSource {
  const availableLayers = new Set(model.meta.availableLayers);
  availableLayers.delete('other');
  // The converter takes all files for turned about z already.
  const transform = is_turned ? new Transform().fromEulers(0, 180, 0) : model.meta.transform;
  const meta = { ...model.meta, availableLayers, extraColumns: [], comments: undefined, transform };
  return Object.create(model, { meta: { value: meta } }) as ChunkSource;
}
