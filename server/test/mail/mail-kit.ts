/*
 * Shared helpers take a mail test from an empty server to a reply waiting on its card, and on
 * through approval and sending. startWithDraft builds on startDesk: it connects a mailbox,
 * delivers Ann's mail and takes it in. approve and approveAndSend then decide the card, and
 * passBeats moves time on for retries. The mail world must have been started by the hooks of
 * sharedMailWorld before a test uses it.
 */
import assert from "node:assert/strict";
import { after, before, type TestContext } from "node:test";
import type { CardView } from "@plenvaro/api";
import type { TriageVerdict } from "@plenvaro/channels/messages";
import { dovecotMissing, sampleMail, startMailWorld, type MailWorld } from "@plenvaro/channels/testing";
import type { ApprovalItem, JsonObject } from "@plenvaro/contracts";
import { MINUTE_MS } from "@plenvaro/contracts/durations";
import type { ScriptEntry } from "@quorvane-ai/kiv-llm-client/testing";
import { defineFeature, type Feature } from "../../src/assembly/feature.ts";
import type { Environment } from "../../src/assembly/server.ts";
import { mail } from "../../src/mail/feature.ts";
import type { MailProgress } from "../../src/mail/outbound/send-progress.ts";
import {
  addModelSource,
  connectMailbox,
  dataOf,
  givePosition,
  pollMail,
  startTestServer,
  until,
  type Client,
  type InProcessServer,
  type TestServer,
} from "../../src/testing/index.ts";
import { work } from "../../src/work/feature.ts";
import { brandOf, calling, settled } from "../runs/run-kit.ts";

/**
 * Passed as test options: a truthy value skips the test, so machines without Dovecot leave these
 * tests out instead of failing them.
 */
export const NEEDS_DOVECOT = { skip: dovecotMissing };
export const ANN_ID = "<order-1@customer.example>";
export const REPLY = "Hi Ann, thank you for writing. We are looking into your order.";
/**
 * Two answers for one run, in order: the tool call that makes the draft, and the text that ends
 * the run.
 */
export const DRAFTING = [calling("draft_reply", { body: REPLY }), { text: "草稿在卡上。" }];

/** Sorts every mail to support, so that the scripted model answers runs and nothing else. */
export const allToSupport = defineFeature({
  name: "all-to-support",
  // Replaces the inbox's triage on the shared mail feature, so sorting uses up none of the
  // scripted answers. The time is read from the server's clock on each call, which keeps it right
  // after the clock has moved.
  start(server): undefined {
    const verdict = { route: "support", needs_reply: true, priority: "normal", summary: "", confidence: 1 } as const;
    const triage = (): TriageVerdict => ({ ...verdict, labels: [], by: "rule", reasons: [], at: server.clock.now() });
    server.shared(mail).inboxOf = () => ({ triage });
  },
});

/** One mail world for the tests of a file. */
export function sharedMailWorld(): () => MailWorld {
  // Call this at the top level of a test file, as it registers the hooks that start and stop the
  // world. The returned getter fails with a clear message if it is used too early or where Dovecot
  // is missing.
  let world: MailWorld | undefined;
  before(async () => {
    if (!dovecotMissing) world = await startMailWorld();
  });
  after(() => world?.stop());
  return () => world ?? assert.fail("The mail world was not started");
}

interface DeskOptions {
  answers?: ScriptEntry[];
  env?: Environment;
  features?: Feature[];
}

/** A server whose owner holds the support desk. */
export async function startDesk(t: TestContext, { answers = DRAFTING, env = {}, features = [] }: DeskOptions = {}) {
  // allToSupport is always included, and a test's own features come after it.
  const server = await startTestServer(t, { features: [allToSupport, ...features], env });
  const { owner } = server;
  await givePosition(server, owner, "customer-care");
  return { server, owner, model: await addModelSource(t, owner, { answers }) };
}

/** Ann has written, and the reply waits on its card. */
export async function startWithDraft(t: TestContext, world: MailWorld, options?: DeskOptions) {
  const desk = await startDesk(t, options);
  const mailbox = await connectMailbox(desk.owner, world);
  await mailbox.deliver(sampleMail({ to: mailbox.address, messageId: ANN_ID }));
  await takeInMail(desk.server);
  // Exactly one draft is expected. If there is none, the message lists the server's reports, since
  // the cause usually lies in background work.
  const [card, ...more] = cardsOf(desk.server, "outbound_draft");
  assert.ok(card, `No draft: ${JSON.stringify(desk.server.reports.map(({ what, error }) => [what, String(error)]))}`);
  assert.deepEqual(more, []);
  // Keeps to this desk's mailbox, because other tests send through the same world.
  const sent = () => world.smtp.received.filter(({ user }) => user === mailbox.address);
  return { ...desk, mailbox, card, sent };
}

/** Polls, and waits for the runs that this starts. */
export async function takeInMail(server: InProcessServer): Promise<void> {
  await pollMail(server.owner);
  // The conversations are listed after the poll, so those it has just opened are waited for too.
  for (const { id } of await conversationsOf(server)) await settled(server.owner, id);
}

export async function conversationsOf(server: InProcessServer) {
  return (await brandOf(server).use(work)).work.listMatters({ kind: "conversation" });
}

export function cardsOf(server: InProcessServer, kind: string): ApprovalItem[] {
  return brandOf(server).cards.list({ kind });
}

export function mailOf(server: InProcessServer) {
  return brandOf(server).use(mail);
}

/**
 * Counts the runs that were ever started, finished ones included, so the number never falls during
 * a test.
 */
export function runCount(server: InProcessServer): number {
  return brandOf(server).events.read({ types: ["run.started"] }).length;
}

export function cardOf(person: Client, id: string): Promise<CardView> {
  return dataOf(person.get<CardView>(`/v1/approvals/${id}`));
}

export async function approve(person: Client, id: string, more: JsonObject = {}): Promise<void> {
  // The decision needs the token of the card as it stands, so it is read right before posting.
  const { decision_token } = await cardOf(person, id);
  await dataOf(person.post(`/v1/approvals/${id}/decide`, { action: "approve", decision_token, ...more }));
}

/** Approves, lets the undo window pass, and gives the card after its first attempt. */
export async function approveAndSend(server: TestServer, id: string, more?: JsonObject): Promise<CardView> {
  await approve(server.owner, id, more);
  // One millisecond past the two-minute undo window, before which an approved mail stays put.
  await server.advance(2 * MINUTE_MS + 1);
  // Gives false until `apply` is set, which keeps the wait going. A set `apply` means that an
  // attempt was made, not that it succeeded, so callers check the card themselves.
  return until(async () => {
    const card = await cardOf(server.owner, id);
    return card.apply !== undefined && card;
  });
}

/** Lets time pass in steps that outlast every wait of the outbox's first retries and checks. */
export async function passBeats(server: TestServer, count: number): Promise<void> {
  // Each beat is ten minutes followed by a poll, so four beats cover 40 minutes. Many short steps
  // let each retry or check run and set up the next one, which a single long jump might not.
  for (let beat = 0; beat < count; beat++) {
    await server.advance(10 * MINUTE_MS);
    await pollMail(server.owner);
  }
}

export async function progressOf(person: Client, card_id: string): Promise<MailProgress | null> {
  return (await dataOf(person.get<{ progress: MailProgress | null }>(`/v1/outbox/cards/${card_id}`))).progress;
}
