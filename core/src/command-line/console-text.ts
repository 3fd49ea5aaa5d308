const LABELS: ReadonlyMap<number, string> = new Map([
  [936, "gbk"],
  [54936, "gb18030"],
  [950, "big5"],
  [932, "shift_jis"],
  [949, "euc-kr"],
  [866, "ibm866"],
  [65001, "utf-8"],
]);

/** The decoder for a Windows console's code page. */
export function decoderLabel(codePage: number): string | undefined {
  return LABELS.get(codePage) ?? (codePage >= 1250 && codePage <= 1258 ? `windows-${codePage}` : undefined);
}

/** What a tool printed. Text that is valid UTF-8 is taken as that, whatever the console's code page. */
export function decodeConsoleText(bytes: Uint8Array, codePage?: number): string {
  const label = codePage === undefined ? undefined : decoderLabel(codePage);
  return (
    decode("utf-8", bytes, true) ?? (label && decode(label, bytes, false)) ?? new TextDecoder("latin1").decode(bytes)
  );
}

function decode(label: string, bytes: Uint8Array, fatal: boolean): string | undefined {
  try {
    return new TextDecoder(label, { fatal }).decode(bytes);
  } catch {
    // Not in this encoding, or a runtime without the decoder.
    return undefined;
  }
}
