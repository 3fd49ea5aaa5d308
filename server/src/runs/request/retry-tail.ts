import type { PromptSection } from "@plenvaro/contracts/runs";

/** An action that has failed in a matter, one time after another. */
export interface RetryRecord {
  tool_name: string;
  target_key?: string;
  consecutive_failures: number;
  evidence: { failure_code: string; clicked?: boolean; error_message?: string; fail_shot_path?: string };
  plan?: { suggested_action_zh?: string };
}

export interface RetryHintFacts extends Readonly<RetryRecord["evidence"]> {
  tool: string;
  target?: string;
  attempts: number;
  suggested_action_zh?: string;
}

export interface RetryTracker {
  getActiveRetryForScope(matter_id: string): RetryRecord | undefined;
  shouldInjectRetryTailHint(record: RetryRecord, brief: string): boolean;
  rindleRetryBriefHint(facts: RetryHintFacts): string;
  buildConditionalRetryTailSection(record: RetryRecord, hint: string): PromptSection | undefined;
}

/** Keeps a run that is asked to try again from doing blindly what has just failed. */
export function retryTailSection(tracker: RetryTracker, matter_id: string, brief: string): PromptSection | undefined {
  const record = tracker.getActiveRetryForScope(matter_id);
  if (!record || !tracker.shouldInjectRetryTailHint(record, brief)) return undefined;
  const { tool_name: tool, target_key: target, consecutive_failures: attempts, evidence, plan } = record;
  const hint = tracker.rindleRetryBriefHint({ ...evidence, ...plan, tool, target, attempts });
  return tracker.buildConditionalRetryTailSection(record, hint);
}
