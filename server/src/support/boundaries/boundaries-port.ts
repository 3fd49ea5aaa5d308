import { ApiError } from "@plenvaro/api";
import type { SupportBoundariesPort, SupportBoundaryView } from "@plenvaro/api/routes/support/boundaries";
import { type AnsweredPolicy, type BoundaryAnswer, getVerticalPack } from "@plenvaro/support-core/packs";
import type { Brand } from "../../assembly/brand.ts";
import { verticalOf } from "../judgment/vertical.ts";

interface Answering {
  answered: () => readonly AnsweredPolicy[];
  problemWith: (boundary_id: string, answer: BoundaryAnswer) => string | undefined;
  answerNow: (boundary_id: string, answer: BoundaryAnswer, by: string) => Promise<void>;
}

/** The boundaries of the brand's kind of business, to read and to decide without waiting for a question. */
export function createBoundariesPort(
  brand: Brand,
  { answered, problemWith, answerNow }: Answering,
): SupportBoundariesPort {
  const boundaries = (): SupportBoundaryView[] =>
    getVerticalPack(verticalOf(brand)).boundaries.map(({ id, label, question, options }) => {
      const policy = answered().find(({ boundary_id }) => boundary_id === id);
      return {
        id,
        label,
        question,
        options: options.map((option) => ({ id: option.id, label: option.label })),
        ...(policy && { answer: answerIn(policy) }),
      };
    });
  const viewOf = (boundary_id: string): SupportBoundaryView => {
    const view = boundaries().find(({ id }) => id === boundary_id);
    if (!view) throw new ApiError("not_found", "没有这条业务边界");
    return view;
  };
  return {
    boundaries,
    async answer({ person_id }, boundary_id, given) {
      viewOf(boundary_id);
      const answer: BoundaryAnswer = "text" in given ? { kind: "text", ...given } : { kind: "option", ...given };
      const problem = problemWith(boundary_id, answer);
      if (problem !== undefined) throw new ApiError("invalid_input", problem);
      await answerNow(boundary_id, answer, person_id);
      return viewOf(boundary_id);
    },
  };
}

function answerIn({ statement, option_id, answered_by, answered_at }: AnsweredPolicy) {
  return { statement, ...(option_id !== undefined && { option_id }), answered_by, answered_at };
}
