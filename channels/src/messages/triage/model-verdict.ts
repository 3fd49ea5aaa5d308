import { maskSensitive } from "@plenvaro/contracts";
import { cutText } from "@plenvaro/contracts/cut-text";
import { numberOf, recordOf, textOf, textsOf } from "@plenvaro/contracts/lenient";
import {
  isMessageKind,
  kindOfLabels,
  kindOfRoute,
  MESSAGE_KINDS,
  type MessageKind,
  type MessageRoute,
} from "../kinds.ts";
import { BUILTIN_LABEL_ORDER } from "../labels.ts";
import type { TriageVerdict } from "../message.ts";
import { aiRulePrompts, clampConfidence, parseRuleHits, type RulePrompt } from "../rules/evaluation.ts";
import type { MessageRule } from "../rules/rule.ts";
import { allowedRoutes, allowRoute, type TriageContext, type TriageInput } from "./input.ts";
import { clip, triageFallback } from "./rule-verdicts.ts";

export const MODEL_BODY_LIMIT = 2000;

/** With less confidence a mail stays in the inbox, and its desk is only suggested. */
export const TRIAGE_CONFIDENCE_FLOOR = 0.6;

export interface ClassifyInput {
  from_email: string;
  from_name?: string;
  subject: string;
  body: string;
  allowed_routes: MessageRoute[];
  allowed_labels: readonly string[];
  allowed_kinds: readonly MessageKind[];
  rules?: RulePrompt[];
}

export interface TriageModel {
  /** Gives the JSON object that the model answered, unchecked. It fences the mail, and logs its own failures. */
  classify(input: ClassifyInput): Promise<unknown>;
}

/** `pending` are the rules that wait for the model. Its confidences in them are put into `ai`, by rule id. */
export async function modelVerdict(
  input: TriageInput,
  context: TriageContext,
  model?: TriageModel,
  pending: readonly MessageRule[] = [],
  ai?: Map<string, number>,
): Promise<TriageVerdict> {
  if (context.model_halted || !model) return triageFallback(input, context);
  const request = modelInput(input, context, pending);
  // A mail has to reach the inbox whatever becomes of the model, and the fallback's reasons say that it gave nothing.
  const answer = recordOf(await Promise.try(() => model.classify(request)).catch(() => undefined));
  if (typeof answer.route !== "string") return triageFallback(input, context);
  const asked = pending.map(({ id }) => id);
  for (const { id, confidence } of parseRuleHits(answer.rule_hits, asked)) ai?.set(id, confidence);
  return normalizeVerdict(answer, context);
}

export function modelInput(
  input: TriageInput,
  context: TriageContext,
  pending: readonly MessageRule[] = [],
): ClassifyInput {
  return {
    from_email: input.from_email,
    ...(input.from_name && { from_name: input.from_name }),
    subject: input.subject,
    // Masked first: half a card number would no longer be recognised.
    body: cutText(maskSensitive(input.text).text, MODEL_BODY_LIMIT),
    allowed_routes: allowedRoutes(context),
    allowed_labels: BUILTIN_LABEL_ORDER,
    allowed_kinds: MESSAGE_KINDS,
    ...(pending.length > 0 && { rules: aiRulePrompts(pending) }),
  };
}

export function normalizeVerdict(answer: Record<string, unknown>, context: TriageContext): TriageVerdict {
  const { route, priority, kind } = answer;
  const wanted = allowRoute(route, context);
  const confidence = clampConfidence(numberOf(answer.confidence) ?? 0);
  const isShy = wanted !== "inbox" && confidence < TRIAGE_CONFIDENCE_FLOOR;
  const labels = [...new Set(textsOf(answer.labels))].filter((label) => BUILTIN_LABEL_ORDER.includes(label));
  const reasons = ["模型分拣（便宜档，只送头与正文前 2000 字）"];
  if (wanted !== route) reasons.push(`${clip(textOf(route))} 岗位没启用，降回收件箱`);
  if (isShy) reasons.push(`把握 ${confidence.toFixed(2)} < ${TRIAGE_CONFIDENCE_FLOOR}，不挪信`);
  return {
    route: isShy ? "inbox" : wanted,
    ...(isShy && { suggested_route: wanted }),
    labels,
    needs_reply: answer.needs_reply !== false,
    priority: priority === "high" || priority === "low" ? priority : "normal",
    summary: clip(textOf(answer.summary)),
    confidence,
    by: "model",
    reasons,
    at: context.at,
    kind: isMessageKind(kind) ? kind : (kindOfRoute(route) ?? kindOfLabels(labels) ?? "personal_other"),
    kind_by: "model",
    kind_confidence: confidence,
  };
}
