const SAID_SHARE = 0.6;
const SEPARATORS = /[\s,.;:，。；：、()（）#\-_/]+/g;
const CHINESE = /[\u4e00-\u9fa5]/;

/** Whether most of a value, word by word and Chinese character by character, stands in what the person wrote. */
export function saidByUser(value: string, user_text: string): boolean {
  const said = normalized(user_text);
  const pieces = normalized(value)
    .split(" ")
    .flatMap((word) => (CHINESE.test(word) ? Array.from(word) : word || []));
  return pieces.length > 0 && pieces.filter((piece) => said.includes(piece)).length / pieces.length >= SAID_SHARE;
}

function normalized(text: string): string {
  return text.toLowerCase().replace(SEPARATORS, " ").trim();
}
