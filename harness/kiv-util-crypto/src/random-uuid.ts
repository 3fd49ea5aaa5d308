const LENGTH = 16;
/** Random bytes in stock. The platform takes as long for a few as for many. */
const stock = new Uint8Array(LENGTH * 256);
let used = stock.length;

/** A random identifier (UUID version 4). Unlike the platform's own function it also works on pages without HTTPS. */
export function randomUUID(): string {
  if (used === stock.length) {
    crypto.getRandomValues(stock);
    used = 0;
  }
  const bytes = stock.subarray(used, used + LENGTH);
  used += LENGTH;
  const version = bytes[6] ?? 0;
  const variant = bytes[8] ?? 0;
  bytes[6] = (version & 0x0f) | 0x40;
  bytes[8] = (variant & 0x3f) | 0x80;
  return bytes.toHex().replace(/^(.{8})(.{4})(.{4})(.{4})/, "$1-$2-$3-$4-");
}
