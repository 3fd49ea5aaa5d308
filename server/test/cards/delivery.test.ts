/*
 * Drives cards from proposal to their end on an in-process server and checks what was sent, what
 * was recorded and what a halt holds back. Test features take the place of real channels: `sender`
 * notes each offer in an array that the test also reads, and `executors` answers each change with
 * one fixed result. `sent` carries the usual path, in which a card is proposed, decided, given
 * WINDOW_MS to pass and then read once it has ended. Tests that need to step in during that path
 * spell the steps out themselves.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import type { CardView } from "@plenvaro/api";
import type { ExecutionResult, JsonObject } from "@plenvaro/contracts";
import { membersOf } from "@plenvaro/contracts/cards";
import { defineFeature } from "../../src/assembly/feature.ts";
import type { ChangeKind } from "../../src/cards/change-executor.ts";
import type { DeliveryStep } from "../../src/cards/deliverer.ts";
import { shapeTodoOf } from "../../src/cards/execution/card-shapes.ts";
import { createDeliveryChain } from "../../src/cards/execution/delivery-chain.ts";
import { computeApprovedDraftHash } from "../../src/cards/execution/draft-integrity.ts";
import { createExecutionFallback } from "../../src/cards/execution/execution-fallback.ts";
import { dataOf, startTestServer, until, type InProcessServer } from "../../src/testing/index.ts";
import { cardAt, cardsOf, changeFor, decide, draftFor, ended, stage, UNCHANGED, WINDOW_MS } from "./card-kit.ts";

/** Takes the cards whose payload has a member named after its step, and does what that says. */
function sender(step: DeliveryStep, offered: unknown[], install = async () => undefined) {
  return defineFeature({
    name: step,
    install,
    deliverers: {
      [step]: {
        // "stumble" makes the question itself throw, before anything is offered. Any other value
        // counts as taken, even "pass", so a deliverer can accept a card and still give no answer.
        takes: ({ payload }: CardView) =>
          membersOf(payload)[step] === "stumble" ? assert.fail("odd payload") : step in membersOf(payload),
        // The offer is noted before anything can throw, so `offered` also shows attempts that
        // broke. Returning undefined means no answer, which lets the chain go on to its next step.
        async deliver(_: undefined, card: CardView): Promise<ExecutionResult | undefined> {
          const payload = membersOf(card.payload);
          offered.push([step, payload.body]);
          // The message holds a query token so that the test can check that error text like this
          // doesn't reach the card's `apply` or `execution`.
          if (payload[step] === "throw") throw new Error("The connection to /send?token=hunter22 broke.");
          return payload[step] === "send" ? { status: "ok" } : undefined;
        },
      },
    },
  });
}

/**
 * Gives each kind the same `currentOf` and `apply`. `work` is spread last, so it wins over members
 * of the same name in a kind.
 */
function executors(kinds: Record<string, ChangeKind>, result: ExecutionResult = { status: "ok" }) {
  const work = { currentOf: () => UNCHANGED, apply: async () => result };
  const entries = Object.entries(kinds).map(([name, kind]) => [name, { ...kind, ...work }] as const);
  return defineFeature({ name: "changes", install: async () => undefined, executors: Object.fromEntries(entries) });
}

/**
 * The decision has to come before the clock moves, since an undecided card would have nothing to
 * apply. Without a `decision` the card is plainly approved.
 */
async function sent(server: InProcessServer, payload: JsonObject, decision: object = {}): Promise<CardView> {
  const { id } = await cardsOf(server).propose(draftFor([server.owner], payload));
  await dataOf(decide(server.owner, id, decision));
  await server.advance(WINDOW_MS);
  return ended(server.owner, id);
}

test("a draft goes down the chain in its order, until a deliverer answers or throws", async (t) => {
  const offered: unknown[][] = [];
  // The features are listed with "channels" first, yet the cases expect "followUp" to be offered
  // first: the order belongs to the chain, not to the feature list.
  const server = await startTestServer(t, { features: [sender("channels", offered), sender("followUp", offered)] });
  // Each row holds the payload, the steps offered and the last attempt's result. With followUp
  // "pass" and channels "send", both are offered and the second answers "ok". A throw during
  // delivery ends the chain as "unknown", though channels would have sent, while a throw in
  // `takes` ends it as "failed" with nothing offered.
  const cases: [JsonObject, string[], string][] = [
    [{ followUp: "send", channels: "send" }, ["followUp"], "ok"],
    [{ followUp: "pass", channels: "send" }, ["followUp", "channels"], "ok"],
    [{ followUp: "throw", channels: "send" }, ["followUp"], "unknown"],
    [{ channels: "pass" }, ["channels"], "failed"],
    [{ followUp: "stumble", channels: "send" }, [], "failed"],
  ];
  for (const [payload, steps, result] of cases) {
    const { apply, execution } = await sent(server, { ...payload, body: "Hello" });
    assert.doesNotMatch(JSON.stringify([apply, execution]), /hunter22/);
    // `splice(0)` empties the shared array while reading it, so each case starts from no offers.
    assert.deepEqual([offered.splice(0).map(([step]) => step), apply?.attempts.at(-1)?.result], [steps, result]);
  }
  // Without a member named after a step no deliverer takes the card, which is told apart from a
  // failed send by `not_wired`.
  const { state, execution } = await sent(server, { body: "Nobody takes this" });
  const reason = "没有能发这条消息的渠道，没有发出去。";
  assert.deepEqual([state, execution], ["apply_failed", { outcome: "not_done", reason, not_wired: true }]);
});

test("a feature that can't be built fails the card, and a retry sends it", async (t) => {
  const offered: unknown[] = [];
  let isBroken = true;
  // `isBroken` is read when the install runs, so switching it later lets the retry build the
  // feature on the same server.
  const install = async () => (isBroken ? assert.fail("no mailbox") : undefined);
  const server = await startTestServer(t, { features: [sender("channels", offered, install)] });
  const { id, apply } = await sent(server, { channels: "send", body: "Hello" });
  assert.equal(apply?.attempts[0]?.result, "failed");
  isBroken = false;
  assert.equal((await dataOf(server.owner.post<CardView>(`/v1/approvals/${id}/retry`))).state, "applied");
  // One offer in total shows that the first attempt failed before it reached the deliverer.
  assert.equal(offered.length, 1);
});

test("a halt that begins while the sending feature installs puts the draft back, until it is lifted", async (t) => {
  const offered: unknown[] = [];
  // Holding this promise open keeps the install unfinished, and with it the card in "applying",
  // for as long as the test needs.
  const installed = Promise.withResolvers<undefined>();
  const server = await startTestServer(t, { features: [sender("channels", offered, () => installed.promise)] });
  const { owner } = server;
  const { id } = await cardsOf(server).propose(draftFor([owner], { channels: "send", body: "Hello" }));
  const state = () => cardsOf(server).require(id).state;
  await dataOf(decide(owner, id));
  await server.moveClock(WINDOW_MS);
  // The halt must start only after applying has begun. Set earlier, it would hold the card before
  // the install, which is a different path.
  await until(() => state() === "applying");
  await dataOf(owner.put("/v1/halt", { scope: "outbound", on: true }));
  installed.resolve(undefined);
  await until(() => state() !== "applying");
  // The card is "approved" again and nothing was offered, so the halt is looked at once more
  // between install and delivery.
  assert.deepEqual([state(), offered], ["approved", []]);

  await dataOf(owner.put("/v1/halt", { scope: "outbound", on: false }));
  // Lifting the halt is enough: nobody decides again. The only attempt on record is the "ok" one,
  // so the run that was put back doesn't count as an attempt.
  const { apply } = await ended(owner, id);
  assert.deepEqual([apply?.attempts.map(({ result }) => result), offered.length], [["ok"], 1]);
});

test("a send that was given up while its feature installed doesn't begin afterwards", async (t) => {
  const offered: unknown[] = [];
  const givenUp = new AbortController();
  // The install itself aborts the signal, so the signal is still live when delivery is asked for
  // and aborted by the time the feature is ready. A check made only at the start would miss it.
  const install = async (): Promise<undefined> => {
    givenUp.abort();
  };
  const server = await startTestServer(t, { features: [sender("channels", offered, install)] });
  const card = await cardsOf(server).propose(draftFor([server.owner], { channels: "send", body: "Hello" }));
  // The chain is called directly, without a decision or a window, so that the test owns the signal
  // it is given.
  const deliver = createDeliveryChain(server.inside, createExecutionFallback("live"), () => false);
  await assert.rejects(deliver(card, { idempotency_key: card.id, fencing_token: 1, signal: givenUp.signal }));
  assert.deepEqual(offered, []);
});

test("what leaves is the approved text: a person's edit does, a text that doesn't fit its hash doesn't", async (t) => {
  const offered: unknown[] = [];
  const server = await startTestServer(t, { features: [sender("channels", offered)] });
  const body = { subject: "Hi", text: "First" };
  // The hash is taken over `title` while the payload says `subject`, and it is put in upper case
  // with spaces around it. The first send passes only if the comparison treats the two names alike
  // and ignores case and outer spaces.
  const approved_draft_hash = ` ${computeApprovedDraftHash({ title: "Hi", text: "First" }).toUpperCase()} `;
  const payload = { channels: "send", body, approved_draft_hash };
  await sent(server, payload);
  // The edited payload still carries the hash of the old text. It goes out all the same, because
  // the person approved the edit itself.
  await sent(server, payload, { action: "approve_edited", edited_payload: { ...payload, body: "Edited" } });
  // Here the subject differs from the hashed one without any edit by a person, so the attempt ends
  // with an error and adds nothing to `offered`.
  const swapped = await sent(server, { ...payload, body: { ...body, subject: "Other" } });
  assert.equal(swapped.apply?.attempts[0]?.error, "外发草稿摘要与已审批原稿不一致，已安全中止填充与发送。");
  assert.deepEqual(offered, [
    ["channels", body],
    ["channels", "Edited"],
  ]);
});

test("a change is read back as its executor says, and one without an executor says so before and after", async (t) => {
  const kinds: Record<string, ChangeKind> = {
    checked: { spec: { id: "a", readback: "verified" } },
    blind: { spec: { id: "b", readback: "unverified" } },
    partial: {
      spec: { id: "c", readback: "local" },
      // Declining "pin" leaves such a change without an executor, although its kind has one.
      covers: ({ after }) => membersOf(after).op !== "pin",
      shapes: [
        { targets: ["post"], notice: {} },
        { targets: ["variant"], after: { op: "pin" }, notice: { todo: "Pin it by hand" } },
      ],
    },
  };
  const server = await startTestServer(t, { features: [executors(kinds)] });
  // Each row holds the kind, the change's `after`, then the expected wiring state, notice and
  // outcome. "constructor" isn't among the kinds but exists on every plain object, so a lookup
  // through the prototype would wrongly find an executor.
  const cases = [
    ["checked", {}, undefined, undefined, "verified"],
    ["blind", {}, undefined, undefined, "unverified"],
    ["partial", { op: "hide" }, undefined, undefined, "verified"],
    ["partial", { op: "pin" }, "not_wired", { todo: true }, "not_done"],
    ["constructor", {}, "not_wired", undefined, "not_done"],
  ] as const;
  for (const [kind, after, ...expected] of cases) {
    const { card } = await stage(server, changeFor([server.owner], kind, { after }));
    // `wiring` comes with the answer to the decision, so the person learns that nothing will be
    // carried out before the window has passed.
    const { wiring } = await dataOf(decide(server.owner, card));
    await server.advance(WINDOW_MS);
    const { execution, apply } = await ended(server.owner, card);
    assert.deepEqual([wiring?.state, wiring?.notice, execution?.outcome], expected, kind);
    // `wiring && true` is undefined when there is no wiring, so `not_wired` has to be absent for a
    // change that was carried out, not false.
    assert.equal(apply?.not_wired, wiring && true, kind);
    const todo = shapeTodoOf(cardsOf(server).require(card), new Map(Object.entries(kinds)));
    assert.equal(todo, wiring?.notice && "Pin it by hand", kind);
  }
});

test('the halt "outbound" holds what acts outside, "all" holds everything, and a retry is refused', async (t) => {
  const local = { id: "local", readback: "local" } as const;
  // Readback alone doesn't decide what acts outside. "tag" is verified but stays inside, "refund"
  // is local but moves money, and "kol_outreach" has the same spec as "note", so only its name
  // sets it apart.
  const kinds: Record<string, ChangeKind> = {
    note: { spec: local },
    tag: { spec: { id: "tag", readback: "verified", staysInside: true } },
    price: { spec: { id: "shop", readback: "verified" } },
    refund: { spec: local, movesMoney: true },
    kol_outreach: { spec: local },
  };
  const server = await startTestServer(t, { features: [executors(kinds), sender("channels", [])] });
  const { owner } = server;
  // This card has to fail before the halts are set, so that there is something to retry while
  // sending is halted.
  const failed = await sent(server, { body: "Nobody takes this" });
  const ids = new Map<string, string>();
  for (const kind of Object.keys(kinds)) ids.set(kind, (await stage(server, changeFor([owner], kind))).card);
  for (const name of ["by hand", "no longer by hand"]) {
    ids.set(name, (await cardsOf(server).propose(draftFor([owner], { manual_send: true, body: "Hi" }))).id);
  }
  await dataOf(owner.put("/v1/halt", { scope: "all", on: true }));
  await dataOf(owner.put("/v1/halt", { scope: "outbound", on: true }));
  // The edit turns a card meant for sending by hand into one that a channel sends, so the halt
  // must judge the payload as approved, not as proposed.
  const edit = { action: "approve_edited", edited_payload: { manual_send: false, channels: "send", body: "Hi" } };
  for (const [name, id] of ids) await dataOf(decide(owner, id, name === "no longer by hand" ? edit : {}));
  // Lets a window pass, waits for the cards named in `leaving` to end, and returns the names still
  // approved. A card that was wrongly let go would be missing from that list.
  const waiting = async (...leaving: string[]) => {
    await server.advance(WINDOW_MS);
    for (const name of leaving) await ended(server.owner, ids.get(name) ?? "");
    return [...ids].filter(([, id]) => cardsOf(server).require(id).state.startsWith("approved")).map(([name]) => name);
  };

  assert.deepEqual(await waiting(), [...ids.keys()]);
  // "outbound" was set as well and stays on, so lifting "all" frees only "note", "tag" and the
  // card sent by hand.
  await dataOf(owner.put("/v1/halt", { scope: "all", on: false }));
  const outside = ["price", "refund", "kol_outreach", "no longer by hand"];
  assert.deepEqual(await waiting("note", "tag", "by hand"), outside);
  // A retry isn't queued until the halt ends; it is refused at once with "halted".
  assert.equal((await owner.post(`/v1/approvals/${failed.id}/retry`)).error?.code, "halted");
  await dataOf(owner.put("/v1/halt", { scope: "outbound", on: false }));
  assert.deepEqual(await waiting(...outside), []);
});

test("health counts a change that ended unknown until a person reconciles it", async (t) => {
  const feature = executors({ price: { spec: { id: "shop", readback: "verified" } } }, { status: "unknown" });
  const server = await startTestServer(t, { features: [feature] });
  const { owner } = server;
  const pending = async () =>
    (await dataOf(owner.get<{ reconcile: { pending: number } }>("/v1/health"))).reconcile.pending;
  const { card, change } = await stage(server, changeFor([owner], "price"));
  await dataOf(decide(owner, card));
  await server.advance(WINDOW_MS);
  await ended(server.owner, card);
  assert.equal(await pending(), 1);
  // With an unknown outcome the change may already have happened, so a retry is refused and the
  // way on is to reconcile.
  assert.equal((await owner.post(`/v1/approvals/${card}/retry`)).status, 409);
  // Reconciling goes by the change's id, not the card's, yet it settles both: the count falls to 0
  // and the card becomes "applied".
  await dataOf(owner.post(`/v1/changes/${change}/reconcile`, { status: "applied" }));
  assert.deepEqual([await pending(), (await cardAt(owner, card)).state], [0, "applied"]);
});
