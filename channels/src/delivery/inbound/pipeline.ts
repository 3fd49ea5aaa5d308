/*
 * Takes raw messages from the adapters and hands them to `onEvent` by way of a stored queue.
 * `ingest` stores an event, `pump` claims what is due, and `attempt` removes the item, puts it
 * back or counts a failure. Too many failures make a dead letter, which `sweepDeadLetters` queues
 * again after growing delays until its rounds are used up. Nothing here starts a timer: the caller
 * has to run `pump` and the sweep regularly. Changes that belong together share one queue
 * transaction.
 */
import { defaultLogRedactor, scrubEmailAddresses } from "@plenvaro/contracts";
import { cutText } from "@plenvaro/contracts/cut-text";
import { DAY_MS } from "@plenvaro/contracts/durations";
import { messageOf } from "@quorvane-ai/kiv-error";
import { ChannelError } from "../channel-error.ts";
import { type DedupeStore, MemoryDedupeStore } from "../stores/dedupe-store.ts";
import { MemoryQueueStore, type QueueItem, type QueueStore } from "../stores/queue-store.ts";
import { completeEvent } from "./complete-event.ts";
import {
  type DeadLetter,
  deadLetterId,
  DEFAULT_REQUEUE_POLICY,
  isCustomerLetter,
  nextAutoRequeueAt,
  type RequeuePolicy,
  RETRIES_EXHAUSTED,
} from "./dead-letters.ts";
import type { InboundDraft, InboundEvent } from "./inbound-event.ts";
import { DEFAULT_CLAIM_LEASE_MS, DEFAULT_RETRY_POLICY, type PipelineOptions } from "./pipeline-options.ts";

/** Whatever it says, the message is stored, and its source may move on. */
export type IngestOutcome =
  | { status: "queued" | "dead_letter"; event: InboundEvent }
  | { status: "duplicate"; dedupe_key: string };

export interface SweepResult {
  requeued: DeadLetter[];
  gave_up: (DeadLetter & { customer: boolean })[];
}

type Failure = Pick<DeadLetter, "last_error"> & { attempts?: number };

const MAIL_KEY_PREFIX = "email:";
const ACCEPTED_KEPT = 20;
const ERROR_LENGTH = 500;

/** Takes in each message once, and hands it to the server until that succeeds or a person must be told. */
export class ChannelInboundPipeline {
  readonly workspace_id: string;
  /** The latest few events that were handed over. */
  readonly accepted: InboundEvent[] = [];
  private readonly options: PipelineOptions;
  private readonly adapters: ReadonlyMap<string, PipelineOptions["adapters"][number]>;
  private readonly queue: QueueStore;
  private readonly dedupe: DedupeStore;
  private readonly requeuePolicy: RequeuePolicy;

  constructor(options: PipelineOptions) {
    this.options = options;
    this.workspace_id = options.workspace_id ?? "ws_local";
    this.adapters = new Map(options.adapters.map((adapter) => [adapter.name, adapter]));
    this.queue = options.queue ?? new MemoryQueueStore();
    this.dedupe = options.dedupe ?? new MemoryDedupeStore();
    this.requeuePolicy = { ...DEFAULT_REQUEUE_POLICY, ...options.auto_requeue };
  }

  /** Only stores the message: the next `pump` hands it over. When it throws, the message has to be offered again. */
  async ingest(channel: string, raw: unknown, workspace_id = this.workspace_id): Promise<IngestOutcome> {
    const adapter = this.adapters.get(channel);
    if (!adapter) throw new ChannelError("not_found", `没有这个渠道：${channel}`);
    // The dedupe key comes from the draft, so even a duplicate has to be converted first.
    const draft = await adapter.toInbound(raw, workspace_id);
    const duplicate = { status: "duplicate", dedupe_key: draft.dedupe_key } as const;
    // Spares the resolvers a message that is already known. The check that decides is the one in
    // the transaction.
    if (this.isSeen(draft)) return duplicate;

    const event = await completeEvent(draft, this.options);
    const { role_id } = event.routing;
    const isStranger = this.options.dead_letter_on_unresolved_actor === true && !event.actor.resolved;
    const letter = isStranger ? this.letterOf(event, "unresolved_actor", role_id) : undefined;
    // Key and message are stored together. If the key alone were kept, the message offered again
    // would pass for a duplicate and be lost.
    const isNew = this.queue.transaction(() => {
      // The same message may have come in while the resolvers were asked.
      if (this.isSeen(draft)) return false;
      this.remember(event);
      if (letter) this.queue.putDead(letter);
      else this.enqueue(event, role_id);
      return true;
    });
    if (!isNew) return duplicate;

    // Announced after the transaction, so the log names no event that wasn't stored.
    if (letter) this.announceDead(letter, {});
    else this.announceRecorded(event);
    return { status: letter ? "dead_letter" : "queued", event };
  }

  /** Hands over every due item once, and gives their number. */
  async pump(): Promise<number> {
    const lease_ms = this.options.lease_ms ?? DEFAULT_CLAIM_LEASE_MS;
    let handled = 0;
    // The lease keeps other pumps off these items while they wait for their turn in this loop.
    for (const item of this.queue.claim(this.nowMs(), lease_ms)) {
      // The items before it may have taken longer than the lease, and another pump may have this one by now.
      if (!this.queue.renew(item, this.nowMs() + lease_ms)) continue;
      if (this.adapters.has(item.event.channel)) {
        await this.attempt(item);
        handled += 1;
      } else {
        // No adapter of that name here: the item goes back without costing an attempt, and isn't
        // counted as handled.
        this.putBack(item);
      }
    }
    return handled;
  }

  async attempt(item: QueueItem): Promise<void> {
    let answer: unknown;
    try {
      // Only a throw from here counts as a failed attempt. Without `onEvent` the answer is
      // undefined, which is a success.
      answer = await this.options.onEvent?.(item.event);
    } catch (error) {
      return this.fail(item, error);
    }
    // Attempts and due time stay as they were, so the item is still due at the next pump.
    if (answer === "later") return this.putBack(item);
    this.queue.transaction(() => {
      this.queue.remove(item.id);
      // Success also ends the count of requeue rounds, which is kept apart from the queue item.
      this.queue.setDeadLetterRetry(deadLetterId(item.event));
    });
    this.accepted.push(item.event);
    if (this.accepted.length > ACCEPTED_KEPT) this.accepted.shift();
  }

  /** The event leaves the queue, if it was there. */
  toDeadLetter(event: InboundEvent, reason: string, role_id?: string, extra: Failure = {}): void {
    // `extra` comes last, so that its attempts replace the 0 from `letterOf`.
    const letter = { ...this.letterOf(event, reason, role_id), ...extra };
    // In one transaction, so that the event is never in both places or in neither.
    this.queue.transaction(() => {
      this.queue.remove(event.id);
      this.queue.putDead(letter);
    });
    this.announceDead(letter, extra);
  }

  deadLetterRecords(workspace_id = this.workspace_id): DeadLetter[] {
    return this.queue.deadLetters(workspace_id).map((letter) => this.withRetry(letter));
  }

  nextAutoRequeueAt(letter: DeadLetter, policy = this.requeuePolicy): number | undefined {
    return nextAutoRequeueAt(letter, policy);
  }

  /** Requeues the dead letters that are due, and gives up, once, those that won't be requeued any more. */
  sweepDeadLetters({ release }: { release?: string | undefined } = {}): SweepResult {
    // Read once, so that the whole sweep judges by the same moment.
    const now_ms = this.nowMs();
    const result: SweepResult = { requeued: [], gave_up: [] };
    this.queue.transaction(() => {
      for (const stored of this.queue.unreportedDeadLetters(this.workspace_id)) {
        const letter = this.withRetry(stored);
        // Counted from the latest failure, as each new letter gets a fresh `at_ms`. By default the
        // waits are 10, 40 and 160 minutes, and after three rounds there is no further date.
        const due_ms = this.nextAutoRequeueAt(letter);
        // The stored retry overrides the zero values before it, and a given release overrides the
        // stored one.
        const state = { rounds: 0, last_at_ms: now_ms, ...letter.retry, ...(release && { release }) };
        if (due_ms === undefined) {
          // A letter with another reason than RETRIES_EXHAUSTED, such as "unresolved_actor", comes
          // here at its first sweep, with 0 rounds.
          const retry = { ...state, gave_up: true, notified: true };
          this.queue.setDeadLetterRetry(letter.id, retry);
          result.gave_up.push({ ...letter, retry, customer: isCustomerLetter(letter.event) });
        } else if (due_ms <= now_ms) {
          const retry = { ...state, rounds: state.rounds + 1, last_at_ms: now_ms };
          // The round is saved under the letter's id, which is the same if the event fails again.
          // Otherwise it would start from 0 and be requeued for ever.
          this.queue.setDeadLetterRetry(letter.id, retry);
          this.queue.removeDead(letter.id);
          // Attempts start again at 0. With the defaults that makes 5 attempts in each of 4 runs,
          // so 20 failures before it is given up.
          this.enqueue(letter.event, letter.role_id);
          result.requeued.push({ ...letter, retry });
        }
      }
    });
    // Letters that are not due yet are in neither list.
    return result;
  }

  private putBack(item: QueueItem): void {
    // Without a lease, the item needn't wait for the old one to run out before it is claimed
    // again.
    this.queue.put({ ...item, lease_until_ms: undefined });
  }

  private fail(item: QueueItem, error: unknown): void {
    const { max_attempts, base_ms, max_ms } = { ...DEFAULT_RETRY_POLICY, ...this.options.retry };
    const attempts = item.attempts + 1;
    // It is stored unsealed and goes into the event log.
    const detail = scrubEmailAddresses(defaultLogRedactor(messageOf(error)));
    // Cut only after scrubbing: a cut through an address or a secret could leave a piece that the
    // patterns no longer recognise.
    const last_error = cutText(detail, ERROR_LENGTH);
    if (attempts >= max_attempts) {
      this.toDeadLetter(item.event, RETRIES_EXHAUSTED, item.role_id, { attempts, last_error });
      return;
    }
    // The exponent is the count before this failure. The default waits are 30, 60, 120 and 240
    // seconds, and the fifth failure makes a dead letter.
    const next_at_ms = this.nowMs() + Math.min(base_ms * 2 ** item.attempts, max_ms);
    this.putBack({ ...item, attempts, last_error, next_at_ms });
  }

  private isSeen({ dedupe_key }: InboundDraft): boolean {
    const intakeKey = intakeKeyOf(dedupe_key);
    // The ledger knows no window, so a mail found there is a duplicate however old it is.
    if (intakeKey && this.options.intake?.has(intakeKey)) return true;
    const entry = this.dedupe.get(dedupe_key);
    // The age is checked here because old entries are pruned only when a new message is
    // remembered.
    return entry !== undefined && entry.at_ms > this.windowStartMs();
  }

  private remember(event: InboundEvent): void {
    const intakeKey = intakeKeyOf(event.dedupe_key);
    if (intakeKey) this.options.intake?.add(intakeKey, this.options.clock.now());
    this.dedupe.prune(this.windowStartMs());
    this.dedupe.set(event.dedupe_key, { at_ms: this.nowMs(), event });
  }

  private enqueue(event: InboundEvent, role_id: string | undefined): void {
    // The item has the event's id, which `toDeadLetter` relies on to remove it. It is due at once.
    this.queue.put({ ...placeOf(event, role_id), id: event.id, attempts: 0, next_at_ms: this.nowMs() });
  }

  private letterOf(event: InboundEvent, reason: string, role_id: string | undefined): DeadLetter {
    return { ...placeOf(event, role_id), id: deadLetterId(event), reason, attempts: 0, at_ms: this.nowMs() };
  }

  private withRetry(letter: DeadLetter): DeadLetter {
    const retry = this.queue.deadLetterRetry(letter.id);
    return retry ? { ...letter, retry } : letter;
  }

  private announceRecorded(event: InboundEvent): void {
    const { channel, kind, raw_ref, secrets_scrubbed, routing, actor } = event;
    // The payload goes into the event log, so it carries the hash and not the address. Without
    // `hashAccount` it names no sender.
    const actor_hash = this.options.hashAccount?.(actor.external_id);
    const payload = { channel, kind, raw_ref, secrets_scrubbed, ...routing, ...(actor_hash && { actor_hash }) };
    this.options.events?.("inbound.recorded", event, payload);
  }

  private announceDead({ event, reason, lane, role_id }: DeadLetter, extra: Failure): void {
    const payload = { reason, lane, ...(role_id && { intended_role_id: role_id }), ...extra };
    this.options.events?.("inbound.dead_letter", event, payload);
  }

  private windowStartMs(): number {
    return this.nowMs() - (this.options.dedupe_window_ms ?? DAY_MS);
  }

  private nowMs(): number {
    return Date.parse(this.options.clock.now());
  }
}

/** A mail's key in the intake ledger is its Message-ID. */
export function intakeKeyOf(dedupe_key: string): string | undefined {
  // "email:abc" gives "abc", and "chat:abc" gives undefined. A bare "email:" gives an empty text,
  // which the callers treat as no key.
  return dedupe_key.startsWith(MAIL_KEY_PREFIX) ? dedupe_key.slice(MAIL_KEY_PREFIX.length) : undefined;
}

function placeOf(
  event: InboundEvent,
  role_id: string | undefined,
): Pick<QueueItem, "lane" | "workspace_id" | "role_id" | "event"> {
  const { workspace_id } = event;
  // Each workspace has one lane, such as "inbound:ws_local", for queue items and dead letters
  // alike.
  return { lane: `inbound:${workspace_id}`, workspace_id, ...(role_id !== undefined && { role_id }), event };
}
