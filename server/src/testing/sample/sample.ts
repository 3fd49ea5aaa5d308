/*
 * Builds the module behind the sample feature from a journal table, a JSON file that says how a
 * pretend peer answers, and the brand's cards and events. `propose` and `stage` only ask for a
 * card and write no row. `send` and `apply` are the steps that reach the peer, and both go through
 * `handOver`, which writes the attempt and then answers as the file says. A note is appended as an
 * event and gets its row when `hear` receives it.
 */
import type { Actor, ApprovalItem, ChangeRecord, EventEnvelope, ExecutionResult, Recipient } from "@plenvaro/contracts";
import { isRecord } from "@quorvane-ai/kiv-util-values";
import type { z } from "zod";
import type { Brand } from "../../assembly/brand.ts";
import { PEER, type DRAFT } from "./routes.ts";

/**
 * The input side of the schema, so `text` and `channel` may be left out. `propose` takes the
 * output side, where the defaults are filled in.
 */
export type SampleDraft = z.input<typeof DRAFT>;
/** What the outside world does with what is sent to it. "hang" never answers. */
export type PeerAnswer = z.output<typeof PEER>["answer"];

export interface JournalEntry {
  /** "sent" and "applied" are written before the peer answers: they count attempts. */
  kind: "sent" | "applied" | "swept" | "heard";
  /** The text that was sent, the id of the change, the time of the sweep, or the text of the note. */
  detail: string;
}

/**
 * Inferred from what `createSample` returns, so a member added there is part of the type at once.
 */
export type Sample = ReturnType<typeof createSample>;

export function createSample(brand: Brand) {
  const store = brand.openStore("sample.sqlite");
  const peer = brand.openJsonFile("sample-peer.json", {
    initial: PEER.parse({ answer: "accept" }),
    parse: (json) => PEER.parse(json),
  });
  const insert = store.prepare("INSERT INTO journal (kind, detail) VALUES (?, ?)");
  // The table has no time column, so the row id is what gives the order of writing.
  const all = store.prepare<JournalEntry>("SELECT kind, detail FROM journal ORDER BY rowid");
  const write = ({ kind, detail }: JournalEntry): void => void insert.run(kind, detail);

  // Rejects for "throw" but resolves with a failed result for "refuse", so a caller meets both a
  // broken connection and a clear no.
  const handOver = async (attempt: JournalEntry): Promise<ExecutionResult> => {
    // Has to come before the peer is asked: "hang" and "throw" never get past their lines, and
    // their attempts would leave no trace. Three attempts against "throw" leave three rows.
    write(attempt);
    // Read anew at each attempt, so `setPeer` takes effect from the next one on.
    const { answer } = peer.read();
    // This promise never settles. A later `setPeer` doesn't release an attempt that already waits
    // here.
    if (answer === "hang") await new Promise(() => undefined);
    if (answer === "throw") throw new Error("The connection broke.");
    if (answer === "refuse") return { status: "failed", error: { message: "The peer refused.", retryable: true } };
    return { status: "ok", execution_id: "ex_sample" };
  };

  return {
    journal: (): JournalEntry[] => all.all().map(({ kind, detail }) => ({ kind, detail })),
    setPeer(answer: PeerAnswer) {
      peer.write({ answer });
      return peer.read();
    },
    // A payload that isn't a record makes the argument false, which `textIn` turns into an empty
    // text. The payload `{ body: { text: "Hi" } }` is journaled as "Hi".
    send: ({ payload }: ApprovalItem) => handOver({ kind: "sent", detail: textIn(isRecord(payload) && payload.body) }),
    apply: (change: ChangeRecord) => handOver({ kind: "applied", detail: change.id }),
    sweep: (): void => write({ kind: "swept", detail: brand.clock.now() }),
    hear: (event: EventEnvelope): void => write({ kind: "heard", detail: textIn(event.payload) }),

    note: (actor: Actor, text: string): EventEnvelope =>
      brand.events.append({ type: "sample.noted", actor: { kind: "person", id: actor.person_id }, payload: { text } }),

    propose: (actor: Actor, { text, channel, to }: z.output<typeof DRAFT>) =>
      brand.cards.propose({
        kind: "outbound_draft",
        role_id: actor.role_id,
        title: "An answer",
        summary: "An answer to a customer",
        payload: { channel, body: { subject: "Your order", text } },
        proposer: { kind: "agent", id: "sample", assignment_id: actor.assignment_id },
        subject: { object: { type: "thread", id: crypto.randomUUID() } },
        evidence: { source_events: [], provenance: { seen: [] } },
        routing: {
          recipients: recipientsOf(actor, to),
          rule: "role_holder",
          escalation: { after_hours: 24, business_hours: false, chain: ["owner"], escalated_at: [] },
          separation_of_duties: false,
        },
        priority: "queue",
      }),

    stage: (actor: Actor, { to }: { to?: string[] | undefined }) =>
      brand.cards.stage({
        kind: "sample_price",
        role_id: actor.role_id,
        assignment_id: actor.assignment_id,
        target: { type: "variant", id: crypto.randomUUID() },
        before: { price: 100 },
        after: { price: 110 },
        created_by: { kind: "agent", id: "sample" },
        mandate: { caps: {} },
        level: "L1",
        provenance: { seen: [] },
        approval: {
          title: "A new price",
          summary: "100 → 110",
          recipients: recipientsOf(actor, to),
          proposer: { kind: "agent", id: "sample", assignment_id: actor.assignment_id },
          rule: "role_holder",
        },
      }),
  };
}

/**
 * The default holds only when `people` is undefined. An empty list stays empty and gives a card
 * without recipients, and a person named twice is listed twice.
 */
function recipientsOf(actor: Actor, people = [actor.person_id]): Recipient[] {
  return people.map((person) => ({ person, via: "role_holder" }));
}

/**
 * Never throws: a missing text, or one that isn't a string, becomes an empty detail, which the NOT
 * NULL column accepts.
 */
function textIn(value: unknown): string {
  return isRecord(value) && typeof value.text === "string" ? value.text : "";
}
