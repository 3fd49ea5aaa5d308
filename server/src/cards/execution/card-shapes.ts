import type { JsonValue } from "@plenvaro/contracts";
import { changeReferenceOf, membersOf, type CardContent, type ChangeReference } from "@plenvaro/contracts/cards";
import type { ChangeKinds } from "../change-executor.ts";

/** A value that the field has to be, or a test of it. */
export type FieldCondition = string | number | boolean | ((value: JsonValue | undefined) => boolean);

/** One form that the cards of a change kind take. */
export interface CardShape {
  /** The types of record that it changes. */
  targets: readonly string[];
  /** By field of the change's `after`. */
  after?: Readonly<Record<string, FieldCondition>>;
  /** The card only tells. `todo` is what the person is to do by hand. */
  notice?: { todo?: string };
}

export function shapeOf(change: ChangeReference, kinds: ChangeKinds): CardShape | undefined {
  const after = membersOf(change.after);
  return kinds.get(change.kind)?.shapes?.find((shape) => {
    if (change.target && !shape.targets.includes(change.target.type)) return false;
    return Object.entries(shape.after ?? {}).every(([field, condition]) => condHolds(condition, after[field]));
  });
}

export function shapeTodoOf(item: CardContent, kinds: ChangeKinds): string | undefined {
  const change = changeReferenceOf(item);
  return change && shapeOf(change, kinds)?.notice?.todo;
}

function condHolds(condition: FieldCondition, value: JsonValue | undefined): boolean {
  if (typeof condition !== "function") return condition === value;
  try {
    return condition(value);
  } catch {
    // An agent wrote the value. One that the test can't read doesn't fit, and must not cost every list that shows its card.
    return false;
  }
}
