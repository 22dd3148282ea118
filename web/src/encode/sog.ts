// Writes SOG, version 2: a zip of pictures in which each splat is a pixel, and `meta.json`, which tells
// what their bytes mean. The converter's own writer finds the palette of harmonics on WebGPU, which the
// window doesn't have; its tasks for codebooks and pictures run here as they are, each in a worker.
import { WorkerQueue, ZipFileSystem } from '@playcanvas/splat-transform';
import { spatial_order } from './order';
import { entries_for, make_palette } from './palette';
import { harmonic_unit, type Splats, type Tell, type Write } from './splats';

export async function write_sog(splats: Splats, write: Write, tell: Tell) {
  const { count, bands, rest, places, sizes, quats, colours, opacities, harmonics } = splats;
  const order = spatial_order(places);
  const width = Math.ceil(Math.sqrt(count) / 4) * 4;
  const height = Math.ceil(count / width / 4) * 4;

  // Hands the picture to a worker, so that the next can be painted meanwhile.
  const picture = (paint: (splat: number, pixels: Uint8ClampedArray, to: number) => void) => {
    const pixels = new Uint8ClampedArray(width * height * 4);
    for (let i = 0; i < count; ++i) {
      pixels[i * 4 + 3] = 255;
      paint(order[i]!, pixels, i * 4);
    }
    return encode(pixels, width, height);
  };

  const size_book = codebook(sizes, 0.25);
  const colour_book = codebook(colours);

  const limits = [0, 1, 2].map((axis) => {
    let [least, most] = [Infinity, -Infinity];
    for (let at = axis; at < places.length; at += 3) {
      if (places[at]! < least) least = places[at]!;
      if (places[at]! > most) most = places[at]!;
    }
    return [squeeze(least), squeeze(most)] as const;
  });
  const place = (splat: number, axis: number) => {
    const [least, most] = limits[axis]!;
    return Math.round((65535 * (squeeze(places[splat * 3 + axis]!) - least)) / (most - least || 1));
  };
  const files: Record<string, Promise<Uint8Array>> = {
    'means_l.webp': picture((splat, pixels, to) => {
      for (let axis = 0; axis < 3; ++axis) pixels[to + axis] = place(splat, axis) & 255;
    }),
    'means_u.webp': picture((splat, pixels, to) => {
      for (let axis = 0; axis < 3; ++axis) pixels[to + axis] = place(splat, axis) >> 8;
    }),
    // The largest part is left out; the last byte says which.
    'quats.webp': picture((splat, pixels, to) => {
      const from = splat * 4;
      let largest = 0;
      for (let i = 1; i < 4; ++i)
        if (Math.abs(quats[from + i]!) > Math.abs(quats[from + largest]!)) largest = i;
      const factor = (quats[from + largest]! < 0 ? -255 : 255) * Math.SQRT1_2;
      pixels[to + 3] = 252 + largest;
      for (let i = 0; i < 4; ++i) if (i !== largest) pixels[to++] = quats[from + i]! * factor + 127.5;
    }),
  };

  const { values: size_values, labels: size_labels } = await size_book;
  files['scales.webp'] = picture((splat, pixels, to) => {
    for (let i = 0; i < 3; ++i) pixels[to + i] = size_labels[splat * 3 + i]!;
  });
  const { values: colour_values, labels: colour_labels } = await colour_book;
  files['sh0.webp'] = picture((splat, pixels, to) => {
    for (let i = 0; i < 3; ++i) pixels[to + i] = colour_labels[splat * 3 + i]!;
    pixels[to + 3] = opacities[splat]! * 255;
  });

  let shN = {};
  if (rest) {
    const palette = make_palette(harmonics, rest * 3, entries_for(count), (share) => tell(share * 0.6));
    files['shN_labels.webp'] = picture((splat, pixels, to) => {
      pixels[to] = palette.labels[splat]! & 255;
      pixels[to + 1] = palette.labels[splat]! >> 8;
      pixels[to + 2] = 0;
    });
    const entries = palette.entries.length / (rest * 3);
    const { values, labels } = await codebook(palette.entries.map((value) => value / harmonic_unit));
    // Sixty-four entries a row, a pixel for each coefficient.
    const pixels = new Uint8ClampedArray(64 * rest * Math.ceil(entries / 64) * 4).fill(255);
    for (let i = 0; i < entries * rest; ++i) {
      const from = Math.floor(i / rest) * rest * 3 + (i % rest);
      for (let channel = 0; channel < 3; ++channel) pixels[i * 4 + channel] = labels[from + channel * rest]!;
    }
    files['shN_centroids.webp'] = encode(pixels, 64 * rest, Math.ceil(entries / 64));
    shN = { shN: { count: entries, bands, codebook: values, files: ['shN_centroids.webp', 'shN_labels.webp'] } };
  }

  const meta = {
    version: 2,
    count,
    means: { mins: limits.map(([least]) => least), maxs: limits.map(([, most]) => most), files: ['means_l.webp', 'means_u.webp'] },
    scales: { codebook: size_values, files: ['scales.webp'] },
    quats: { files: ['quats.webp'] },
    sh0: { codebook: colour_values, files: ['sh0.webp'] },
    ...shN,
  };
  await zip({ 'meta.json': Promise.resolve(new TextEncoder().encode(JSON.stringify(meta))), ...files }, write);
  tell(1);
}

// Places far away may be less exact.
function squeeze(value: number) {
  return Math.sign(value) * Math.log(Math.abs(value) + 1);
}

// The 256 numbers that stand best for all values. `large_matter` prefers being exact with large ones.
async function codebook(data: Float32Array, large_matter = 0) {
  const columns = [{ name: 'all', data }];
  const book = await WorkerQueue.run('quantize1d', { columns, k: 256, alpha: 0.5, gamma: large_matter });
  return { values: Array.from(book.centroids), labels: book.labels[0]!.data };
}

function encode(pixels: Uint8ClampedArray<ArrayBuffer>, width: number, height: number): Promise<Uint8Array> {
  const rgba = new Uint8Array(pixels.buffer);
  // Effort 6 is the encoder's usual one, but keeps the colours of pixels whose last byte is 0.
  return WorkerQueue.run('encodeWebp', { rgba, width, height, effort: 6 }, [pixels.buffer]);
}

async function zip(files: Record<string, Promise<Uint8Array>>, write: Write) {
  let written = 0;
  const all = new ZipFileSystem({
    get bytesWritten() {
      return written;
    },
    async write(piece) {
      written += piece.length;
      await write(piece);
    },
    close() {},
    abort() {},
  });
  for (const [name, bytes] of Object.entries(files)) {
    const file = await all.createWriter(name);
    await file.write(await bytes);
    await file.close();
  }
  await all.close();
}
