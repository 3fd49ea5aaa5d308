/*
 * Serves the boundaries of the brand's vertical to the API, each with the merchant's answer if
 * there is one. An answer given here is checked first and then passed to `decisions.decide`, which
 * stores it and closes an open question. The view that comes back is built from the stored
 * answers, not from the request.
 */
import { ApiError } from "@plenvaro/api";
import type { SupportBoundariesPort, SupportBoundaryView } from "@plenvaro/api/routes/support/boundaries";
import {
  type AnsweredPolicy,
  type BoundaryAnswer,
  getVerticalPack,
  type SupportBoundary,
} from "@plenvaro/support-core/packs";
import type { Brand } from "../../assembly/brand.ts";
import { verticalOf } from "../judgment/vertical.ts";
import { type MerchantDecisions, problemWithAnswer } from "./merchant-decisions.ts";

/** The boundaries of the brand's kind of business, to read and to decide without waiting for a question. */
export function createBoundariesPort(brand: Brand, decisions: MerchantDecisions): SupportBoundariesPort {
  const boundaries = () => getVerticalPack(verticalOf(brand)).boundaries;
  return {
    boundaries: () => boundaries().map((boundary) => viewOf(boundary, decisions.answered())),

    async answer({ person_id }, boundary_id, given) {
      // Looked up in the brand's own pack, so a boundary that exists only for another vertical is
      // not found.
      const boundary = boundaries().find(({ id }) => id === boundary_id);
      if (!boundary) throw new ApiError("not_found", "没有这条业务边界");
      const answer: BoundaryAnswer = "text" in given ? { kind: "text", ...given } : { kind: "option", ...given };
      // Must come before `decide`, which returns without a word when it can make no policy of the
      // answer: the caller would see the old view and no error.
      const problem = problemWithAnswer(boundary_id, answer);
      if (problem !== undefined) throw new ApiError("invalid_input", problem);
      await decisions.decide(boundary, answer, person_id);
      return viewOf(boundary, decisions.answered());
    },
  };
}

function viewOf(
  { id, label, question, options }: SupportBoundary,
  policies: readonly AnsweredPolicy[],
): SupportBoundaryView {
  // The first match is enough, as `keep` leaves at most one policy for a boundary.
  const policy = policies.find(({ boundary_id }) => boundary_id === id);
  return {
    id,
    label,
    question,
    options: options.map((option) => ({ id: option.id, label: option.label })),
    ...(policy && { answer: answerOf(policy) }),
  };
}

function answerOf({ statement, option_id, answered_by, answered_at }: AnsweredPolicy) {
  return { statement, ...(option_id !== undefined && { option_id }), answered_by, answered_at };
}
