/** The first `length` code units of a text, or one fewer where the cut would split a surrogate pair. */
export function headOfText(text: string, length: number): string {
  const splitsPair = (text.codePointAt(length - 1) ?? 0) > 0xffff;
  return text.slice(0, splitsPair ? length - 1 : length);
}
