// One bit for each splat of a model, the lowest bit of the first byte first: the form in which the
// program keeps what the user has deleted.
export type Bits = Uint8Array<ArrayBuffer>;

export const no_bits = (count: number): Bits => new Uint8Array(Math.ceil(count / 8));
export const has_bit = (bits: Bits, i: number) => (bits[i >> 3]! >> (i & 7)) & 1;

export function all_bits(count: number): Bits {
  const bits = no_bits(count).fill(255);
  if (count & 7) bits[bits.length - 1] = (1 << (count & 7)) - 1;
  return bits;
}

const ones = Uint8Array.from({ length: 256 }, (_, byte) => {
  let count = 0;
  for (let rest = byte; rest > 0; rest >>= 1) count += rest & 1;
  return count;
});

export function count_bits(bits: Bits): number {
  let count = 0;
  for (const byte of bits) count += ones[byte]!;
  return count;
}

// Byte by byte; both are as long.
function combine(a: Bits, b: Bits, bytes: (a: number, b: number) => number): Bits {
  return a.map((byte, i) => bytes(byte, b[i]!));
}
export const either = (a: Bits, b: Bits) => combine(a, b, (x, y) => x | y);
export const without = (a: Bits, b: Bits) => combine(a, b, (x, y) => x & ~y);
