import { cutCharacters } from "@plenvaro/contracts/text";
import type { Notification } from "../notification.ts";

export interface RunEndRecord {
  person_id: string;
  matter_id: string;
  matter_title: string;
  outcome: "completed" | "stopped" | "failed";
  /** For a stop: "user", "update", or the limit that ended it. */
  reason?: string;
  started_at: string;
  ended_at: string;
  /** The run asked not to be announced. */
  quiet?: boolean;
  watching?: boolean;
}

/** Whoever started a quicker run is still there. */
export const RUN_NOTIFY_MIN_MS = 30_000;
const LONGEST_TITLE = 24;
const ENDINGS = { completed: "跑完了", stopped: "被停下了", failed: "没跑成" };

/** The notice of a matter's later run takes the place of the earlier one. */
export function runEndedNotification(workspace_id: string, end: RunEndRecord): Notification | undefined {
  if (!isNews(end)) return undefined;
  return {
    workspace_id,
    person_id: end.person_id,
    category: "task",
    text: `「${shortened(end.matter_title.trim() || "这件事")}」${ENDINGS[end.outcome]}`,
    href: `/matters/${encodeURIComponent(end.matter_id)}`,
    key: `run:${end.matter_id}`,
  };
}

function isNews({ outcome, reason, quiet, watching, started_at, ended_at }: RunEndRecord): boolean {
  if (watching) return false;
  if (outcome === "stopped") return reason !== "user" && reason !== "update";
  if (outcome === "failed") return true;
  return !quiet && Date.parse(ended_at) - Date.parse(started_at) >= RUN_NOTIFY_MIN_MS;
}

function shortened(title: string): string {
  const cut = cutCharacters(title, LONGEST_TITLE);
  return cut === title ? title : `${cut}…`;
}
