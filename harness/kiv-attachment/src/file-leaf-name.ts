const MAX_NAME_BYTES = 255;
/** Names that Windows keeps for devices, with any extension. */
const DEVICE = /^(?:con|prn|aux|nul|conin\$|conout\$|com[0-9¹²³]|lpt[0-9¹²³])\s*(?:\.|$)/i;

/**
 * A name under which a file can be kept on every platform: the last part of what was given, cleaned. A cleaned name stays
 * as it is when it is cleaned again.
 */
export function fileLeafName(name = ""): string {
  const leaf = name
    .slice(Math.max(name.lastIndexOf("/"), name.lastIndexOf("\\")) + 1)
    // oxlint-disable-next-line no-control-regex -- they are what has to go
    .replace(/[\u0000-\u001f\u007f]/g, "")
    .replace(/[<>:"|?*]/g, "_")
    .toWellFormed()
    .trim();
  const fitted = fitName(leaf);
  return (DEVICE.test(fitted) ? fitName(`_${fitted}`) : fitted) || "file";
}

/** Windows drops dots and blanks at the end, and then the file is another one. */
function fitName(name: string): string {
  return utf8Prefix(name, MAX_NAME_BYTES).replace(/[.\s]+$/, "");
}

/** The longest start of a text that has at most so many bytes and ends with a whole character. */
function utf8Prefix(text: string, maxBytes: number): string {
  const { read } = new TextEncoder().encodeInto(text, new Uint8Array(maxBytes));
  return text.slice(0, read);
}
