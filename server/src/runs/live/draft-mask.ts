const MAIL_ADDRESS = /(?<![\w.+-])[\w.+-]+@[\w-]+(?:\.[\w-]+)+/g;
/** So many characters in a row make a quotation. Fewer are shared by any two texts. */
const QUOTED_CHARS = 8;

export const OMITTED = "[omitted]";

/** Finds a run's drafts again where they are quoted, whole or in part: in an answer, a refusal or a later call. */
export class DraftMask {
  private readonly stretches = new Set<string>();

  /** Every text in it counts, however deep it lies. */
  remember(draft: unknown): void {
    if (typeof draft === "object" && draft !== null) Object.values(draft).forEach((part) => this.remember(part));
    if (typeof draft !== "string") return;
    for (let at = 0; at + QUOTED_CHARS <= draft.length; at += 1) this.stretches.add(draft.slice(at, at + QUOTED_CHARS));
  }

  /** Also without any mail address, since a recipient may be named before there is a draft, or by an earlier run's. */
  hide(written: string): string {
    const text = written.includes("@") ? written.replace(MAIL_ADDRESS, OMITTED) : written;
    if (this.stretches.size === 0) return text;
    let masked = "";
    let quoteEnd = -1;
    for (let at = 0; at < text.length; at += 1) {
      if (this.stretches.has(text.slice(at, at + QUOTED_CHARS))) {
        if (at > quoteEnd) masked += OMITTED;
        quoteEnd = at + QUOTED_CHARS;
      }
      if (at >= quoteEnd) masked += text.charAt(at);
    }
    return masked.toWellFormed();
  }
}
