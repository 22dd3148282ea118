// One model file in the browser's hands, and the program's part in looking at it: OpenModel asks for its
// bytes and gives its edits, and here both stay in the page.
import { convert } from '../encode/convert';
import { has_bit, type Bits } from '../model/bits';
import { pieces_of, read_splats } from '../model/read';
import type { GaussianEditing, GaussianFileFormat, GaussianPreview, ModelFormat } from '../program/records';
import { answer_with } from '../program/call';

const never = new AbortController().signal;

const reader = (files: Record<string, Blob>) => (file: string, offset: number, length: number) =>
  files[file]!.slice(offset, offset + length).arrayBuffer();

// Whether its header is one that can be read without decoding.
async function is_plain(file: Blob) {
  let is_read = false;
  const begin = () => ((is_read = true), () => {});
  await read_splats(pieces_of(new Response(file.slice(0, 1 << 20))), begin).catch(() => {}); // it's cut off
  return is_read;
}

// A PLY of the dialect that models are kept in, whatever the file is.
export async function as_ply(file: Blob, name: string): Promise<Blob> {
  const extension = name.split('.').at(-1)!.toLowerCase();
  if (extension === 'ply' && (await is_plain(file))) return file;
  const format = extension === 'ply' ? 'compressedPly' : (extension as GaussianFileFormat);
  const parts: Blob[] = [];
  const write = async (_: number, piece: Uint8Array<ArrayBuffer>) => void parts.push(new Blob([piece]));
  const traffic = { read: reader({ [name]: file }), write, adjust: async () => true };
  await convert({ task: 'decode', format, name, size: file.size }, traffic, () => {}, never);
  return new Blob(parts);
}

export function answer_for(file: Blob) {
  let editing: GaussianEditing = { crop: null, revision: 0, sourceSplatCount: 0, deletedCount: 0, cleanup: null };
  const answers: Record<string, (args: never, headers: Headers) => unknown> = {
    prepare_gaussian_preview: ({ projectId }: { projectId: string }): GaussianPreview => ({
      projectId, modelPath: '', assetPath: null, format: 'ply', fileSize: file.size, splatCount: 0, transform: null,
      editing, editMaskAssetPath: null, readToken: projectId, referenceView: null, referenceViewUnavailable: null,
      photographed: null, standsUpright: true,
    }),
    read_gaussian_preview_chunk(_, headers) {
      const offset = Number(headers.get('x-kestrano-offset'));
      return file.slice(offset, offset + Number(headers.get('x-kestrano-length')));
    },
    begin_gaussian_edit_save: ({ editState }: { editState: Pick<GaussianEditing, 'crop'> }) => {
      editing = { ...editing, crop: editState.crop, revision: editing.revision + 1 };
      return { editId: '', expectedMaskBytes: 0 };
    },
    commit_gaussian_edit_save: () => editing,
  };
  answer_with(async (name, { body, headers }) => {
    const args = (typeof body === 'string' ? JSON.parse(body) : null) as never;
    const reply = answers[name]?.(args, new Headers(headers)) ?? null;
    return reply instanceof Blob ? new Response(reply) : Response.json(reply);
  });
}

// What is left of the model, in the asked format. Null: it lies too far out for SPZ, and may not be moved.
export async function save_as(
  format: ModelFormat,
  file: Blob,
  kept: Bits,
  wishes: { adjust: () => Promise<boolean>; tell: (share: number) => void; signal: AbortSignal },
): Promise<Blob | null> {
  const source = await without_deleted(file, kept);
  if (format === 'ply') return source;
  const files = { source, output: new Blob() };
  const write = async (_: number, piece: Uint8Array<ArrayBuffer>) => {
    files.output = new Blob([files.output, piece]);
  };
  const read = (name: string, offset: number, length: number) => reader(files)(name, offset, length);
  const traffic = { read, write, adjust: wishes.adjust };
  const found = await convert({ task: 'encode', format, size: source.size }, traffic, wishes.tell, wishes.signal);
  return found && files.output;
}

async function without_deleted(file: Blob, kept: Bits): Promise<Blob> {
  const rows: Blob[] = [];
  let count = 0;
  const { at } = await read_splats(pieces_of(new Response(file)), ({ stride }) => (block, first) => {
    let to = 0;
    for (let i = 0; i < block.length / stride; ++i)
      if (has_bit(kept, first + i)) block.copyWithin(stride * to++, stride * i, stride * (i + 1));
    count += to;
    rows.push(new Blob([block.slice(0, to * stride)]));
  });
  const names = Object.keys(at).sort((a, b) => at[a]! - at[b]!);
  const lines = names.map((name) => `property float ${name}\n`).join('');
  return new Blob([`ply\nformat binary_little_endian 1.0\nelement vertex ${count}\n${lines}end_header\n`, ...rows]);
}
