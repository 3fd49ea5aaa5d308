import type { ApprovalInput, ApprovalItem } from "@plenvaro/contracts";
import type { Clock } from "@plenvaro/core";
import type { GateCase } from "@plenvaro/txn";
import type { AutonomyTagLedger } from "./ledger/ledger.ts";
import { isCoolingDown, type TagFacts, type TagPolicy } from "./ledger/records.ts";
import type { Classification } from "./tags/classify.ts";

/** What the gate reads of a card that the bus has made. */
type GatedCard = Pick<ApprovalItem, "id" | "state" | "revision" | "automation" | "outward_check">;

/** Says whether a card's tag lets it do without a person. The bus has the last word, and can only be stricter. */
export class TagAutonomyGate {
  private readonly ledger: AutonomyTagLedger;
  private readonly clock: Clock;

  constructor({ ledger, clock }: { ledger: AutonomyTagLedger; clock: Clock }) {
    this.ledger = ledger;
    this.clock = clock;
  }

  /**
   * The policy and the day's count are read only when the bus writes the card, and the row is stored in that same step.
   * So a demotion during the classification holds, and cards that arrive together can't share the cap's last place.
   */
  caseOf(tag: Omit<TagFacts, "tag_key">, classification: Classification) {
    const { annotation, ...classified } = classification;
    const facts = { ...tag, tag_key: classified.tag_key };
    let now = "";
    let obstacle: string | undefined;
    return {
      judge: <Input extends Pick<ApprovalInput, "context">>(input: Input): Input => {
        now = this.clock.now();
        const policy = this.ledger.ensurePolicy({ ...facts, now });
        obstacle = this.obstacleOf(policy, classification, now);
        const { min_confidence } = policy;
        const context = {
          ...input.context,
          autonomy_tag: annotation,
          autonomy_gate: { auto_approved: obstacle === undefined, confidence: annotation.confidence, min_confidence },
          ...(isForPeopleOnly(policy, now) && { confident_reply: false }),
        };
        return { ...input, autonomy_tag: annotation, context };
      },
      record: (card: GatedCard): void => {
        const verdict =
          card.state === "auto_approved"
            ? ({ gate_decision: "auto_approved" } as const)
            : ({ gate_decision: "needs_person", gate_block_reason: blockReasonOf(card, obstacle) } as const);
        this.ledger.recordDecision({ ...facts, ...classified, ...verdict, card_id: card.id, created_at: now });
      },
    } satisfies GateCase;
  }

  /** Only the card's own tag counts, never one above it. */
  private obstacleOf(policy: TagPolicy, classification: Classification, now: string): string | undefined {
    const { workspace_id, role_id, tag_key } = policy;
    if (policy.hard_ceiling) return "hard_ceiling";
    if (policy.state !== "promoted_auto") return policy.state;
    if (isCoolingDown(policy, now)) return "cooldown";
    if (classification.risk_flagged) return "risk_flagged";
    if (classification.classifier_source !== "model") return "not_classified_by_model";
    if (classification.confidence < policy.min_confidence) return "low_confidence";
    const today = this.ledger.countDailyAutoApproved(workspace_id, role_id, tag_key, now);
    return today >= policy.daily_cap ? "daily_cap" : undefined;
  }
}

/** A confident reply needs no promoted tag. But it must not get round a ceiling, a lock or a fresh demotion. */
function isForPeopleOnly(policy: TagPolicy, now: string): boolean {
  return policy.hard_ceiling || policy.state === "locked" || (policy.state === "demoted" && isCoolingDown(policy, now));
}

/** Why a person was asked: the level, else the gate's own reason, else what the bus found. */
function blockReasonOf({ revision, automation, outward_check }: GatedCard, obstacle: string | undefined): string {
  if (automation.level_at_creation === "L1") return "level_l1";
  if (obstacle !== undefined) return obstacle;
  if (revision > 1) return "already_waiting";
  if (!automation.mandate_check.within) return "outside_mandate";
  if (outward_check?.status === "flagged") return "outward_check";
  return automation.sampling.selected ? "sampled" : "card_checks";
}
