import type { ApprovalInput, ChangeRecord, CreationContext, OutwardCheck } from "@plenvaro/contracts";
import { isManualSendDraft } from "./payload.ts";
import type { Precheck } from "./precheck.ts";

export interface AutoApprovalCase {
  input: ApprovalInput;
  precheck: Precheck;
  outward: OutwardCheck | undefined;
  /** The change that the card stands for. */
  change: ChangeRecord | undefined;
}

/** Whether the mandate can approve a proposal in a person's place. */
export function autoApprovable({ input, precheck, outward, change }: AutoApprovalCase): boolean {
  const { kind, automation, payload, context = {} } = input;
  if (!automation || automation.level_at_creation === "L1" || !automation.mandate_check?.within) return false;
  // What a check or a gate found is for a person to see.
  if (outward?.status === "flagged" || context.gate_verdict?.autonomous === false) return false;
  if (kind === "outbound_draft") return !isManualSendDraft(payload) && draftPasses(context, precheck);
  if (kind === "staged_change") return (!context.autonomy_gate || gatePasses(context)) && change?.risk_class === "low";
  return false;
}

function draftPasses(context: CreationContext, { autonomous }: Precheck): boolean {
  if (context.confident_reply && autonomous && (context.gates?.length ?? 0) > 0) return true;
  return gatePasses(context) && autonomous !== false;
}

function gatePasses({ autonomy_gate: gate, autonomy_tag: tag }: CreationContext): boolean {
  return Boolean(gate?.auto_approved && tag && !tag.risk_flagged && gate.confidence >= gate.min_confidence);
}
