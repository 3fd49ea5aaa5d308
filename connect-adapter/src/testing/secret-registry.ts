/** What the runtime's tokens look like. */
const RUNTIME_TOKEN = /\brvc_[\w-]+/g;

/** The secrets of a recording, each with the placeholder that stands for it in the cassette. */
export class SecretRegistry {
  private readonly bySecret = new Map<string, string>();
  private readonly byLabel = new Map<string, string>();

  /** A secret keeps its first placeholder, whatever label comes later. */
  register(secret: string, label: string): string {
    const known = this.bySecret.get(secret);
    if (known !== undefined) return known;
    const placeholder = `${label}_fixture_${this.bySecret.size + 1}`;
    this.bySecret.set(secret, placeholder);
    if (!this.byLabel.has(label)) this.byLabel.set(label, placeholder);
    return placeholder;
  }

  /** Takes in every runtime token that the text holds. */
  autoRegister(text: string): void {
    for (const [token] of text.matchAll(RUNTIME_TOKEN)) this.register(token, "runtime_token");
  }

  redact(text: string): string {
    return [...this.bySecret].reduce((left, [secret, placeholder]) => left.replaceAll(secret, placeholder), text);
  }

  /** By label, the placeholder of its first secret: what a replaying run has to use in its place. */
  placeholders(): Record<string, string> {
    return Object.fromEntries(this.byLabel);
  }
}
