/**
 * Tells text from binary data and decodes it, trying strict UTF-8 before GB18030.
 */
const SNIFFED_BYTES = 8192;
const TEXT_CONTROLS = new Set([0x09, 0x0a, 0x0c, 0x0d, 0x1a, 0x1b]);

/** UTF-8, else GB18030, in which spreadsheet programs on Chinese systems save text. */
export function decodeText(bytes: Uint8Array): string {
  // The fallback isn't strict: bytes that fit neither encoding become replacement characters.
  return strictly("utf-8", bytes) ?? new TextDecoder("gb18030").decode(bytes);
}

export function isPlainText(bytes: Uint8Array): boolean {
  if (bytes.includes(0)) return false;
  // Control characters are looked for only at the start, zero bytes and the encoding throughout.
  if (bytes.subarray(0, SNIFFED_BYTES).some((byte) => byte < 0x20 && !TEXT_CONTROLS.has(byte))) return false;
  return (strictly("utf-8", bytes) ?? strictly("gb18030", bytes)) !== undefined;
}

export function bufferOf(bytes: Uint8Array): Buffer {
  // Shares the memory. Offset and length matter because the array may cover only part of its
  // buffer.
  return Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength);
}

function strictly(encoding: string, bytes: Uint8Array): string | undefined {
  try {
    return new TextDecoder(encoding, { fatal: true }).decode(bytes);
  } catch {
    // It isn't in this encoding.
    return undefined;
  }
}
