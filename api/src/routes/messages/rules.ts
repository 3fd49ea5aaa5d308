/*
 * Builds the routes for message rules, sender rules and the chatter screens. Those for message
 * rules call `port.rules`, the others call the MessagesPort directly. A sentence can be turned
 * into a draft, the draft tried on past mail, and then sent again to be created, each in a
 * separate request; nothing is kept here between them. Bodies are checked only for their outer
 * shape, since the port cleans the parts of a rule.
 */
import type { Actor } from "@plenvaro/contracts";
import { z } from "zod";
import { queryText } from "../../gateway/query-values.ts";
import { body } from "../../gateway/request-body.ts";
import type { Route } from "../../gateway/route.ts";
import { idText, orgRouteKinds } from "../org/org-requests.ts";
import type { MessagesPort } from "./messages-port.ts";

/**
 * The four `unknown` members let through a value of any shape, while `origin_text` and `enabled`
 * are held to their types: `name: 5` passes and `enabled: "yes"` doesn't. All are optional, so
 * `{}` passes too, and creating or trying must cope with a draft that lacks members.
 */
const RuleBody = z
  .object({
    name: z.unknown(),
    scope: z.unknown(),
    when: z.unknown(),
    actions: z.unknown(),
    origin_text: z.string(),
    enabled: z.boolean(),
  })
  .partial();
/**
 * `extend` comes after `partial`, which is what keeps `revision` required; the other way round it
 * would turn optional. Precision -1 means hours and minutes only, so `09:30` passes and `09:30:00`
 * is refused. RuleBody doesn't know `time`, so zod drops it from a draft that is created or tried.
 */
const ChangeBody = RuleBody.extend({ revision: z.int(), time: z.iso.time({ precision: -1 }).optional() });
/**
 * Trimming comes before the length checks. A sentence of blanks shrinks to nothing and fails
 * `min(1)`, and blanks around a sentence don't count towards the 1000 characters.
 */
const SentenceBody = z.object({ text: z.string().trim().min(1).max(1000), rule_id: idText.optional() });
/**
 * Either half can be sent alone: `{ enabled: false }` leaves `rules` undefined. The keys of
 * `rules` may be any string, so it is the port that knows which rules exist.
 */
const ChatterBody = z.object({ enabled: z.boolean(), rules: z.record(z.string(), z.boolean()) }).partial();

/** What people teach the inbox: message rules, sender rules and the screens for chatter. */
export function ruleRoutes(portOf: (actor: Actor) => Promise<MessagesPort>): Route[] {
  // Handlers take from the request object only what their call needs. Trying a rule and reading
  // the digest pass no actor, while the other calls on `port.rules` do.
  const { forPeople } = orgRouteKinds(portOf, "messages");
  // The order matters beyond this list. `GET /v1/messages/chatter` and `GET
  // /v1/messages/sender-rules` have the same shape as `GET /v1/messages/:id`, so messageRoutes has
  // to spread these routes before those for one message, or `chatter` would be taken for a
  // message's id. The paths under `/v1/message-rules` have no such rival, as no route here reads
  // or posts to a bare `/:id`.
  return [
    forPeople(
      {
        method: "get",
        path: "/v1/message-rules",
        operationId: "listMessageRules",
        summary: "消息规则，和最近删掉的",
        returns: "{ rules, shared, recently_deleted? }",
      },
      ({ port, actor }) => port.rules.list(actor),
    ),
    forPeople(
      {
        method: "post",
        path: "/v1/message-rules",
        operationId: "createMessageRule",
        summary: "建一条规则",
        body: RuleBody,
        status: 201,
        returns: "MessageRule",
      },
      async ({ port, actor, context }) => port.rules.create(actor, await body(context, RuleBody)),
    ),
    forPeople(
      {
        method: "post",
        path: "/v1/message-rules/propose",
        operationId: "proposeMessageRule",
        summary: "把一句话转成规则草稿，不保存",
        body: SentenceBody,
        returns: "{ draft, plain }",
      },
      async ({ port, actor, context }) => {
        // Taken apart because `propose` wants separate arguments. `text` is already trimmed, and
        // `rule_id` is undefined when the sentence isn't about an existing rule.
        const { text, rule_id } = await body(context, SentenceBody);
        return port.rules.propose(actor, text, rule_id);
      },
    ),
    forPeople(
      {
        method: "post",
        path: "/v1/message-rules/trial",
        operationId: "tryMessageRule",
        summary: "在过去 30 天的来信上试一条规则",
        body: RuleBody,
        returns: "{ scanned, matched, sample, changed }",
      },
      async ({ port, context }) => port.rules.trial(await body(context, RuleBody)),
    ),
    forPeople(
      {
        method: "get",
        path: "/v1/message-rules/digest",
        operationId: "getMessageDigest",
        summary: "一天的消息简报",
        query: { day: "如 2026-03-01；不写就是今天" },
        returns: "{ day, entries }",
      },
      ({ port, context }) => port.rules.digest(queryText(context, "day")),
    ),
    forPeople(
      {
        method: "patch",
        path: "/v1/message-rules/:id",
        operationId: "updateMessageRule",
        summary: "改规则；带上看到的 revision",
        body: ChangeBody,
        returns: "MessageRule",
      },
      async ({ port, actor, context, path }) => port.rules.update(actor, path("id"), await body(context, ChangeBody)),
    ),
    forPeople(
      {
        method: "delete",
        path: "/v1/message-rules/:id",
        operationId: "deleteMessageRule",
        summary: "删规则；30 天内能撤回",
        returns: "MessageRule",
      },
      ({ port, actor, path }) => port.rules.remove(actor, path("id")),
    ),
    forPeople(
      {
        method: "post",
        path: "/v1/message-rules/:id/restore",
        operationId: "restoreMessageRule",
        summary: "撤回删除",
        returns: "MessageRule",
      },
      ({ port, actor, path }) => port.rules.restore(actor, path("id")),
    ),
    forPeople(
      {
        method: "post",
        path: "/v1/message-rules/:id/apply-past",
        operationId: "applyMessageRuleToPast",
        summary: "过去 30 天的来信也照这条办",
        returns: "{ matched, moved }",
      },
      ({ port, actor, path }) => port.rules.applyPast(actor, path("id")),
    ),
    forPeople(
      {
        method: "get",
        path: "/v1/messages/sender-rules",
        operationId: "listSenderRules",
        summary: "发件人规则",
        returns: "{ rules, recently_deleted }",
      },
      ({ port }) => port.senderRules(),
    ),
    forPeople(
      {
        method: "delete",
        path: "/v1/messages/sender-rules/:id",
        operationId: "deleteSenderRule",
        summary: "删发件人规则",
        returns: "{ deleted, rule? }",
      },
      ({ port, actor, path }) => port.deleteSenderRule(actor, path("id")),
    ),
    forPeople(
      {
        method: "post",
        path: "/v1/messages/sender-rules/:id/restore",
        operationId: "restoreSenderRule",
        summary: "撤回删除",
        returns: "{ restored, rule? }",
      },
      ({ port, actor, path }) => port.restoreSenderRule(actor, path("id")),
    ),
    forPeople(
      {
        method: "get",
        path: "/v1/messages/chatter",
        operationId: "getChatter",
        summary: "筛掉的不用回的消息",
        returns: "{ settings, entries, today, by_rule }",
      },
      ({ port }) => port.chatter(),
    ),
    forPeople(
      {
        method: "patch",
        path: "/v1/messages/chatter",
        operationId: "patchChatter",
        summary: "开关筛选",
        body: ChatterBody,
        returns: "{ enabled, rules }",
      },
      async ({ port, context }) => port.patchChatter(await body(context, ChatterBody)),
    ),
    forPeople(
      {
        method: "post",
        path: "/v1/messages/chatter/:id/rehandle",
        operationId: "rehandleChatter",
        summary: "筛错了，重新处理这一条",
        returns: "{ message }",
      },
      ({ port, path }) => port.rehandleChatter(path("id")),
    ),
  ];
}
