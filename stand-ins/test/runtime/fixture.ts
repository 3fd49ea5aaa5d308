/*
 * Plays a run on the stub runtime with tools, stagings and drafts that are kept in memory, and
 * hands all of it back for the tests to look at. The caller's changes are laid over a basic
 * request, tools are looked up by name, and each call, staged intent and draft lands in an array
 * of its own. The mail and chat helpers build such changes.
 */
import assert from "node:assert/strict";
import type { DraftPayload, RunEvent, RunRequest, StageIntent, ToolResult } from "@plenvaro/contracts/runs";
import { type AnsweredPolicy, answerBoundary, type BoundaryAnswer } from "@plenvaro/support-core/packs";
import { createStubRuntime } from "../../src/runtime/index.ts";
import { clock, requestWith } from "../direct/fixture.ts";

/**
 * Delivered 9 days before the time of the tests' clock, so a refund falls within the default
 * window of 14 days. Tests override single fields to get an order that is too old or paid back.
 */
export const ORDER = {
  id: "1001",
  name: "#1001",
  currency: "USD",
  total_price: 59.5,
  financial_status: "paid",
  fulfillment_status: "fulfilled",
  email: "ann@example.com",
  delivered_at: "2026-02-20T08:00:00.000Z",
  shipping_address: { name: "Ann" },
};

/** What the merchant answered to the question of the return window. */
function decided(answer: BoundaryAnswer): AnsweredPolicy {
  const policy = answerBoundary("policy.refund_window", answer, { by: "per_1", at: clock.now() });
  return policy ?? assert.fail("That is no answer");
}

export const inWords = (text: string): AnsweredPolicy => decided({ kind: "text", text });

type Tools = Record<string, (input: object) => ToolResult>;

/** Plays one run on the stub, with tools that answer by rule. */
export async function play(
  changes: Partial<RunRequest>,
  tools: Tools = {},
  answered = [decided({ kind: "option", option_id: "days_14" })],
) {
  const called: string[] = [];
  const staged: StageIntent[] = [];
  const drafts: DraftPayload[] = [];
  const events: RunEvent[] = [];
  const runtime = createStubRuntime({
    clock,
    seed: 9,
    answeredBoundaries: () => answered,
    roleNameOf: () => "邮件客服",
    halted: () => false,
    operations: {
      async callTool({ name, input }) {
        called.push(`${name} ${JSON.stringify(input)}`);
        return tools[name]?.(input) ?? { status: "ok", data: {} };
      },
      async stage(intent) {
        // Without an answered policy nothing can be staged; a test passes an empty list to play a
        // merchant who hasn't decided yet.
        if (answered.length === 0) return { status: "blocked", reason: "policy_unanswered" };
        // push returns the new length, so the first intent gets chg_1 and the ids follow the order
        // of staging.
        return { status: "ok", data: { change_id: `chg_${staged.push(intent)}` } };
      },
      createDraft: async (draft) => ({ status: "ok", data: { approval_item_id: `apr_${drafts.push(draft)}` } }),
    },
  });
  const allow = Object.keys(tools);
  // The changes come last: a test may replace the turns, the context or even the tools as a whole.
  const request = requestWith({ tools: { allow, side_effect_policy: "executor" }, ...changes });
  const result = await runtime.run(request, (event) => events.push(event), new AbortController().signal);
  const said = result.outputs.flatMap((output) => (output.kind === "answer" ? [output.text] : [])).join("\n");
  return { result, said, called, staged, drafts, events };
}

/** A run that a customer's mail has started. */
export function mailed(text: string, from = "ann@example.com"): Partial<RunRequest> {
  const digest = `发件人：Ann\n主题：My order\n来信：message/m1\n正文：\n${text}`;
  return {
    turns: [{ by: "inbound", text: digest }],
    context: [
      { id: "m", kind: "thread", content: { body: digest, participants: [from], reply_subject: "Re: My order" } },
    ],
  };
}

export function asked(text: string): Partial<RunRequest> {
  return { turns: [{ by: "person", person_id: "per_1", text }], context: [{ id: "m", kind: "thread", content: text }] };
}
