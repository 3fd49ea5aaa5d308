const UNSAFE = /[^A-Za-z0-9._-]/g;
/** Names that Windows keeps for devices, with any extension. */
const DEVICE = /^(?:con|prn|aux|nul|com[0-9]|lpt[0-9])(?=\.|$)/i;

/**
 * Any text as one file name that is safe on every platform. ASCII letters, digits, ".", "_" and "-" stay; every other
 * UTF-16 unit becomes "~" and four hexadecimal digits, and so do the dots and letters that a platform would treat as
 * something special. Names can grow to five times the text's length; keeping them below a file system's limit is up to
 * whoever accepts the text.
 */
export function encodeFileName(text: string): string {
  if (text === "") return "~";
  const name = text === "." || text === ".." ? text.replaceAll(".", escapeUnit) : text.replace(UNSAFE, escapeUnit);
  return name.replace(DEVICE, (device) => escapeUnit(device) + device.slice(1)).replace(/\.$/, escapeUnit);
}

/** The text behind a name that `encodeFileName` gave, and nothing for any other name. */
export function decodeFileName(name: string): string | undefined {
  const text =
    name === "~"
      ? ""
      : name.replace(/~([0-9A-F]{4})/g, (_, digits: string) => String.fromCharCode(parseInt(digits, 16)));
  return encodeFileName(text) === name ? text : undefined;
}

function escapeUnit(text: string): string {
  return `~${text.charCodeAt(0).toString(16).toUpperCase().padStart(4, "0")}`;
}
