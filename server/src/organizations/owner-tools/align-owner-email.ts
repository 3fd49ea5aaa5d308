import type { IdentityService } from "@plenvaro/api";
import type { EventInput } from "@plenvaro/contracts";
import { PLACEHOLDER_OWNER } from "../../assembly/start/first-start.ts";
import { domainOf } from "../people/invitations.ts";

export interface OwnerEmailOptions {
  /** That of the linked cloud account. */
  cloudEmail(): Promise<string | undefined>;
  identity: Pick<IdentityService, "getPerson" | "personByEmail" | "changePersonEmail">;
  owner_id: string;
  workspace_id: string;
  appendEvent(event: EventInput): unknown;
}

export type OwnerEmailOutcome = "not_linked" | "unsupported" | "not_placeholder" | "taken" | "changed";

/**
 * Gives the owner the cloud account's address in place of the one from the first start, which stays as an alias. An
 * address that a person chose is never replaced, so this can run any number of times.
 */
export async function alignOwnerEmail(options: OwnerEmailOptions, reason: string): Promise<OwnerEmailOutcome> {
  const { identity, owner_id: person_id, workspace_id } = options;
  const email = (await options.cloudEmail())?.trim().toLowerCase();
  if (!email?.includes("@")) return "not_linked";
  const owner = identity.getPerson(person_id);
  if (!owner) return "unsupported";
  if (owner.email !== PLACEHOLDER_OWNER.email) return "not_placeholder";
  const holder = identity.personByEmail(email);
  if (holder && holder.id !== person_id) return "taken";
  identity.changePersonEmail(person_id, email, { keep_old_as_alias: true });
  options.appendEvent({
    type: "person.email_changed",
    schema_version: 1,
    workspace_id,
    actor: { kind: "system", id: "cloud-account" },
    correlation: { trace_id: `tr_owner_email_${person_id}` },
    payload: { person_id, from_domain: domainOf(owner.email), to_domain: domainOf(email), reason },
  });
  return "changed";
}
