import { numberOf, recordOf, recordsOf, textOf } from "@plenvaro/contracts/lenient";
import type { RunRequest } from "@plenvaro/contracts/runs";
import {
  type AnsweredPolicy,
  type ChangeGateResult,
  detectAnsweredBoundaries,
  gateChange,
  getVerticalPack,
  resolveReturnWindow,
  returnWindowPolicy,
  type Vertical,
} from "@plenvaro/support-core/packs";
import { returnWindowFrom } from "../../../direct/orders/return-window.ts";
import { plainText } from "../../../direct/prompt/plain-text.ts";
import type { CustomerMessage } from "./customer-message.ts";

/** `missing` are the decisions that the merchant has to take before a refund may be proposed. */
export interface BoundaryGate extends ChangeGateResult {
  windowDays: number;
  /** False for a return window that is only the default. */
  isWindowStated: boolean;
  /** What the merchant decided about the window, in words that hold no number of days. */
  unreadAnswer: string | undefined;
  /** The fact that states the window. */
  fact_card_id: string | undefined;
}

export interface KnownRules {
  /** The merchant's own decisions. */
  answered: readonly AnsweredPolicy[];
  /** What the tool `search_policies` has found. */
  found: unknown;
  now: string;
}

export function boundaryGate(request: RunRequest, message: CustomerMessage, known: KnownRules): BoundaryGate {
  const { said: text, vertical } = message;
  const policies = [...known.answered, ...answeredBoundaries(request, vertical, known.now)];
  const decided = policies.find(({ boundary_id }) => boundary_id === windowBoundaryOf(vertical));
  const facts = recordsOf(recordOf(known.found).hits).map(({ id, statement }) => ({
    fact_card_id: textOf(id),
    statement: textOf(statement),
  }));
  // What the merchant decided in words of their own goes before a fact, too.
  const knowledge_hits = decided ? [{ fact_card_id: "", statement: decided.statement }] : facts;
  const { days: windowDays, fact_card_id } = resolveReturnWindow({ policies, knowledge_hits, vertical });
  const isWindowStated = fact_card_id !== undefined || numberOf(decided?.value.days) !== undefined;
  return {
    ...gateChange({ change_kind: "refund", policies, text, vertical }),
    windowDays,
    isWindowStated,
    unreadAnswer: isWindowStated ? undefined : decided?.statement,
    fact_card_id: fact_card_id || undefined,
  };
}

/** What the run's own context decides. */
function answeredBoundaries(request: RunRequest, vertical: Vertical, at: string): AnsweredPolicy[] {
  const contentsOf = (wanted: string) =>
    request.context.filter(({ kind }) => kind === wanted).map(({ content }) => content);
  const structured = contentsOf("policy");
  const texts = [...structured, ...contentsOf("fact_card")].map(plainText);
  const window = returnWindowFrom(request);
  const boundary_id = windowBoundaryOf(vertical);
  // The window's days are read more exactly than the phrases that only tell that there is one.
  const others = detectAnsweredBoundaries({ structured, texts, at }).filter(
    (policy) => !window || policy.boundary_id !== boundary_id,
  );
  return window ? [returnWindowPolicy(window.days, at, window.source.id, boundary_id), ...others] : others;
}

function windowBoundaryOf(vertical: Vertical): string {
  return getVerticalPack(vertical).changeGate.window.boundaryId;
}
