/*
 * Keeps the escalation steps of a card as a chain of hashes, and reads from it who may decide the
 * card besides its bound recipients. Steps are only appended, and readers trust the trail just as
 * far as it verifies, so an altered step also cuts off all that follow it.
 */
import { hash } from "node:crypto";
import { canonicalJson, type ApprovalItem, type EscalationStep } from "@plenvaro/contracts";
import { boundRecipients } from "../execution/execution-snapshot.ts";

type StepBody = Omit<EscalationStep, "digest">;
type EscalatedCard = Pick<ApprovalItem, "id" | "revision" | "routing">;

/** Ties a step to its card and to all steps before it. */
export function escalationDigest(item_id: string, body: StepBody, previous: string): string {
  return hash("sha256", canonicalJson([item_id, body, previous]));
}

export function appendEscalationStep(
  { id, revision, routing }: EscalatedCard,
  step: Omit<StepBody, "revision">,
): EscalationStep {
  // The trail is created on the card that was passed in, so the caller must store that card
  // afterwards.
  const trail = (routing.escalation.trail ??= []);
  const body = { ...step, revision };
  const taken = { ...body, digest: escalationDigest(id, body, trail.at(-1)?.digest ?? "") };
  trail.push(taken);
  return taken;
}

/** The steps up to the first that was forged, moved, or taken by somebody who couldn't. */
export function verifiedEscalationSteps({ id, routing }: EscalatedCard): EscalationStep[] {
  const { trail = [], chain } = routing.escalation;
  // Maps each tier to the person of its latest step. The first step of a tier must have no
  // `handover_from`, and a second one must name the person whom the first went to.
  const holders = new Map<string, string>();
  let previous = "";
  for (const [index, { digest, ...body }] of trail.entries()) {
    const { tier, to, handover_from } = body;
    const isSound = chain.includes(tier) && handover_from === holders.get(tier);
    if (!isSound || digest !== escalationDigest(id, body, previous)) return trail.slice(0, index);
    holders.set(tier, to);
    previous = digest;
  }
  return trail;
}

export function escalationTierHeldBy(item: EscalatedCard, tier: string): string | undefined {
  return verifiedEscalationSteps(item).findLast((step) => step.tier === tier)?.to;
}

/** Those whom an escalation of this version of the card added. */
export function verifiedEscalatedRecipients(item: EscalatedCard): string[] {
  // An added person counts only while still listed as an escalation recipient, and only for the
  // revision of the step: one added at revision 1 can't decide revision 2 on that ground.
  const escalated = item.routing.recipients.filter(({ via }) => via === "escalation").map(({ person }) => person);
  return verifiedEscalationSteps(item)
    .filter((step) => step.added && step.revision === item.revision && escalated.includes(step.to))
    .map(({ to }) => to);
}

export function deciderIsLegitimate(item: EscalatedCard, person: string): boolean {
  return boundRecipients(item).includes(person) || verifiedEscalatedRecipients(item).includes(person);
}
