/*
 * Opens a join: checks that the workspace is the person's own, compares its objects with the
 * brand's, stores a pending record and puts a card before the brand's owners. The card's id is
 * then added to the record, and through it a pending join is later found to stand or not. The two
 * checks on ownership and standing are exported because the decision needs them again, when the
 * answers may have changed.
 */
import { ApiError, holdsOwnerRole, newId } from "@plenvaro/api";
import { isApprovedApproval, isOpenApproval, type Actor, type JsonValue } from "@plenvaro/contracts";
import type { Server } from "../../assembly/server.ts";
import { organizations } from "../feature.ts";
import { everyOwner, ownersCard } from "../org-cards.ts";
import { people } from "../people/feature.ts";
import { compareWorkspaces, summaryOf } from "./compare-workspaces.ts";
import { JOIN_CARD } from "./join-card.ts";
import type { JoinRecord } from "./join-store.ts";
import type { JoinContext } from "./joins.ts";

/** Compares the person's workspace with the brand, and asks the brand's owner. */
export async function startJoin(context: JoinContext, actor: Actor, source_workspace_id: string): Promise<JoinRecord> {
  const { brand, org, store } = context;
  const { server } = brand;
  const { person_id } = actor;
  // Comes before the workspace is opened below. Someone else's workspace gets the same error as
  // one that doesn't exist.
  if (!isOwnWorkspace(server, person_id, source_workspace_id)) {
    throw new ApiError("not_found", `你名下没有这个工作区：${source_workspace_id}`);
  }
  if (source_workspace_id === brand.id) throw new ApiError("invalid_input", "工作区不能并进它自己");

  const personal = await server.brands.forWorkspace(source_workspace_id).use(organizations);
  const connected = await server.shared(people).connections?.personalConnections(source_workspace_id, person_id);
  // The flag is only what the card starts with. `complete` moves a connection by the decider's
  // picks and doesn't read it from here.
  const connections = (connected ?? []).map(({ id, label }) => ({ connection_id: id, label, transfer: false }));
  // Asked after the awaits above, since another join of this workspace may have come to stand
  // during them.
  if (hasStandingJoin(context, source_workspace_id)) {
    throw new ApiError("conflict", "这个工作区已经并进来了，或者正在等批");
  }

  const payload = { person_id, source_workspace_id, ...compareWorkspaces(server.roles, personal, org), connections };
  const join: JoinRecord = {
    id: newId("join"),
    workspace_id: brand.id,
    status: "pending",
    summary: summaryOf(payload),
    created_at: brand.clock.now(),
    payload,
  };
  // Stored before the card is proposed, so that the card names a join that can be found. If
  // proposing fails, the record stays pending without an `approval_id` and doesn't block a new
  // attempt.
  store.put(join);
  const asked = { ...join, approval_id: await askOwner(context, join) };
  store.put(asked);
  return asked;
}

export function isOwnWorkspace(server: Server, person_id: string, workspace_id: string): boolean {
  const isInitiator = server.identity.getWorkspace(workspace_id)?.owner_id === person_id;
  return isInitiator && holdsOwnerRole(server, { person_id, workspace_id });
}

/** One that is completed, or on its way. */
export function hasStandingJoin(context: JoinContext, source_workspace_id: string): boolean {
  return context.store
    .list()
    .some((join) => join.payload.source_workspace_id === source_workspace_id && stands(context, join));
}

function stands({ brand }: JoinContext, { status, approval_id }: JoinRecord): boolean {
  // A pending join lives by its card: it stands while the card is open or approved, and no longer
  // once the card is missing or decided otherwise. A join that was rejected or left doesn't stand,
  // so the person may ask again.
  if (status !== "pending") return status === "completed";
  const card = approval_id === undefined ? undefined : brand.cards.get(approval_id);
  return card !== undefined && (isOpenApproval(card) || isApprovedApproval(card));
}

async function askOwner({ brand, org }: JoinContext, { id, summary, payload }: JoinRecord): Promise<string> {
  const { person_id, source_workspace_id, objects, connections } = payload;
  const card = ownersCard(everyOwner(org));
  // A join can widen the person's own ranges, so only an owner approves their own.
  const separation_of_duties = !holdsOwnerRole(brand.server, { person_id, workspace_id: brand.id });
  // Going through text leaves plain JSON, without keys whose value is undefined. `stores` isn't
  // put on the card; `foldObjects` reads it from the record.
  const shown = JSON.stringify({ join_id: id, person_id, source_workspace_id, objects, connections });
  const item = await brand.cards.propose({
    ...card,
    routing: { ...card.routing, separation_of_duties },
    kind: JOIN_CARD,
    title: `${org.personName(person_id)} 要把自己的工作区并进公司`,
    summary,
    payload: JSON.parse(shown) as JsonValue,
    proposer: { kind: "person", id: person_id },
    subject: { object: { type: "join", id } },
  });
  return item.id;
}
