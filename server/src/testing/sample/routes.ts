/*
 * Serves the sample module over HTTP: its journal, drafts, price changes, notes and the peer's
 * behaviour. The routes are built by one helper that resolves the actor, awaits the module for
 * that actor and wraps the answer, so an entry holds only its declaration and the call to make. A
 * body schema is used both in the declaration and to parse the request, which keeps the two in
 * step.
 */
import { body, ok, resolveActor, route, type Route, type RouteContext, type RouteDeclaration } from "@plenvaro/api";
import type { Actor, ApprovalItem } from "@plenvaro/contracts";
import { z } from "zod";
import type { Sample } from "./sample.ts";

/** Whom the card goes to: the caller, when nothing is said. */
const ADDRESSED = z.object({ to: z.array(z.string()).optional() });
/** Only the channel "sample" has a deliverer. */
export const DRAFT = ADDRESSED.extend({
  text: z.string().default("It is on its way."),
  channel: z.string().default("sample"),
});
/**
 * sample.ts also parses its peer file with this schema. An answer added here needs a branch in
 * `handOver` there, or it counts as accepted. Since sample.ts loads this at runtime, `Sample` is
 * imported here as a type only, which keeps the two files from loading each other in a circle.
 */
export const PEER = z.object({ answer: z.enum(["accept", "refuse", "throw", "hang"]) });
const NOTE = z.object({ text: z.string() });

export function sampleRoutes(moduleOf: (actor: Actor) => Promise<Sample>): Route[] {
  // The fixed fields come after the spread, so they win: a declaration can't give a sample route
  // another tag or do without the bearer credential and the assignment.
  const sampleRoute = (
    declaration: Omit<RouteDeclaration, "tag" | "auth">,
    answer: (sample: Sample, actor: Actor, context: RouteContext) => unknown,
  ): Route =>
    route({ ...declaration, tag: "sample", auth: "bearer", assignment: true }, async (context, deps) => {
      // The actor comes first, because `moduleOf` needs it to find the module.
      const actor = resolveActor(context, deps);
      return ok(context, await answer(await moduleOf(actor), actor, context));
    });

  return [
    sampleRoute(
      {
        method: "get",
        path: "/v1/sample/journal",
        operationId: "readSampleJournal",
        summary: "日志",
        returns: "JournalEntry[]",
      },
      (sample) => sample.journal(),
    ),
    sampleRoute(
      {
        method: "post",
        path: "/v1/sample/drafts",
        operationId: "proposeSampleDraft",
        summary: "提一份草稿",
        body: DRAFT,
        returns: "ApprovalItem",
      },
      async (sample, actor, context) => withoutTokens(await sample.propose(actor, await body(context, DRAFT))),
    ),
    sampleRoute(
      {
        method: "post",
        path: "/v1/sample/changes",
        operationId: "stageSampleChange",
        summary: "提一项改价",
        body: ADDRESSED,
        returns: "StageResult",
      },
      async (sample, actor, context) => {
        const staged = await sample.stage(actor, await body(context, ADDRESSED));
        // Only a staged change that succeeded has an approval to strip. A failed result goes out
        // as it is.
        return staged.ok ? { ...staged, approval: withoutTokens(staged.approval) } : staged;
      },
    ),
    sampleRoute(
      {
        method: "post",
        path: "/v1/sample/notes",
        operationId: "appendSampleNote",
        summary: "记一条事件",
        body: NOTE,
        returns: "EventEnvelope",
      },
      async (sample, actor, context) => sample.note(actor, (await body(context, NOTE)).text),
    ),
    sampleRoute(
      {
        method: "put",
        path: "/v1/sample/peer",
        operationId: "setSamplePeer",
        summary: "对方怎么回应",
        body: PEER,
        returns: "{ answer }",
      },
      async (sample, _actor, context) => sample.setPeer((await body(context, PEER)).answer),
    ),
  ];
}

/** `brand.cards` gives a card with every recipient's decision token. A route must not pass those on. */
function withoutTokens(card: ApprovalItem): ApprovalItem {
  // A copy, so the card that the module gave stays unchanged. The list is emptied and not left
  // out, because the type `ApprovalItem` still expects it.
  return { ...card, deliveries: [] };
}
