/** Cuts off a character that is incomplete because the bytes end in its middle. Gives a view, not a copy. */
export function trimTrailingPartialUtf8(bytes: Uint8Array): Uint8Array {
  let lead = bytes.length - 1;
  while (lead > bytes.length - 4 && isContinuation(bytes[lead])) lead -= 1;
  const needed = sequenceLength(bytes[lead]);
  return bytes.length - lead < needed ? bytes.subarray(0, lead) : bytes;
}

/** Cuts off the rest of a character that began before the bytes. */
export function trimLeadingPartialUtf8(bytes: Uint8Array): Uint8Array {
  let start = 0;
  while (start < 3 && isContinuation(bytes[start])) start += 1;
  return bytes.subarray(start);
}

function isContinuation(byte: number | undefined): boolean {
  return byte !== undefined && (byte & 0xc0) === 0x80;
}

/** The length of the character that a byte begins; 0 when there is none or it can't begin one. */
function sequenceLength(lead: number | undefined): number {
  if (lead === undefined || lead >= 0xf8) return 0;
  if (lead < 0x80) return 1;
  if (lead < 0xe0) return 2;
  return lead < 0xf0 ? 3 : 4;
}
