/*
 * Holds up the creation of something that resembles what the brand already has. Without an
 * acknowledgement it asks the port for similar items and throws similar_exists with the candidates
 * and the ways to go on; with one it checks only the reason given.
 */
import type { OrgSimilarHit } from "@plenvaro/catalog";
import { ApiError } from "../../gateway/api-error.ts";
import type { DuplicateAck, OrgDuplicateQuery } from "./range-inputs.ts";

export interface OrgDuplicateHit extends OrgSimilarHit {
  created_by_name?: string;
}

export interface DuplicateCheck {
  /** Best first. */
  checkDuplicate(query: OrgDuplicateQuery): OrgDuplicateHit[];
}

const MIN_ORG_DUPLICATE_REASON = 8;

/**
 * Sent with the error so that a client can offer the choice. `requires_reason` on "new" announces
 * the rule that requireReason enforces on the next attempt.
 */
export const DUPLICATE_OPTIONS = [
  { id: "reuse", label: "直接用它" },
  { id: "new", label: "我这个不一样，仍新建", requires_reason: true },
];

/** Stops the creation of something that the brand seems to have, unless its creator says why theirs differs. */
export function guardOrgSimilar(port: DuplicateCheck, query: OrgDuplicateQuery, ack: DuplicateAck | undefined): void {
  // An acknowledgement skips the search altogether. A reason that is too short throws here and
  // doesn't fall back to the duplicate check.
  if (ack) return requireReason(ack);
  const candidates = port.checkDuplicate(query);
  // Relies on the port's order, best first. With an empty list `best` is undefined and the
  // creation goes on.
  const [best] = candidates;
  if (!best) return;
  // Prefers the readable name, then the stored creator, then a text for an unknown one.
  const creator = best.created_by_name ?? best.created_by ?? "不知道谁";
  throw new ApiError(
    "similar_exists",
    `已有「${best.name}」（${creator} 建的，${best.holders} 个岗位挂着）→ 直接用它`,
    {
      details: { kind: query.kind, candidates, options: DUPLICATE_OPTIONS },
    },
  );
}

export function requireReason({ reason }: DuplicateAck): void {
  const min = MIN_ORG_DUPLICATE_REASON;
  // Counts string length as it stands, without trimming: 8 passes and 7 is refused.
  if (reason.length >= min) return;
  throw new ApiError("invalid_input", `选"仍新建"要写一句为什么（至少 ${min} 个字），它会进事件日志，下次别人查得到`, {
    details: { field: "duplicate_ack.reason", min },
  });
}
