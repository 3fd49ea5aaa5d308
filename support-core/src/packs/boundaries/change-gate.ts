import { includesAny } from "../../text/terms.ts";
import { getVerticalPack } from "../get-vertical-pack.ts";
import type { AnsweredPolicy, SupportBoundary } from "../boundary.ts";
import type { Vertical } from "../vertical-pack.ts";

export interface ChangeGateResult {
  allowed: boolean;
  /** Those that the merchant has to answer first. */
  missing: SupportBoundary[];
}

/** Whether the merchant has decided all that a change rests on. */
export function gateChange({
  change_kind,
  policies,
  text,
  vertical,
}: {
  change_kind: string;
  policies: readonly AnsweredPolicy[];
  /** What the customer wrote. It may make more decisions necessary. */
  text?: string;
  vertical?: Vertical;
}): ChangeGateResult {
  const { boundaries, changeGate } = getVerticalPack(vertical);
  const governing = Object.hasOwn(changeGate.governing, change_kind) ? (changeGate.governing[change_kind] ?? []) : [];
  const mentioned = changeGate.mentions.filter(
    ({ changeKind, terms }) => changeKind === change_kind && text !== undefined && includesAny(text, terms),
  );
  const required = new Set([...governing, ...mentioned.map(({ boundaryId }) => boundaryId)]);
  const missing = [...required]
    .filter((id) => !policies.some(({ boundary_id }) => boundary_id === id))
    .flatMap((id) => boundaries.find((boundary) => boundary.id === id) ?? []);
  return { allowed: missing.length === 0, missing };
}
