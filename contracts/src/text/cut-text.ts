/** The first `most` code units of a text, or one fewer where the cut would leave half a character. */
export function cutText(text: string, most: number): string {
  if (text.length <= most) return text;
  const end = Math.max(0, Math.floor(most));
  return text.slice(0, splitsCharacter(text, end) ? end - 1 : end);
}

/** The last `most` code units of a text, or one fewer where the cut would leave half a character. */
export function tailOfText(text: string, most: number): string {
  if (text.length <= most) return text;
  const start = text.length - Math.max(0, Math.floor(most));
  return text.slice(splitsCharacter(text, start) ? start + 1 : start);
}

/** The first `most` whole characters of a text. */
export function cutCharacters(text: string, most: number): string {
  let end = 0;
  for (let count = 0; count < most && end < text.length; count += 1) end += splitsCharacter(text, end + 1) ? 2 : 1;
  return text.slice(0, end);
}

function splitsCharacter(text: string, index: number): boolean {
  return (text.codePointAt(index - 1) ?? 0) > 0xffff;
}
