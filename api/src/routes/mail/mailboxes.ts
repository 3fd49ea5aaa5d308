/*
 * Declares the HTTP routes for a brand's mailboxes, for polling and dead letters, and for sends
 * whose outcome is unclear. Each handler checks its body against a zod schema where it has one,
 * calls one `MailPort` method and returns the result, so the mail logic itself stays behind the
 * port. Reading and polling are declared with `forPeople`; connecting, changing, removing and
 * settling go through `forOwners`. The actor is passed on where the port's method takes one, as
 * for `connect`, `remove`, `releaseSenderHold` and `resolve`.
 */
import type { Actor } from "@plenvaro/contracts";
import { z } from "zod";
import { queryChoice } from "../../gateway/query-values.ts";
import { body } from "../../gateway/request-body.ts";
import type { Route } from "../../gateway/route.ts";
import { orgRouteKinds } from "../org/org-requests.ts";
import type { MailPort } from "./mail-port.ts";

export type { DeadLetterView, MailboxChange, MailboxLogin, MailboxView, MailPort, OutboxView } from "./mail-port.ts";

type PortOf = (actor: Actor) => Promise<MailPort>;

const address = z.string().trim().max(254).pipe(z.email());
/**
 * Not trimmed, as a space may belong to a password. An empty text passes here; `LoginBody` adds
 * the minimum of one character for `password` but not for `smtp_password`.
 */
const secret = z.string().max(1_000);
/**
 * The host is a bare name or address: the pattern lets through word characters, dots, colons and
 * hyphens, so an IPv6 address fits, while a scheme with slashes or a path does not. `secure` has
 * to be stated, since a missing value would leave open how the connection starts.
 */
const server = z.object({
  host: z
    .string()
    .trim()
    .regex(/^[\w.:-]{1,253}$/),
  port: z.int().min(1).max(65_535),
  secure: z.boolean(),
  user: z.string().trim().min(1).max(254).optional(),
});
/**
 * Both servers must be given in full, even when they come from a preset. Only `smtp_password` and
 * each server's `user` may be left out.
 */
const LoginBody = z.object({
  address,
  password: secret.min(1),
  smtp_password: secret.optional(),
  imap: server,
  smtp: server,
});
const DetectBody = z.object({ address });
/**
 * An absent field means no change, so `{}` passes too. The literal "" is listed apart because
 * `address` would refuse it, and an empty text is how `send_as` is removed. A text of spaces is no
 * way to remove it: it isn't the literal, and `address` trims it to "" and then fails it.
 */
const ChangeBody = z.object({
  sender_name: z.string().max(1_000).optional(),
  send_as: z.union([z.literal(""), address]).optional(),
  shadow_mode: z.boolean().optional(),
  sent_copy: z.boolean().optional(),
});
const ResolveBody = z.object({
  resolution: z.enum(["confirm", "requeue", "fail_terminal"]),
  note: z.string().max(500).optional(),
});

export function mailRoutes(portOf: PortOf): Route[] {
  return [...mailboxRoutes(portOf), ...outboxRoutes(portOf)];
}

/**
 * `/v1/mailboxes/detect` and `/v1/mailboxes/presets` share no method with `/v1/mailboxes/:id`, so
 * their order in the list doesn't matter. A GET or POST added on `:id` would make it matter.
 */
function mailboxRoutes(portOf: PortOf): Route[] {
  const { forPeople, forOwners } = orgRouteKinds(portOf, "mail");
  return [
    forPeople(
      {
        method: "get",
        path: "/v1/mailboxes",
        operationId: "listMailboxes",
        summary: "品牌连着的邮箱",
        returns: "MailboxView[]",
      },
      ({ port }) => port.list(),
    ),
    forPeople(
      {
        method: "get",
        path: "/v1/mailboxes/presets",
        operationId: "listMailboxPresets",
        summary: "常见邮箱服务商的服务器设置",
        returns: "MailboxPreset[]",
      },
      ({ port }) => port.presets(),
    ),
    forOwners(
      {
        method: "post",
        path: "/v1/mailboxes/detect",
        operationId: "detectMailbox",
        summary: "从邮箱地址认出服务商",
        body: DetectBody,
        returns: "{ domain, mx_hosts, preset? }",
      },
      async ({ port, context }) => port.detect((await body(context, DetectBody)).address),
    ),
    forOwners(
      {
        method: "post",
        path: "/v1/mailboxes",
        operationId: "connectMailbox",
        summary: "连一只邮箱，或者换它的口令；收信和发信都登录得上才保存",
        body: LoginBody,
        status: 201,
        returns: "MailboxView",
      },
      async ({ port, actor, context }) => port.connect(actor, await body(context, LoginBody)),
    ),
    forOwners(
      {
        method: "patch",
        path: "/v1/mailboxes/:id",
        operationId: "changeMailbox",
        summary: "改一只邮箱的发件人名字、发件地址和两个开关",
        body: ChangeBody,
        returns: "MailboxView",
      },
      async ({ port, context, path }) => port.change(path("id"), await body(context, ChangeBody)),
    ),
    forOwners(
      {
        method: "delete",
        path: "/v1/mailboxes/:id",
        operationId: "removeMailbox",
        summary: "断开一只邮箱",
        query: { purge: "true：连存在本机的信一起删掉" },
        returns: "{ removed, purged?: { messages, raw } }",
      },
      ({ port, actor, context, path }) =>
        port.remove(actor, path("id"), { purge: queryChoice(context, "purge", ["true", "false"]) === "true" }),
    ),
    forOwners(
      {
        method: "post",
        path: "/v1/mailboxes/:id/verify-send-as",
        operationId: "verifyMailboxSendAs",
        summary: "不发信，查一下这只邮箱能不能用它的发件地址",
        query: { force: "true：不用上一次的结果" },
        returns: "{ status: SendAsStatus | null }",
      },
      async ({ port, context, path }) => {
        // A missing `force` counts as "false", so the last result may be used unless the caller
        // asks otherwise. `purge` above is read in the same way, which keeps the stored mail
        // unless its deletion is spelled out.
        const force = queryChoice(context, "force", ["true", "false"]) === "true";
        // JSON leaves out a property that is undefined. With null the answer keeps its `status`
        // field, and a client can tell "no status" from a changed shape.
        return { status: (await port.verifySendAs(path("id"), force)) ?? null };
      },
    ),
    forOwners(
      {
        method: "post",
        path: "/v1/mailboxes/:id/release-hold",
        operationId: "releaseSenderHold",
        summary: "让一只暂停发信的邮箱恢复发信",
        returns: "{ released }",
      },
      ({ port, actor, path }) => ({ released: port.releaseSenderHold(actor, path("id")) }),
    ),
    forPeople(
      {
        method: "post",
        path: "/v1/channels/poll",
        operationId: "pollMailChannels",
        summary: "现在就收一次信，把该重试、该核对的发信也办了",
        returns: "{ sync?, poll? }",
      },
      ({ port }) => port.poll(),
    ),
    forPeople(
      {
        method: "get",
        path: "/v1/channels/dead-letters",
        operationId: "listDeadLetters",
        summary: "没能交给 AI 的来信",
        returns: "DeadLetterView[]",
      },
      ({ port }) => port.deadLetters(),
    ),
  ];
}

/**
 * Two kinds of id are in use here: the path under `cards/` takes an approval card's id, the others
 * an outbox row's. `/v1/outbox/cards/7` has one segment more than `/v1/outbox/:id`, so the two
 * can't match the same request. A card without progress answers `{ progress: null }`, not an
 * error.
 */
function outboxRoutes(portOf: PortOf): Route[] {
  const { forPeople, forOwners } = orgRouteKinds(portOf, "mail");
  return [
    forPeople(
      {
        method: "get",
        path: "/v1/outbox",
        operationId: "listUnresolvedSends",
        summary: "不确定发没发出去、等人定夺的信",
        returns: "OutboxView[]",
      },
      ({ port }) => port.unresolved(),
    ),
    forPeople(
      {
        method: "get",
        path: "/v1/outbox/cards/:id",
        operationId: "getMailProgress",
        summary: "一张卡的信发到哪一步了",
        returns: "{ progress: MailProgress | null }",
      },
      ({ port, path }) => ({ progress: port.progressOf(path("id")) ?? null }),
    ),
    forPeople(
      {
        method: "get",
        path: "/v1/outbox/:id",
        operationId: "getOutboxRow",
        summary: "一次发信的状态",
        returns: "OutboxView",
      },
      ({ port, path }) => port.outboxRow(path("id")),
    ),
    forOwners(
      {
        method: "post",
        path: "/v1/outbox/:id/resolve",
        operationId: "resolveOutboxRow",
        summary: "定夺一封不确定发没发出去的信：已发出、再发一次或者不发了",
        body: ResolveBody,
        returns: "OutboxView",
      },
      async ({ port, actor, context, path }) => port.resolve(actor, path("id"), await body(context, ResolveBody)),
    ),
  ];
}
