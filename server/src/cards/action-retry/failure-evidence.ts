/*
 * Turns the record that a scripted browser leaves of an attempt into typed evidence, and evidence
 * into one line of text. Data runs from `readRindleEvidenceDisk` through `evidenceOfAttempt` to
 * `formatFailureEvidenceCompact`; between the last two a caller has to add the attempt number. The
 * record is treated as loose JSON, so fields of an unexpected type are left out or replaced by a
 * default. The failure category is not stored but worked out anew for each line.
 */
import { readFileSync } from "node:fs";
import { buildFailureSignature, type JsonObject } from "@plenvaro/contracts";
import { membersOf, textOf } from "@plenvaro/contracts/cards";
import { cutText } from "@plenvaro/contracts/text";
import { isJsonObject } from "@quorvane-ai/kiv-util-values";

/**
 * `seq` counts from 1 within the kept steps, not within the whole attempt.
 */
export interface StepTrace {
  seq: number;
  step_key: string;
  elapsed_ms: number;
  detail?: string;
}

/** What is known of one failed attempt. */
export interface FailureEvidence {
  /**
   * Counted by the caller, since a single record knows nothing of earlier attempts.
   */
  attempt: number;
  /** The send button had been pressed. */
  clicked: boolean;
  failure_code: string;
  http_status?: number;
  error_message?: string;
  target_metadata?: { tag_required?: boolean; available_tags?: readonly string[] };
  step_traces?: StepTrace[];
  fail_shot_path?: string;
  action_domain?: string;
  action_kind?: string;
  target_scope?: string;
}

/**
 * More steps are kept than the compact line shows: 12 against 5.
 */
const KEPT_STEPS = 12;
const NOTE_CHARS = 120;
const SHOWN = { steps: 5, tags: 12, errorChars: 200 };

/** The first that fits the code, the message or the status. */
const CATEGORIES = Object.entries({
  "login-wall": /log.?in|sign.?in|unauthori[sz]ed|登录|\b401\b/i,
  "risk-control": /captcha|blocked|验证码|风控|\b403\b/i,
  "rate-limited": /rate.?limit|too many|\b429\b/i,
  "target-gone": /gone|deleted|locked|archived|\b4(?:04|10)\b/i,
  "form-precondition": /flair|tag.?required|invalid.?fields/i,
  timeout: /time.?out|timed out|超时/i,
  "element-missing": /selector|element|not.?found|找不到/i,
  upstream: /\b5\d\d\b/,
});

/** The file that the scripted browser writes for each attempt. */
export function readRindleEvidenceDisk(path: string | undefined): JsonObject | undefined {
  try {
    // A blank path counts as no file, and JSON that is no object, such as a list, counts as no
    // evidence.
    const parsed: unknown = path?.trim() ? JSON.parse(readFileSync(path, "utf8")) : undefined;
    return isJsonObject(parsed) ? parsed : undefined;
  } catch {
    // A browser that died wrote none, or half of one. The failure is recorded without it.
    return undefined;
  }
}

/** From such a file. `code` is what the caller itself knows of the failure. */
export function evidenceOfAttempt(file: JsonObject, code?: string): Omit<FailureEvidence, "attempt"> {
  const steps = Array.isArray(file.steps) ? file.steps.map(membersOf) : [];
  // Flags count only when they are literally `true`: a string "true" or a 1 leaves `clicked`
  // false.
  return {
    clicked: file.clicked === true,
    failure_code: normalizeFailureCode(code, steps, textOf(file.state)),
    error_message: textOf(file.why),
    target_metadata: { tag_required: steps.some(({ flair_required }) => flair_required === true) },
    step_traces: normalizeRindleSteps(steps),
    fail_shot_path: textOf(file.shot),
    action_domain: textOf(file.platform),
    action_kind: textOf(file.mode),
  };
}

/** One line for a model or a person. */
export function formatFailureEvidenceCompact(evidence: FailureEvidence): string {
  const { attempt, clicked, failure_code, http_status, error_message, target_metadata, fail_shot_path } = evidence;
  const category = classifyFailureCategory(evidence);
  // The last steps are shown, as they are nearest to the failure. One reads
  // `submit(300ms:ok=false)`, or `submit(300ms)` without a detail.
  const traces = evidence.step_traces
    ?.slice(-SHOWN.steps)
    .map(({ step_key, elapsed_ms, detail }) => `${step_key}(${elapsed_ms}ms${detail ? `:${detail}` : ""})`);
  // The order of these keys is the order in the line.
  const parts = {
    signature: buildFailureSignature({ ...evidence, category }),
    category,
    attempt,
    clicked,
    failure_code,
    http_status,
    error: error_message && cutText(error_message, SHOWN.errorChars),
    tag_required: target_metadata?.tag_required || undefined,
    available_tags: target_metadata?.available_tags?.slice(0, SHOWN.tags).join(", "),
    steps: traces?.join(" -> "),
    fail_shot: fail_shot_path,
  };
  // Undefined and empty values are left out, but 0 and false stay, so `clicked=false` is always
  // spelled out. `tag_required` is turned to undefined above when false, and so disappears.
  return Object.entries(parts)
    .flatMap(([name, value = ""]) => (value === "" ? [] : `${name}=${value}`))
    .join(" | ");
}

function classifyFailureCategory({ failure_code, error_message, http_status }: FailureEvidence): string {
  // All three are searched as one text, so the order of the categories decides. "Element not
  // found" with status 403 is "risk-control", because that comes before "element-missing".
  const words = [failure_code, error_message, http_status].join(" ");
  return CATEGORIES.find(([, pattern]) => pattern.test(words))?.[0] ?? "unknown";
}

/**
 * From the most to the least specific source: the caller's code, a flag set by any step, the last
 * step's name, then the overall state. A step with `flair_required` and a state of "error" give
 * "flair-required", which `CATEGORIES` then places under "form-precondition".
 */
function normalizeFailureCode(explicit: string | undefined, steps: JsonObject[], stateTag?: string): string {
  const codes = [
    explicit,
    steps.some(({ flair_required }) => flair_required === true) ? "flair-required" : undefined,
    steps.some(({ invalid_fields }) => invalid_fields === true) ? "invalid-fields" : undefined,
    textOf(steps.at(-1)?.name),
    stateTag,
  ];
  // Blank codes are passed over like missing ones, so the result is never empty.
  return codes.map((code) => code?.trim()).find(Boolean) ?? "unknown";
}

function normalizeRindleSteps(steps: JsonObject[]): StepTrace[] | undefined {
  if (steps.length === 0) return undefined;
  // Numbered after the cut: of 15 steps the first three go, and the fourth gets `seq` 1. A step
  // without a name is called after this new number.
  return steps.slice(-KEPT_STEPS).map((step, index) => ({
    seq: index + 1,
    step_key: textOf(step.name) || `step-${index + 1}`,
    elapsed_ms: typeof step.ms === "number" && Number.isFinite(step.ms) ? step.ms : 0,
    detail: stepDetailOf(step),
  }));
}

/**
 * Conditions that don't hold leave false or an empty text, which the filter at the end removes.
 * With nothing left the result is undefined, and the compact line shows no colon.
 */
function stepDetailOf(step: JsonObject): string | undefined {
  const [via, after] = [textOf(step.via), textOf(step.after)];
  const details = [
    step.ok === false && "ok=false",
    via && `via=${via}`,
    after && `after=${after}`,
    typeof step.waited_ms === "number" && `waited=${step.waited_ms}ms`,
    step.flair_required === true && "flair_required=true",
    step.invalid_fields === true && "invalid_fields=true",
    ...[step.note, step.error].map((words) => cutText(textOf(words) ?? "", NOTE_CHARS)),
  ];
  return details.filter(Boolean).join("; ") || undefined;
}
