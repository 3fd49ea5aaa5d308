/*
 * Counts consecutive failures of one tool against one target within a matter, and keeps them in a
 * JSON file of the brand. A failure is stored at once; from the second on, if an actor is given, a
 * model's plan is added in a second write. A success removes the record, and so the count begins
 * anew. Since the model call takes time, the file is read again after it and only a record still
 * at the same count receives the plan.
 */
import { defaultLogRedactor, type Actor, type JsonObject } from "@plenvaro/contracts";
import { textOf } from "@plenvaro/contracts/cards";
import { DAY_MS } from "@plenvaro/contracts/durations";
import { cutText } from "@plenvaro/contracts/text";
import { isRecord } from "@quorvane-ai/kiv-util-values";
import type { Brand } from "../../assembly/brand.ts";
import type { RetryRecord, RetryTracker } from "../../runs/request/retry-tail.ts";
import type { RetryPlan } from "./diagnosis.ts";
import type { FailureEvidence } from "./failure-evidence.ts";
import { retryHints } from "./retry-hint.ts";

/**
 * Counted from the last failure, since each new one renews `at`.
 */
const KEPT_MS = DAY_MS;
const MOST_RECORDS = 200;
/** One failure may be chance. A model is asked once it has happened again. */
const DIAGNOSE_FROM = 2;
const TARGET_CHARS = 120;
const ERROR_CHARS = 200;
/**
 * The order matters, as the first filled field names the target. For a tool "post", `post_id` "42"
 * and `title` "Hi" give "post:42", so a changed title doesn't start a new count.
 */
const TARGET_FIELDS = "job_id post_id item_id card_id target_id space_id url target subreddit channel to title".split(
  " ",
);

export interface Attempt {
  matter_id: string;
  tool_name: string;
  args?: JsonObject;
}

export interface FailedAttempt extends Attempt {
  evidence: Omit<FailureEvidence, "attempt">;
  /** For whom a model may be asked what went wrong. */
  actor?: Required<Actor>;
}

export interface StoredRetry extends RetryRecord {
  matter_id: string;
  at: string;
  plan?: RetryPlan;
}

export interface ActionRetries extends RetryTracker {
  recordFailure(attempt: FailedAttempt): Promise<StoredRetry>;
  /** Ends the count for that target. */
  recordSuccess(attempt: Attempt): void;
}

export function createRetryTracker(brand: Brand, name: string): ActionRetries {
  const file = brand.openJsonFile(name, { initial: [], parse: parseRetries });
  // Old records are passed over in reading and leave the file with the next write.
  const recent = () => file.read().filter(({ at }) => Date.parse(brand.clock.now()) - Date.parse(at) < KEPT_MS);
  // The tool needs no comparison of its own because the target key begins with its name.
  const sameAs =
    ({ matter_id, tool_name, args }: Attempt) =>
    (record: StoredRetry): boolean =>
      record.matter_id === matter_id && record.target_key === extractTargetKeyFromArgs(tool_name, args);

  return {
    ...retryHints,

    // The last match is the latest failure, because `recordFailure` moves a repeated target to the
    // end.
    getActiveRetryForScope: (matter_id) => recent().findLast((record) => record.matter_id === matter_id),

    recordSuccess(attempt) {
      const isSame = sameAs(attempt);
      // Writes only if there is something to remove, so ordinary successes leave the file alone.
      if (recent().some(isSame)) file.write(recent().filter((record) => !isSame(record)));
    },

    async recordFailure(attempt) {
      const isSame = sameAs(attempt);
      const record = afterFailure(recent().find(isSame), attempt, brand.clock.now());
      // Stored before the model is asked, so other runs see the failure meanwhile. Past 200
      // records, those that failed longest ago fall out.
      file.write([...recent().filter((other) => !isSame(other)), record].slice(-MOST_RECORDS));
      const { consecutive_failures } = record;
      if (!attempt.actor || consecutive_failures < DIAGNOSE_FROM) return record;

      const { diagnose } = await import("./diagnosis.ts");
      // The stored evidence goes last so that its redacted error and its carried-over `clicked`
      // win. Fields that are not stored, such as `step_traces`, still come from the attempt.
      const evidence = { ...attempt.evidence, ...record.evidence, attempt: consecutive_failures };
      const diagnosed = { ...record, plan: await diagnose(brand, attempt.actor, evidence) };
      // A success or another failure may have come meanwhile.
      const isStill = (other: StoredRetry) => isSame(other) && other.consecutive_failures === consecutive_failures;
      // If a third failure came during the diagnosis of the second, the count is 3 and the stored
      // record stays as it is. The caller gets the plan all the same.
      file.write(recent().map((other) => (isStill(other) ? diagnosed : other)));
      return diagnosed;
    },
  };
}

/** Failures of one tool against one target share this key. */
export function extractTargetKeyFromArgs(toolName: string, args: JsonObject = {}): string {
  // Blank fields are skipped. Calls with no usable field share "default", and so one count per
  // tool and matter.
  const target = TARGET_FIELDS.map((field) => textOf(args[field])?.trim()).find(Boolean);
  return `${toolName}:${target === undefined ? "default" : cutText(target, TARGET_CHARS)}`;
}

/**
 * With no earlier record the count starts at 1. The error is redacted before it is cut, since a
 * secret cut in half might not be recognised.
 */
function afterFailure(before: StoredRetry | undefined, attempt: FailedAttempt, at: string): StoredRetry {
  const { matter_id, tool_name, args, evidence } = attempt;
  const { failure_code, error_message, fail_shot_path } = evidence;
  return {
    matter_id,
    tool_name,
    target_key: extractTargetKeyFromArgs(tool_name, args),
    consecutive_failures: (before?.consecutive_failures ?? 0) + 1,
    at,
    evidence: {
      failure_code,
      // What an earlier attempt sent may be out, however early this one failed.
      clicked: evidence.clicked || before?.evidence.clicked === true,
      error_message: error_message && cutText(defaultLogRedactor(error_message), ERROR_CHARS),
      fail_shot_path,
    },
  };
}

/**
 * Anything but a list reads as empty, and rows without `evidence` or a text in `at` are dropped,
 * as the code above reads both.
 */
function parseRetries(json: unknown): StoredRetry[] {
  const isRetry = (row: unknown): row is StoredRetry =>
    isRecord(row) && isRecord(row.evidence) && typeof row.at === "string";
  return Array.isArray(json) ? json.filter(isRetry) : [];
}
