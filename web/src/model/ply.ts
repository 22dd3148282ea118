// What the header of a PLY file says, whoever has written it.

export interface PlyElement {
  name: string;
  count: number;
  properties: string[][]; // the words of each line: its type, then its name
}

export interface PlyHeader {
  size: number; // in bytes: the data follows
  format: string; // with its version
  elements: PlyElement[];
}

const most_bytes = 1 << 20;

// Takes the start of a file; undefined as long as more of it is needed.
export function read_ply_header(start: Uint8Array, refusal: (reason: string) => Error): PlyHeader | undefined {
  const text = new TextDecoder('latin1').decode(start.subarray(0, most_bytes));
  const first_line = text.split('\n', 1)[0]!;
  if (first_line.length < text.length && first_line.trim() !== 'ply') throw refusal('缺少 ply 文件标识');
  const end = /\n[^\S\n]*end_header[^\S\n]*\n/.exec(text);
  if (!end) {
    if (start.length > most_bytes) throw refusal('PLY header 超过 1 MB');
    return undefined;
  }

  const size = end.index + end[0].length;
  const header: PlyHeader = { size, format: '', elements: [] };
  for (const line of new TextDecoder().decode(start.subarray(0, size)).split('\n')) {
    const [kind, ...words] = line.trim().split(/\s+/);
    if (kind === 'format') header.format = words.join(' ');
    if (kind === 'property') header.elements.at(-1)?.properties.push(words);
    if (kind !== 'element') continue;
    if (!/^\+?\d+$/.test(words[1] ?? '')) throw refusal('element 数量无效');
    header.elements.push({ name: words[0]!, count: Number(words[1]), properties: [] });
  }
  return header;
}
