/** Endpoints tell the format by the file name. For all other types, the subtype is the extension. */
const EXTENSIONS = new Map([
  ["audio/mpeg", "mp3"],
  ["audio/mp4", "m4a"],
  ["audio/wave", "wav"],
  ["audio/vnd.wave", "wav"],
  ["audio/opus", "ogg"],
]);

export function formFile(stem: string, { bytes, mime }: { bytes: Uint8Array; mime: string }): File {
  const [type = "", subtype = "bin"] = /^\w+\/(?:x-)?([\w.]+)/.exec(mime.trim().toLowerCase()) ?? [];
  return new File([new Uint8Array(bytes)], `${stem}.${EXTENSIONS.get(type) ?? subtype}`, { type: mime });
}
