/*
 * Records the exchanges of a `fetch` and plays them back without a network. The recorder lets the
 * base `fetch` answer, registers the tokens found in the body and stores the exchange with known
 * secrets replaced. The replayer groups these exchanges by request key and keeps a cursor for each
 * key. Both sides build the key with `requestKey`, so a replaying client has to send the
 * placeholder where the recorded one sent a secret.
 */
import type { Clock } from "@plenvaro/core";
import { requestKey } from "./request-key.ts";
import type { SecretRegistry } from "./secret-registry.ts";

/** The traffic with a runtime, without its secrets. */
export interface Cassette {
  version: 1;
  recorded_at: string;
  placeholders: Record<string, string>;
  /** In the order of the requests. */
  exchanges: Exchange[];
}

interface Exchange {
  key: string;
  method: string;
  path: string;
  status: number;
  body: string;
}

export class CassetteMissError extends Error {
  override readonly name = "CassetteMissError";
  readonly key: string;
  readonly known: readonly string[];

  constructor(key: string, known: readonly string[]) {
    super(`The cassette has no answer to ${key}. It has:\n${known.join("\n")}`);
    this.key = key;
    this.known = known;
  }
}

export interface RecordingOptions {
  /** The real one. */
  base: typeof fetch;
  secrets: SecretRegistry;
  now: Clock["now"];
}

/** Passes every request on, and writes it down. */
export function createRecordingFetch({ base, secrets, now }: RecordingOptions) {
  const exchanges: Exchange[] = [];
  const redact = (text: string): string => secrets.redact(text);
  return {
    fetch: async (input: string | URL | Request, init?: RequestInit): Promise<Response> => {
      const answer = await base(input, init);
      // A body can be read once, so a clone is read here and the caller gets the answer unread.
      const body = await answer.clone().text();
      // Has to come before the redaction below, or a token first seen in this answer would stay in
      // its stored body.
      secrets.autoRegister(body);
      const { key, method, path } = requestKey(addressOf(input), init, redact);
      exchanges.push({ key: redact(key), method, path: redact(path), status: answer.status, body: redact(body) });
      return answer;
    },
    cassette: (): Cassette => ({
      version: 1,
      recorded_at: now(),
      placeholders: secrets.placeholders(),
      exchanges,
    }),
  };
}

/** Answers from the cassette: each request in the order in which it was recorded, and then with its last answer. */
export function createReplayFetch({ exchanges }: Cassette): typeof fetch {
  const byKey = Map.groupBy(exchanges, ({ key }) => key);
  const cursors = new Map<string, number>();
  return async (input, init) => {
    const { key } = requestKey(addressOf(input), init);
    const recorded = byKey.get(key);
    const cursor = cursors.get(key) ?? 0;
    // With two recorded answers, the third request finds nothing at cursor 2 and gets the second
    // answer again.
    const exchange = recorded?.[cursor] ?? recorded?.at(-1);
    if (!exchange) throw new CassetteMissError(key, [...byKey.keys()]);
    cursors.set(key, cursor + 1);
    return new Response(exchange.body, {
      status: exchange.status,
      headers: { "content-type": "application/json" },
    });
  };
}

function addressOf(input: string | URL | Request): string {
  return input instanceof Request ? input.url : String(input);
}
