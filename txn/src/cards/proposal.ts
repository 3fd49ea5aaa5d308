import type { ApprovalInput, Automation, JsonValue, OutwardCheck } from "@plenvaro/contracts";
import { recordOf } from "./payload.ts";
import type { Precheck } from "./precheck.ts";

/** A proposal with everything that was found out about it. */
export interface Proposal {
  input: ApprovalInput & { automation: Automation };
  precheck: Precheck;
  outward: OutwardCheck | undefined;
}

/** A proposal that doesn't say how far it may go on its own is decided by a person. */
export function normalizeCreateInput(input: ApprovalInput): Proposal["input"] {
  const { level_at_creation = "L1", auto_approved = false, mandate_check, sampling } = input.automation ?? {};
  return {
    ...input,
    automation: {
      level_at_creation,
      auto_approved,
      mandate_check: mandate_check ?? { within: false, caps_hit: [] },
      sampling: sampling ?? { selected: false },
    },
  };
}

/** The proposal under the level and the mandate that hold at this moment. */
export function underCurrentTerms({ live, ...input }: ApprovalInput): ApprovalInput {
  if (!live || !input.automation) return input;
  const { level, mandate_check = input.automation.mandate_check } = live.termsNow?.() ?? {};
  const level_at_creation = live.signal?.aborted || level === "L1" ? "L1" : input.automation.level_at_creation;
  return { ...input, automation: { ...input.automation, level_at_creation, mandate_check } };
}

/** The payload as the card carries it: with a view of it that is safe to show, where it holds sensitive values. */
export function payloadOfCard(payload: JsonValue, { redaction_preview }: Precheck): JsonValue {
  const record = recordOf(payload);
  // A payload that was read from a card can still carry the view of its old text.
  const isUpToDate = redaction_preview === record?.redaction_preview;
  return !record || isUpToDate ? payload : { ...record, redaction_preview };
}
