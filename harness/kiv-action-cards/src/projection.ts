/*
 * Derives the state of all cards from the session log, so that nothing else has to store it. A
 * proposal waits in `pending` from its call until its result, and becomes a card only if that
 * result isn't an error. A decision record then replaces the card's decision and queues it in
 * `unreported`, until a notice to the model covers its sequence number. Events that concern no
 * card return the same state object.
 */
import { pluginRecordOf } from "@quorvane-ai/kiv-session";
import type { ProjectionDefinition, ValueSchema } from "@quorvane-ai/kiv-session-projection";
import { isJsonObject, type JsonValue } from "@quorvane-ai/kiv-util-values";
import { Schema } from "@quorvane-ai/plaxen";
import type { CardDecision, CardProposal, CardView } from "./card.ts";

export const PROPOSE_TOOL = "propose_action";
export const DECISION_RECORD = "plugin:action-cards/decision";
/** The source kind of the notices that report decisions to the model. */
export const REPORT_SOURCE = "action-cards";

export interface CardState extends CardView {
  /** Calls without a result. Only one that succeeds makes a card. */
  readonly pending: readonly CardProposal[];
  /** The latest decision of each card that the model hasn't been told of, oldest first. */
  readonly unreported: readonly { readonly seq: number; readonly decision: CardDecision }[];
}

const text = () => Schema.string().required();
const proposal = Schema.object({ callId: text(), action: text(), details: Schema.any() }).required();
const decision = Schema.object({ callId: text(), action: text(), phase: text(), data: Schema.any() }).required();
/**
 * Shared by the schemas of the state and of the view, so the two can't drift apart.
 */
const viewMembers = { proposals: Schema.dict(proposal).required(), decisions: Schema.dict(decision).required() };

export const cardProjection: ProjectionDefinition<CardState, CardView> = {
  key: "action-cards",
  stateVersion: 1,
  stateSchema: Schema.object({
    ...viewMembers,
    pending: Schema.array(proposal).required(),
    unreported: Schema.array(Schema.object({ seq: Schema.natural().required(), decision }).required()).required(),
  }).required() as ValueSchema<CardState>,
  init: () => ({ proposals: {}, decisions: {}, pending: [], unreported: [] }),
  apply(state, event) {
    const { type, data, seq } = event;
    // The arguments are still JSON text here, and nothing has checked them yet.
    if (type === "tool/call") return data.name === PROPOSE_TOOL ? withCall(state, data.callId, data.arguments) : state;
    if (type === "tool/result") return withResult(state, data.message.toolCallId, data.message.isError);
    if (type === "user/message") {
      const { kind, throughSeq } = data.source;
      if (kind !== REPORT_SOURCE) return state;
      // A notice with `throughSeq` 7 clears the entries up to 7, while a decision with number 9
      // stays for the next notice.
      return { ...state, unreported: state.unreported.filter((entry) => entry.seq > Number(throughSeq)) };
    }
    const record = pluginRecordOf(event);
    return record?.type === DECISION_RECORD && isDecision(record.data) ? withDecision(state, record.data, seq) : state;
  },
  wire: {
    // `pending` and `unreported` are bookkeeping and stay out of the view.
    view: ({ proposals, decisions }) => ({ proposals, decisions }),
    viewSchema: Schema.object(viewMembers).required() as ValueSchema<CardView>,
    summary: false,
  },
};

function withCall(state: CardState, callId: string, argumentsText: string): CardState {
  let args: unknown;
  try {
    args = JSON.parse(argumentsText);
  } catch {
    // The call is going to fail for the same reason.
    return state;
  }
  if (!isJsonObject(args) || typeof args.action !== "string" || args.details === undefined) return state;
  return { ...state, pending: [...state.pending, { callId, action: args.action, details: args.details }] };
}

function withResult(state: CardState, callId: string, isError = false): CardState {
  const proposed = state.pending.find((call) => call.callId === callId);
  // Results of other tools end here too, as their calls were never pending.
  if (!proposed) return state;
  const pending = state.pending.filter((call) => call !== proposed);
  // A refused proposal leaves no trace but its removal from `pending`. A missing `isError` counts
  // as success.
  if (isError) return { ...state, pending };
  // Some providers use a call id again. The new card must not inherit the old one's decision.
  const { [callId]: _, ...decisions } = state.decisions;
  return { ...state, pending, decisions, proposals: { ...state.proposals, [callId]: proposed } };
}

function withDecision(state: CardState, latest: CardDecision, seq: number): CardState {
  // Only the latest decision of a card is reported: "installing" at 5 and then "failed" at 6 leave
  // just the entry of 6. Adding it at the end keeps the list in log order, on which `reportOf`
  // relies for its last number.
  const others = state.unreported.filter((entry) => entry.decision.callId !== latest.callId);
  return {
    ...state,
    decisions: { ...state.decisions, [latest.callId]: latest },
    unreported: [...others, { seq, decision: latest }],
  };
}

/**
 * Checks just the members that the state schema requires as strings; `data` may be anything or
 * absent.
 */
function isDecision(value: JsonValue): value is JsonValue & CardDecision {
  return isJsonObject(value) && [value.callId, value.action, value.phase].every((member) => typeof member === "string");
}
