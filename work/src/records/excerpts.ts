import type { ApprovalItem, JsonValue } from "@plenvaro/contracts";

/** What work needs to know of a card. */
export interface CardRef extends Pick<ApprovalItem, "id" | "kind" | "state" | "title"> {
  matter_id?: string;
  todo_id?: string;
  run_id?: string;
}

/** A link to a preview copy, with what was changed in it and what its check found. */
export interface Preview {
  url: string;
  label: string;
  theme_id?: string;
  changed_files?: string[];
  check?: { errors: JsonValue; warnings: JsonValue };
}

const MOST_CHANGED_FILES = 40;

export function cardRefOf({ id, kind, state, title, subject, evidence }: ApprovalItem): CardRef {
  const matter_id = subject.matter_id ?? subject.work_item_id;
  const { todo_id } = subject;
  const { run_id } = evidence;
  return {
    id,
    kind,
    state,
    title,
    ...(matter_id && { matter_id }),
    ...(todo_id && { todo_id }),
    ...(run_id && { run_id }),
  };
}

/** The part of a preview that a work record may hold: its source can carry much more. */
export function previewOf({ url, label, theme_id, changed_files, check }: Preview): Preview {
  return {
    url,
    label,
    ...(theme_id !== undefined && { theme_id }),
    ...(changed_files && { changed_files: changed_files.slice(0, MOST_CHANGED_FILES) }),
    ...(check && { check: { errors: check.errors, warnings: check.warnings } }),
  };
}
