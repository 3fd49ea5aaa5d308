/*
 * Takes a join from the request to its end. `start` stores a pending record and proposes a card;
 * when the card is decided, `onDecided` checks the facts again and either completes the join or
 * marks it as rejected; `leave` undoes a completed one. The stored record carries the state
 * between these calls, and its `result` lets a completion that broke off be run again.
 */
import { ApiError, holdsOwnerRole, type JoinLeft, type JoinsPort, type JoinView } from "@plenvaro/api";
import type { Actor, EventEnvelope } from "@plenvaro/contracts";
import type { Brand } from "../../assembly/brand.ts";
import { organizations } from "../feature.ts";
import type { Org } from "../org.ts";
import { decidedCardOf, isNewOutcome, isOwnersDecision } from "../org-cards.ts";
import { carry, carryBack, rangesToCarry } from "./carried-ranges.ts";
import { foldObjects, recordsOf } from "./fold-objects.ts";
import { joinIdOf, onJoinCardDecided, type JoinChoices } from "./join-card.ts";
import { hasStandingJoin, isOwnWorkspace, startJoin } from "./join-start.ts";
import { JOINS_FILE, joinStoreOf, type JoinRecord, type JoinStore } from "./join-store.ts";

export interface Joins extends JoinsPort {
  onDecided(event: EventEnvelope): Promise<void>;
}

/** Filled by a later feature in its `start`. */
export interface JoinSlots {
  /** Makes a personal connection the brand's. It may be asked again after a crash. */
  transferConnection?(move: { connection_id: string; from: string; to: string }): Promise<void>;
}

export interface JoinContext {
  brand: Brand;
  org: Org;
  store: JoinStore;
  slots: JoinSlots;
}

export async function createJoin(brand: Brand, slots: JoinSlots): Promise<Joins> {
  const store = joinStoreOf(brand.server.openStore(JOINS_FILE), brand.id);
  const context = { brand, org: await brand.use(organizations), store, slots };
  return {
    list: (actor) => store.list().flatMap((join) => (isFor(brand, actor, join) ? viewOf(join) : [])),
    start: async (actor, input) => viewOf(await startJoin(context, actor, input.source_workspace_id)),
    leave: (actor, join_id) => leave(context, actor, join_id),

    async onDecided(event) {
      const card = decidedCardOf(brand, event);
      const join = card && store.get(joinIdOf(card) ?? "");
      // The store is this brand's share of the file, so a card that names another brand's join
      // finds nothing and is passed over.
      if (!card || !join || !isNewOutcome(card, join.status)) return;
      // While the card waited, the person may have left the brand, given their workspace away or asked anew.
      const { person_id, source_workspace_id } = join.payload;
      // The last condition spares a pending join, which would find itself in `hasStandingJoin`
      // because its own approved card counts as standing. One that was rejected before, for
      // example, isn't completed while a newer join of the same workspace is open.
      const stillHolds =
        isOwnersDecision(brand, card) &&
        brand.server.identity.activeMembership(brand.id, person_id) !== undefined &&
        isOwnWorkspace(brand.server, person_id, source_workspace_id) &&
        (join.status === "pending" || !hasStandingJoin(context, source_workspace_id));
      // The record is already at hand, so the id that the card handler passes isn't needed.
      const completing = {
        complete: (by: Actor, _id: string, picks: JoinChoices) => complete(context, by, join, picks),
      };
      // `stillHolds` comes first, so nothing is folded once the grounds are gone. A card that
      // wasn't approved gives false and ends here as rejected too. An error during completion
      // skips this `put`, so the join isn't taken for rejected.
      if (!stillHolds || !(await onJoinCardDecided(completing, card))) store.put({ ...join, status: "rejected" });
    },
  };
}

async function complete(context: JoinContext, by: Actor, join: JoinRecord, choices: JoinChoices): Promise<void> {
  const { brand, org, store, slots } = context;
  const { roles } = brand.server;
  const { person_id, source_workspace_id, connections } = join.payload;
  // Runs on each attempt. Ids of created objects are derived from the join's id and the object's
  // own, so a repeat finds the earlier copy instead of making a second.
  const aliases = foldObjects(roles, store, join, choices.objects ?? []);
  const transferred = connections
    .map(({ connection_id }) => connection_id)
    .filter((id) => choices.connections?.some(({ connection_id, transfer }) => connection_id === id && transfer));
  // Stored first: once the ranges are carried, nothing tells them from those that were held before.
  const result = join.result ?? { aliases, carried: rangesToCarry(roles, join, aliases), transferred };
  // The status stays as it was, so a break after this line leaves a join that has a result but
  // isn't completed.
  store.put({ ...join, result });
  carry(roles, result.carried);
  // One at a time, and before the status changes: a transfer that fails throws, and the join
  // doesn't become completed.
  for (const connection_id of transferred) {
    await slots.transferConnection?.({ connection_id, from: source_workspace_id, to: brand.id });
  }
  // Stored before the event goes out, so whoever looks up the join on hearing of it finds it
  // completed.
  store.put({ ...join, result, status: "completed" });
  org.emit(by, "workspace.joined", {
    join_id: join.id,
    person_id,
    aliases: aliases.length,
    rewrites: result.carried.length,
    connections: transferred.length,
  });
}

function leave({ brand, org, store }: JoinContext, actor: Actor, join_id: string): JoinLeft {
  const { roles } = brand.server;
  const join = store.get(join_id);
  // Someone whom the join doesn't concern gets the same error as for an unknown id.
  if (!join || !isFor(brand, actor, join)) throw new ApiError("not_found", `没有这次 Join：${join_id}`);
  // Leaving again gives the first outcome and changes nothing. This has to come before the next
  // check, which would refuse a join whose status is already "left".
  if (join.left) return join.left;
  if (!join.result || join.status !== "completed") throw new ApiError("conflict", "这次 Join 还没落地，没有别名可断");
  // A personal object that was deleted since can't be restored and isn't counted: of three aliases
  // with one gone, `restored` is 2.
  const surviving = join.result.aliases.filter(({ kind, from }) => recordsOf(roles, kind).get(from));
  for (const { kind, from } of surviving) recordsOf(roles, kind).supersede(from);
  const left = { restored: surviving.length, rewrites: carryBack(roles, join.result.carried) };
  store.put({ ...join, status: "left", left });
  // The payload is passed as the actor, so the event goes under the person who joined, even when
  // an owner ended the join.
  org.emit(join.payload, "workspace.archived", { join_id, left: true, ...left });
  return left;
}

/** A join concerns the person who asked for it, and the brand's owners. */
function isFor(brand: Brand, actor: Actor, { payload }: JoinRecord): boolean {
  return payload.person_id === actor.person_id || holdsOwnerRole(brand.server, actor);
}

/**
 * `aliases` appears as soon as a result is stored, which can be before the join is completed. What
 * was carried stays inside.
 */
function viewOf({ id, status, summary, created_at, approval_id, payload, result }: JoinRecord): JoinView {
  const { person_id, source_workspace_id } = payload;
  const outcome = { ...(approval_id && { approval_id }), ...(result && { aliases: result.aliases }) };
  return { id, status, person_id, source_workspace_id, summary, created_at, ...outcome };
}
