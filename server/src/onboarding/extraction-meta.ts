import type { Actor } from "@plenvaro/contracts";
import type { CallMeta } from "@plenvaro/model-gateway";
import type { Brand } from "../assembly/brand.ts";

/** Whose account a model call outside a run goes to: the actor's assignment, else the brand owner's. */
export function extractionMeta(brand: Brand, actor: Actor | undefined, run_id: string): CallMeta {
  const owner = brand.anchor()?.assignment ?? brand.server.startup.assignment;
  const { assignment_id = owner.id, role_id = owner.role_id } = actor ?? {};
  return { workspace_id: brand.id, assignment_id, role_id, run_id, purpose: "extraction", person_id: actor?.person_id };
}
