import { randomUUID } from "node:crypto";
import type { ApprovalInput, ApprovalItem, Delivery, Recipient, Routing } from "@plenvaro/contracts";
import { aboutCard, TXN_ACTOR } from "../announcing.ts";
import type { Announce, TxnRuntime } from "../runtime.ts";
import { TxnError } from "../txn-error.ts";

export async function routingFor(runtime: TxnRuntime, input: ApprovalInput): Promise<Routing> {
  const routing = (await runtime.opts.directory?.routingOf?.(input)) ?? input.routing;
  return { ...routing, recipients: await recipientsFor(runtime, { ...input, routing }) };
}

/** Who is to decide a proposal: whom it names, or whom its rule leads to. */
async function recipientsFor(runtime: TxnRuntime, input: ApprovalInput): Promise<Recipient[]> {
  const { recipients, rule, explicit } = input.routing;
  if (recipients.length > 0) return recipients;
  if (explicit !== undefined) return [{ person: explicit, via: "explicit" }];
  const { directory } = runtime.opts;
  if (!directory) throw new TxnError("invalid_input", "这张卡没有收件人");
  if (input.proposer.kind === "person" && (await directory.approvalFlow?.(input.workspace_id)) === false) {
    return [{ person: input.proposer.id, via: "explicit" }];
  }
  return rule === "scope_manager"
    ? [{ person: await directory.scopeManager(input), via: "scope_manager" }]
    : [{ person: await directory.owner(input.workspace_id), via: "owner" }];
}

/** Hands the card to everybody who can decide it. What was handed out before is void. */
export function route(runtime: TxnRuntime, announce: Announce, item: ApprovalItem): ApprovalItem {
  const { recipients, rule } = item.routing;
  runtime.store.revokeTokensFor(item.id);
  const routed = { ...item, deliveries: expired(item.deliveries), updated_at: runtime.now() };
  announce("approval.routed", {
    ...aboutCard(item),
    actor: TXN_ACTOR,
    payload: { rule, recipients: recipients.map(({ person }) => person) },
  });
  return deliver(
    runtime,
    announce,
    routed,
    recipients.map(({ person }) => person),
  );
}

/** Gives each of these people a delivery of their own, beside those that stand. */
export function deliver(
  runtime: TxnRuntime,
  announce: Announce,
  item: ApprovalItem,
  people: readonly string[],
): ApprovalItem {
  const fresh = people.map((person): Delivery => {
    const decision_token = issueToken(runtime, item, person);
    return { channel: "workstation", to: person, sent_at: runtime.now(), view: "full", decision_token, status: "sent" };
  });
  const delivered = { ...item, deliveries: [...item.deliveries, ...fresh] };
  runtime.store.putApproval(delivered);
  for (const { to, channel } of fresh) {
    const payload = { to, channel, revision: item.revision };
    announce("approval.delivered", { ...aboutCard(item), actor: TXN_ACTOR, payload });
  }
  return delivered;
}

export function expired(deliveries: readonly Delivery[]): Delivery[] {
  return deliveries.map((delivery) => ({ ...delivery, status: "expired" }));
}

/** A one-time token with which one person decides this version of the card. It is random: the stored record binds it. */
export function issueToken(runtime: TxnRuntime, item: ApprovalItem, person: string): string {
  const token = randomUUID();
  runtime.store.putToken({
    token,
    item_id: item.id,
    revision: item.revision,
    snapshot_hash: item.execution_snapshot.hash,
    person,
    issued_at: runtime.now(),
    revoked: false,
  });
  return token;
}
