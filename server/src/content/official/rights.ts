/*
 * Answers who may apply a content update and who receives the card about it. Both answers draw on
 * the brand's mode and on the supervisor that the organization chart gives for the position; the
 * final decision on applying is left to `canApplyContentUpdates`.
 */
import { holdsOwnerRole } from "@plenvaro/api";
import { canApplyContentUpdates } from "@plenvaro/contracts/content";
import type { Brand } from "../../assembly/brand.ts";
import { organizations } from "../../organizations/feature.ts";
import { modeOfBrand } from "../../organizations/index.ts";
import { type ContentCard, ownerOf } from "../cards.ts";

export function canApply(
  brand: Brand,
  position_id: string,
  person_id: string,
): ReturnType<typeof canApplyContentUpdates> {
  return canApplyContentUpdates({
    company: isCompany(brand),
    is_owner: holdsOwnerRole(brand.server, { person_id, workspace_id: brand.id }),
    person_id,
    position_supervisor: supervisorOf(brand, position_id),
  });
}

export function recipientsOf(brand: Brand, position_id: string): ContentCard["recipients"] {
  const owner = ownerOf(brand);
  // Outside company mode, or without a supervisor, the owner stands in. The comparison below then
  // yields one recipient instead of naming the same person twice.
  const supervisor = (isCompany(brand) && supervisorOf(brand, position_id)) || owner;
  const first = { person: owner, via: "owner" } as const;
  return supervisor === owner ? [first] : [first, { person: supervisor, via: "scope_manager" }];
}

function isCompany({ id, server }: Brand): boolean {
  return modeOfBrand(server.identity, id) === "company";
}

function supervisorOf({ id, server }: Brand, position_id: string): string | undefined {
  return server.shared(organizations).chartOf(id).supervisorOf(position_id);
}
