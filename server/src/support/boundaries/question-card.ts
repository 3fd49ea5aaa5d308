import type { ApprovalInput, ApprovalItem, DecisionInput, Recipient } from "@plenvaro/contracts";
import { membersOf, textOf } from "@plenvaro/contracts/cards";
import { OWNER_ROLE_ID } from "@plenvaro/roles";
import type { ApprovalRequest, BoundaryAnswer, PolicyQuestion } from "@plenvaro/support-core/packs";

/** The question as a card for the brand's owners. Also among peers nobody else decides it. */
export function questionCard(
  { payload, ...request }: ApprovalRequest<PolicyQuestion>,
  { owners, run_id, matter_id }: { owners: Recipient[]; run_id?: string | undefined; matter_id?: string | undefined },
): Omit<ApprovalInput, "workspace_id"> {
  const options = payload.options.map((option) => ({ ...option }));
  return {
    ...request,
    payload: { ...payload, options, trigger: { ...payload.trigger } },
    options,
    role_id: OWNER_ROLE_ID,
    proposer: { kind: "system", id: "support" },
    subject: { object: { type: "support_boundary", id: payload.boundary_id }, ...(matter_id && { matter_id }) },
    evidence: { source_events: [], provenance: { seen: [] }, ...(run_id && { run_id }) },
    routing: {
      rule: "role_holder",
      recipients: owners,
      escalation: { after_hours: 24, business_hours: true, chain: [], escalated_at: [] },
      separation_of_duties: false,
    },
  };
}

/** The boundary that a card asks about. */
export function boundaryAskedIn({ kind, payload }: Pick<ApprovalItem, "kind" | "payload">): string | undefined {
  const { form, boundary_id } = membersOf(payload);
  return kind === "policy_change" && form === "policy_question" ? textOf(boundary_id) : undefined;
}

/** What a person chose or wrote. Their own words are `answer` in the edited payload, and count before an option. */
export function answerIn({
  action,
  selected_option_id,
  edited_payload,
}: Pick<DecisionInput, "action" | "selected_option_id" | "edited_payload">): BoundaryAnswer {
  if (action === "reject" || action === "defer") return { kind: "decline" };
  const edited = membersOf(edited_payload);
  const text = textOf(edited.answer) ?? "";
  const option_id = selected_option_id ?? textOf(edited.selected_option_id);
  return text.trim() === "" && option_id !== undefined ? { kind: "option", option_id } : { kind: "text", text };
}
