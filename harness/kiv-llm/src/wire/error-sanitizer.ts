const LONGEST_BODY = 8192;
const LONGEST_TEXT = 2000;
/** Local servers take "x" or "none" for a key. Masking those would garble every message. */
const SHORTEST_SECRET = 6;

/**
 * Makes a provider's error fit for screens and logs: short, without control characters, and without the credentials of
 * the request, which some providers echo.
 */
export class ErrorSanitizer {
  /** Each secret as it is, as JSON escapes it and as a URL does. Longest first: one may contain another. */
  readonly #spellings: readonly string[];
  readonly #placeholder: string;

  /** `secrets` are keys, or the values of the headers that carry them. */
  constructor(secrets: readonly string[], placeholder = "[redacted]") {
    this.#spellings = secrets
      .map((secret) => secret.replace(/^(?:bearer|basic) +/i, "").trim())
      .filter((secret) => secret.length >= SHORTEST_SECRET)
      .flatMap((secret) => [secret, JSON.stringify(secret).slice(1, -1), encodeURIComponent(secret.toWellFormed())])
      .map(withoutControlCharacters)
      .toSorted((one, other) => other.length - one.length);
    this.#placeholder = placeholder;
  }

  /** Masked before it is cut, so that no half of a key is left. */
  sanitize(text: string): string {
    return shortened(this.#masked(text));
  }

  /** The body of a failed response. JSON stays JSON, unless it is too long: then the rest is never read. */
  async readBody(response: Response): Promise<string> {
    const head = await headOf(response);
    if (head.length >= LONGEST_BODY) {
      // The reading may have stopped in the middle of a key, and there in the middle of an escape.
      const masked = this.#masked(withoutOptionalEscapes(head));
      const unsafe = (this.#spellings[0]?.length ?? 0) + "\\u000".length;
      return shortened(masked.slice(0, Math.max(0, masked.length - unsafe)));
    }
    try {
      // Escapes can hide a key or a control character until the JSON is parsed.
      const body: unknown = JSON.parse(head, (_, value: unknown) =>
        typeof value === "string" ? this.sanitize(value) : value,
      );
      return this.#masked(JSON.stringify(body));
    } catch {
      // No JSON: the page of a proxy, for instance.
      return this.sanitize(withoutOptionalEscapes(head));
    }
  }

  #masked(text: string): string {
    return this.#spellings.reduce(
      (masked, secret) => masked.replaceAll(secret, this.#placeholder),
      withoutControlCharacters(text),
    );
  }
}

/** Leaving the loop early closes the connection. */
async function headOf({ body }: Response): Promise<string> {
  const decoder = new TextDecoder();
  let head = "";
  try {
    for await (const bytes of body ?? []) {
      head += decoder.decode(bytes, { stream: true });
      if (head.length >= LONGEST_BODY) break;
    }
  } catch {
    // The status is the failure. A body that breaks off has nothing to add to it.
    return "";
  }
  return head.slice(0, LONGEST_BODY);
}

/** For JSON that can't be parsed. Some encoders escape "/", "+" or "=", which would hide a key from the masking. */
function withoutOptionalEscapes(json: string): string {
  return json.replaceAll(/\\(?:\/|u[\da-fA-F]{4})/g, (escape) => JSON.parse(`"${escape}"`) as string);
}

function withoutControlCharacters(text: string): string {
  return text.replaceAll(/[\t\n\r\u2028\u2029]+/g, " ").replaceAll(/[\p{Cc}\p{Bidi_Control}]/gu, "");
}

function shortened(text: string): string {
  return text.slice(0, LONGEST_TEXT).toWellFormed().trim();
}
