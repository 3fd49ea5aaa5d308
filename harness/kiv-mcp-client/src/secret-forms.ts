import type { ClientConfig } from "./config.ts";

/** A shorter piece of a secret says nothing by itself, as "Bearer" or the braces of a JSON key don't. */
const MIN_PIECE = 8;
const SECRET_NAME = /auth|cookie|credential|key|pass|secret|token/i;

/** The secrets of an expanded configuration that can be told by their place, also when no template has put them there. */
export function placedSecrets({ env, headers, url }: ClientConfig): string[] {
  const named = [...Object.entries(env), ...Object.entries(headers)].filter(([name]) => SECRET_NAME.test(name));
  const password = URL.parse(url)?.password;
  return [
    ...named.map(([, value]) => value).filter(({ length }) => length >= MIN_PIECE),
    ...(password ? [password] : []),
  ];
}

/** How a secret may come back: whole, escaped, or only the piece that is the token of a header or an address. */
export function formsOf(secret: string): string[] {
  const pieces = [...secret.split(/\r?\n/), ...secret.split(/[\s/?&=@:;]+/)];
  const wholes = [secret, ...pieces.filter((piece) => piece.trim().length >= MIN_PIECE)];
  return wholes.flatMap((text) => [text, encodeURIComponent(text.toWellFormed()), JSON.stringify(text).slice(1, -1)]);
}
