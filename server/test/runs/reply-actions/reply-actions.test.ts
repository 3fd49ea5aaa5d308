/*
 * Checks what a reply can offer as buttons and how a pending draft card is redrafted in place.
 * ReplyActionLog collects tool results and cards during a run and turns them into a short list of
 * actions. For redrafting, reviseBindingOf decides whether a card can take a new draft, and
 * boundDraftPayload builds the next payload from that binding, so the two are used in that order.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import type { ApprovalItem, JsonObject } from "@plenvaro/contracts";
import { ReplyActionLog } from "../../../src/runs/reply-actions/reply-action-log.ts";
import { boundDraftPayload, reviseBindingOf } from "../../../src/runs/reply-actions/revise-binding.ts";

const ANNA = { type: "contact", id: "anna@example.com" };

/**
 * An open draft that can be revised, unless members overrides one of the conditions. The cast
 * stands in for the fields that these functions are not given here.
 */
function card(payload: JsonObject, members: Partial<ApprovalItem> = {}): ApprovalItem {
  return { kind: "outbound_draft", state: "pending", dedupe_key: "reply", payload, ...members } as ApprovalItem;
}

/**
 * Makes one round of revision. The model's subject is passed in on purpose, to show that the
 * card's own subject wins. The result is a payload again, so rounds can be nested.
 */
function reworked(payload: JsonObject, text: string, feedback?: string): JsonObject {
  const binding = reviseBindingOf(card(payload));
  assert.ok(binding);
  return boundDraftPayload(binding, { text, subject: "The model's subject" }, { fresh: text }, feedback);
}

test("a reply offers at most three buttons, each once, and all cards under one", () => {
  const log = new ReplyActionLog();
  const wrote = (url: string) => log.note("write_report_to_doc", {}, { status: "ok", data: { url } }, "asg_1");
  log.note("write_report_to_doc", {}, { status: "error", reason: "no" }, "asg_1");
  log.cards([], "asg_1");
  // The first link isn't a web address and gives no button; the repeated one counts once.
  for (const url of ["javascript:alert(1)", "https://docs.example/a", "https://docs.example/a"]) wrote(url);
  log.cards(["apr_1"], "asg_1");
  // With link a and the cards button in place, b takes the third slot and c finds none.
  for (const url of ["https://docs.example/b", "https://docs.example/c"]) wrote(url);
  // The list is already full, but apr_2 still gets in, because it joins the cards button that
  // apr_1 opened. That button keeps its place between the links.
  log.cards(["apr_1", "apr_2"], "asg_1");
  assert.deepEqual(log.actions(), [
    { kind: "link", label: "打开文档", url: "https://docs.example/a" },
    { kind: "cards", card_ids: ["apr_1", "apr_2"], position_id: "asg_1" },
    { kind: "link", label: "打开文档", url: "https://docs.example/b" },
  ]);
});

test("a maker that fails costs only its button", () => {
  // The maker throws when its tool is noted, and neither note nor actions may pass that on to the
  // run.
  const log = new ReplyActionLog(new Map([["broken", () => assert.fail("no button")]]));
  log.note("broken", null, { status: "ok", data: {} }, "asg_1");
  assert.deepEqual(log.actions(), []);
});

test("only an open draft with a dedupe key takes a new draft in place", () => {
  // Each variation changes one member of a card that could otherwise be revised.
  for (const members of [{ kind: "staged_change" }, { dedupe_key: "" }, { state: "approved" }] as const) {
    assert.equal(reviseBindingOf(card({}, members)), undefined);
  }
  assert.deepEqual(reviseBindingOf(card({ to: ANNA }))?.to, ANNA);
  // A card marked for manual sending gives no recipient to bind.
  assert.equal(reviseBindingOf(card({ to: ANNA, manual_send: true }))?.to, undefined);
});

test("a reworked draft keeps its subject and its past, and nothing that was true of the old text only", () => {
  const first = { to: ANNA, body: { subject: "Order", text: "One" }, grounding: "g", approved_draft_hash: "abc" };
  // After One, Two and Three, the draft just replaced is in rewritten_from and the older one has
  // moved to earlier, together with its grounding and the feedback it got. The grounding and the
  // approval hash are gone from the top level, since they belonged to the text of One.
  assert.deepEqual(reworked(reworked(first, "Two", "shorter"), "Three"), {
    to: ANNA,
    body: { subject: "Order", text: "Three" },
    rewritten_from: { text: "Two", subject: "Order" },
    earlier: [{ text: "One", subject: "Order", grounding: "g", feedback: "shorter" }],
    revise_chain: { draft_no: 3 },
    fresh: "Three",
  });
});

test("blank and reverted drafts are no history, and the history is bounded", () => {
  const earlier = ["f", "e", "d", "c", "b", "a"].map((text) => ({ text }));
  // The blank current text doesn't become rewritten_from, and the reverted g isn't moved to
  // earlier. Of the six older entries the first five stay, f to b, and a drops off the end.
  const next = reworked({ body: { text: " " }, rewritten_from: { text: "g", reverted: true }, earlier }, "New");
  assert.equal(next.rewritten_from, undefined);
  assert.deepEqual(next.earlier, earlier.slice(0, 5));
});
