/*
 * Carries out persona changes and undoes them through one shared step, which compares the current
 * override with the expected side and then writes the other. Applying goes from `before` to
 * `after`, and undoing swaps the two. Applying reports a refusal as a failed result, while undoing
 * throws it.
 */
import { isDeepStrictEqual } from "node:util";
import { ApiError, type PersonasPort } from "@plenvaro/api";
import { MANDATE_DECIDER, type ChangeRecord, type ExecutionResult } from "@plenvaro/contracts";
import { membersOf } from "@plenvaro/contracts/cards";
import type { Persona, PersonaSubject, PersonaView } from "@plenvaro/roles";
import { mandateHash, type CurrentFacts } from "@plenvaro/txn";
import type { Brand } from "../../assembly/brand.ts";
import { isPersona } from "./persona-backend.ts";
import type { Personas } from "./personas.ts";

/**
 * Changes of the kind "persona". The target is `{ type: "role" | "position", id }`, and `before` and `after` hold the
 * brand's own `text`, or none where the packaged persona holds. So `before` is all that an undo needs.
 */
export interface PersonaChanges extends Pick<PersonasPort, "undoChange"> {
  factsOf(change: ChangeRecord): CurrentFacts;
  applyChange(change: ChangeRecord): ExecutionResult;
}

export function personaChanges(brand: Brand, personas: Personas): PersonaChanges {
  /** Never over what somebody has written meanwhile. */
  function replace(change: ChangeRecord, from: unknown, to: unknown): PersonaView {
    const subject = subjectOf(change);
    const by = approverOf(change);
    // Say a change went from no text to "A". Applying it needs no override in place, and undoing
    // it needs exactly "A"; if the text is "B" by then, nothing is written. The comparison is deep
    // because a persona may be an object with `zh` and `en`.
    if (!isDeepStrictEqual(personas.overrideOf(subject), textIn(from))) {
      throw new ApiError("conflict", "这段 persona 后来又改过了");
    }
    const text = textIn(to);
    // A side without text stands for the packaged persona, so reaching it means removing the
    // override.
    return text === undefined ? personas.revert(subject, by) : personas.set(subject, text, by);
  }

  return {
    factsOf: () => ({ mandate_hash: mandateHash({ caps: {} }) }),

    applyChange(change) {
      try {
        replace(change, change.before, change.after);
        return { status: "ok", readback: "local" };
      } catch (error) {
        // Refusals become a result that is not to be retried. Any other error is unexpected and
        // goes on to the caller.
        if (!(error instanceof ApiError)) throw error;
        return { status: "failed", error: { message: error.message, retryable: false } };
      }
    },

    undoChange(change_id) {
      const change = brand.cards.requireChange(change_id);
      if (change.kind !== "persona" || change.status !== "applied") {
        throw new ApiError("conflict", "只能撤销已经生效的 persona 改动");
      }
      // A change without a recorded approval counts as the mandate's too, so it can't be undone
      // here either.
      if (approverOf(change) === MANDATE_DECIDER)
        throw new ApiError("conflict", "这次改动不是人批准的，请直接改 persona");
      return replace(change, change.after, change.before);
    },
  };
}

function approverOf({ approval }: ChangeRecord): string {
  return approval?.by ?? MANDATE_DECIDER;
}

function subjectOf({ target: { type, id } }: ChangeRecord): PersonaSubject {
  if (type !== "role" && type !== "position") throw new ApiError("invalid_input", `只有职责和岗位有 persona：${type}`);
  return { kind: type, id };
}

function textIn(side: unknown): Persona | undefined {
  const { text } = membersOf(side);
  if (text === undefined || text === null) return undefined;
  if (!isPersona(text)) throw new ApiError("invalid_input", "persona 要是一段文字，或者 { zh, en }");
  return text;
}
