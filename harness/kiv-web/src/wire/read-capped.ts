/** The first `maxBytes` of a body. A longer one is cancelled there, which closes its connection. */
export async function readCapped({ body }: Response, maxBytes: number): Promise<{ bytes: Buffer; isCut: boolean }> {
  const pieces: Uint8Array[] = [];
  let size = 0;
  for await (const piece of body ?? []) {
    pieces.push(piece);
    size += piece.length;
    if (size > maxBytes) return { bytes: Buffer.concat(pieces, Math.floor(maxBytes)), isCut: true };
  }
  return { bytes: Buffer.concat(pieces), isCut: false };
}
