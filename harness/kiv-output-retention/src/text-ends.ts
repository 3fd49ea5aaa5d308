/** The first `length` code units of a text, or one fewer where the cut would split a surrogate pair. */
export function headOfText(text: string, length: number): string {
  return text.slice(0, splitsPair(text, length) ? length - 1 : length);
}

/** The last `length` code units of a text, or one fewer where the cut would split a surrogate pair. */
export function tailOfText(text: string, length: number): string {
  const cut = Math.max(text.length - length, 0);
  return text.slice(splitsPair(text, cut) ? cut + 1 : cut);
}

function splitsPair(text: string, cut: number): boolean {
  return (text.codePointAt(cut - 1) ?? 0) > 0xffff;
}
