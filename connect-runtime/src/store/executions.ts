import { messageOf } from "@quorvane-ai/kiv-error";
import { RuntimeError } from "../runtime-error.ts";
import { digestOf } from "./runtime-tokens.ts";
import type { RuntimeStore } from "./runtime-store.ts";

/** Long after every caller has given up on a write. */
const KEPT_MS = 90 * 86_400_000;

/**
 * Writes by their idempotency key. Each is noted on the disk before it starts, so that neither a crash nor a lost answer
 * lets it happen twice.
 */
export class Executions {
  private readonly runtime: RuntimeStore;
  private readonly running = new Map<string, Promise<unknown>>();

  constructor(runtime: RuntimeStore) {
    this.runtime = runtime;
  }

  /** `fingerprint` says what is asked for: under one key, it is always the same. */
  async once(key: string, fingerprint: string, write: () => Promise<unknown>): Promise<unknown> {
    const key_digest = digestOf(key);
    const known = this.runtime.store
      .prepare<{ fingerprint: string; answer: string | null }>(
        "SELECT fingerprint, answer FROM executions WHERE key_digest = ?",
      )
      .get(key_digest);
    if (!known) return this.start(key_digest, fingerprint, write);
    const running = this.running.get(key_digest);
    if (known.answer === null && !running) throw unknownOutcome();
    if (known.fingerprint !== fingerprint) {
      throw new RuntimeError("idempotency_conflict", "这个幂等键已经用在另一次操作上。");
    }
    return running ?? this.runtime.open<{ data: unknown }>(placeOf(key_digest), known.answer ?? "").data;
  }

  private async start(key_digest: string, fingerprint: string, write: () => Promise<unknown>): Promise<unknown> {
    const { store } = this.runtime;
    const now = this.runtime.now();
    store.prepare("DELETE FROM executions WHERE at_ms < ?").run(now - KEPT_MS);
    store
      .prepare("INSERT INTO executions (key_digest, fingerprint, at_ms) VALUES (?, ?, ?)")
      .run(key_digest, fingerprint, now);
    const running = this.carryOut(key_digest, write);
    this.running.set(key_digest, running);
    try {
      return await running;
    } finally {
      this.running.delete(key_digest);
    }
  }

  private async carryOut(key_digest: string, write: () => Promise<unknown>): Promise<unknown> {
    const { store } = this.runtime;
    let data: unknown;
    try {
      data = await write();
    } catch (error) {
      if (!(error instanceof RuntimeError)) throw unknownOutcome({ cause: error });
      // A refusal means that it certainly didn't happen, so it may be tried again.
      if (error.code !== "outcome_unknown")
        store.prepare("DELETE FROM executions WHERE key_digest = ?").run(key_digest);
      throw error;
    }
    try {
      const answer = this.runtime.seal(placeOf(key_digest), { data });
      store.prepare("UPDATE executions SET answer = ? WHERE key_digest = ?").run(answer, key_digest);
    } catch (error) {
      // It has happened, and a full disk must not make a failure of it. A repetition is told that nobody knows.
      process.stderr.write(`the answer of a write couldn't be kept: ${messageOf(error)}\n`);
    }
    return data;
  }
}

function unknownOutcome(options?: ErrorOptions): RuntimeError {
  return new RuntimeError(
    "outcome_unknown",
    "没有等到对方回应，不知道这次操作有没有生效；不会自动再做一次。",
    undefined,
    options,
  );
}

function placeOf(key_digest: string): string {
  return `executions/${key_digest}`;
}
