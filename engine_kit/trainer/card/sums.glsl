// The sums of all pairs, dealt out to four buffers, because some cards allow none above 128 MB.
// They have four bindings from kFirstSums.
layout(std430, set = 0, binding = kFirstSums) buffer AllSums0 { Sums sums0[]; };
layout(std430, set = 0, binding = kFirstSums + 1) buffer AllSums1 { Sums sums1[]; };
layout(std430, set = 0, binding = kFirstSums + 2) buffer AllSums2 { Sums sums2[]; };
layout(std430, set = 0, binding = kFirstSums + 3) buffer AllSums3 { Sums sums3[]; };

void write_sums(uint place, Sums sums) {
  const uint i = place / 4, buffer_number = place % 4;
  if (buffer_number == 0) sums0[i] = sums;
  if (buffer_number == 1) sums1[i] = sums;
  if (buffer_number == 2) sums2[i] = sums;
  if (buffer_number == 3) sums3[i] = sums;
}
