/** For bytes that are known to be an image and came without a type. It checks nothing: any other counts as JPEG. */
export function imageMimeOf(bytes: Uint8Array): "image/jpeg" | "image/png" | "image/webp" {
  if (bytes[0] === 0xff && bytes[1] === 0xd8 && bytes[2] === 0xff) return "image/jpeg";
  if (bytes.length >= 8 && bytes[0] === 0x89 && bytes[1] === 0x50) return "image/png";
  return String.fromCharCode(...bytes.subarray(8, 12)) === "WEBP" ? "image/webp" : "image/jpeg";
}
