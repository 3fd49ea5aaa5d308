/** What an event, a card or a change points at. */
export interface RecordRef {
  type: string;
  id: string;
}

/** One text for each reference. It holds no "|", so it can be joined with further parts by that character. */
export function referenceKey({ type, id }: RecordRef): string {
  return `${escaped(type)}:${escaped(id)}`;
}

function escaped(text: string): string {
  return text.replace(/[%:|]/g, (character) => `%${character.charCodeAt(0).toString(16)}`);
}
