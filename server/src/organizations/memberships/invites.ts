/*
 * Puts together everything that a brand can do with memberships. The four groups of operations are
 * built on one context, so they share the brand's store, organization and slots, and are merged
 * into a single flat object. A method name must therefore stay unique among the groups, because a
 * later spread would replace an earlier one.
 */
import type { MembershipsPort } from "@plenvaro/api";
import type { Brand } from "../../assembly/brand.ts";
import { organizations } from "../feature.ts";
import type { Org } from "../org.ts";
import { applicationOperations } from "./applications.ts";
import type { MembershipSlots } from "./feature.ts";
import { inboundOperations, type InboundOperations } from "./inbound-requests.ts";
import { inviteCodeOperations } from "./invite-codes.ts";
import { INVITES_FILE, membershipStoreOf, type MembershipStore } from "./membership-store.ts";
import { standingOperations, type StandingOperations } from "./request-standing.ts";

/** What `brand.use(memberships)` gives. It asks for no right: whoever acts for a person or a peer checks theirs. */
export interface Invites extends MembershipsPort, InboundOperations, StandingOperations {}

export interface InvitesContext {
  brand: Brand;
  org: Org;
  store: MembershipStore;
  slots: MembershipSlots;
}

export async function createInvites(brand: Brand, slots: MembershipSlots): Promise<Invites> {
  // Every brand opens the same file, so operations have to filter by `workspace_id` themselves.
  const store = membershipStoreOf(brand.server.openStore(INVITES_FILE));
  const context = { brand, org: await brand.use(organizations), store, slots };
  return {
    ...inviteCodeOperations(context),
    ...inboundOperations(context),
    ...standingOperations(context),
    ...applicationOperations(context),
  };
}
