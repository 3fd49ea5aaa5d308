import type { UsagePurposeBucket } from "@plenvaro/contracts/reports";

export interface RunFact {
  run_id: string;
  /** "chat": a person started it. "schedule": a timer did. */
  origin: string;
  /** The matter's run before it had failed. */
  after_failure?: boolean;
  /** How many draft cards it made. */
  drafts: number;
  failed?: boolean;
}

export interface UsageFact {
  purpose: string;
  run_id?: string;
  /** In the brand's currency. */
  cost_base: number;
}

const BUCKET_OF_PURPOSE = new Map<string, UsagePurposeBucket>([
  ["judge", "patrol"],
  ["extraction", "patrol"],
  ["classify", "patrol"],
  ["web_search", "data"],
  ["free_chat", "chat"],
]);

/** What a model call was spent on. `run` is the run that it belongs to. */
export function classifyUsagePurpose({ purpose }: Pick<UsageFact, "purpose">, run?: RunFact): UsagePurposeBucket {
  if (purpose !== "run") return BUCKET_OF_PURPOSE.get(purpose) ?? "other";
  if (!run) return "other";
  if (run.after_failure) return "retry";
  if (run.origin === "schedule") return "patrol";
  if (run.drafts > 0) return "draft";
  return run.origin === "chat" ? "chat" : "patrol";
}
