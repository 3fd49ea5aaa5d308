/*
 * Draws lesson drafts from decisions on cards, redirects, reflections and tools that kept failing.
 * extractLessons turns these into specs, buildInRun makes a draft of each and stamps the run on
 * its evidence, and drafts that don't read as a rule are dropped before those with the same key
 * merge. extractLessonsWithModel applies the same rules first and then adds a model's drafts at a
 * capped confidence. Nothing is stored here.
 */
import type { ApprovalDecision } from "@plenvaro/contracts";
import { splitSentences } from "@plenvaro/contracts/text";
import { STRENGTH_CONFIDENCE } from "@plenvaro/skills";
import { build, dedupeByKey, type LessonDraft, type LessonKind, type LessonOrigin, type LessonSpec } from "./lesson.ts";
import { clipped, DELETION_RULE_PREFIX, EXAMPLE_RULE_PREFIX, isReadableRule, ruleText } from "./rule-text.ts";

/**
 * Below DEFAULT_CONFIDENCE_THRESHOLD, the 0.8 at which confidence alone earns a card.
 */
export const MODEL_CONFIDENCE_CAP = 0.5;

/** In one run. */
export const TOOL_FAILURES_MIN = 3;
const PASSAGES_MAX = 3;
const EVIDENCE_CHARS = 600;

/** The line that a person chose on the card of a policy. */
export interface Boundary {
  id: string;
  question: string;
  answer: string;
}

export interface CardDecision extends Pick<ApprovalDecision, "action" | "at" | "reason"> {
  approval_item_id: string;
  edit_diff?: { before?: string; after: string };
  boundary?: Boundary;
}

export interface ExtractionInput extends LessonOrigin {
  at: string;
  decisions?: readonly CardDecision[];
  /** What the person said to turn the run another way. */
  redirects?: readonly string[];
  /** What the agent itself concluded. */
  reflections?: readonly string[];
  /** The tool of each call that failed. */
  failed_tools?: readonly string[];
  tool_surface?: string;
}

export interface ModelDraft {
  text: string;
  kind: LessonKind;
  confidence?: number;
  quote?: string;
  section_id?: string;
}

export function extractLessons(input: ExtractionInput): LessonDraft[] {
  const { at, decisions = [], redirects = [], reflections = [] } = input;
  const said = (text: string) => ({ text, kind: "rule", evidence: { quote: excerpt(text), at } }) as const;
  // The order matters: dedupeByKey keeps the signal and strength of the first draft with a key,
  // and takes just new evidence and a higher confidence from later ones. A decision thus outranks
  // a reflection with the same key.
  const specs: LessonSpec[] = [
    ...decisions.flatMap(ofDecision),
    ...redirects.map((text): LessonSpec => ({ ...said(text), signal: "redirect", strength: "medium" })),
    ...reflections.map((text): LessonSpec => ({ ...said(text), signal: "reflection", strength: "weak" })),
    ...ofFailedTools(input),
  ];
  return dedupeByKey(specs.map((spec) => buildInRun(input, spec)).filter(({ text }) => isReadableRule(text)));
}

/** The lessons of the rules, and after them those of the model that say something else. */
export async function extractLessonsWithModel(
  input: ExtractionInput,
  modelExtract: (input: ExtractionInput) => Promise<readonly ModelDraft[]>,
): Promise<LessonDraft[]> {
  const lessons = extractLessons(input);
  for (const { quote, confidence = STRENGTH_CONFIDENCE.weak, ...draft } of await modelExtract(input)) {
    if (ruleText(draft.text) === "") continue;
    const lesson = buildInRun(input, {
      ...draft,
      signal: "reflection",
      strength: "weak",
      confidence: Math.min(confidence, MODEL_CONFIDENCE_CAP),
      evidence: { quote: quote ?? draft.text, at: input.at },
    });
    // A model's draft that repeats a key is dropped whole, without lending its evidence. Drafts
    // added earlier in the loop count too.
    if (!lessons.some(({ semantic_key }) => semantic_key === lesson.semantic_key)) lessons.push(lesson);
  }
  return lessons;
}

function buildInRun(input: ExtractionInput, spec: LessonSpec): LessonDraft {
  const { run_id } = input;
  return build(input, { ...spec, evidence: { ...spec.evidence, ...(run_id && { run_id }) } });
}

function ofDecision(decision: CardDecision): LessonSpec[] {
  const { approval_item_id, action, at, reason = "", boundary } = decision;
  const stated = (text: string) =>
    ({ text, strength: "strong", evidence: { quote: excerpt(text), at, approval_item_id } }) as const;
  // A boundary is taken whatever the action was, and the reason is then not read.
  if (boundary)
    return [{ ...stated(`${boundary.question}：${boundary.answer}`), kind: "boundary", signal: "redirect" }];
  if (action === "reject") return [{ ...stated(reason), kind: "rule", signal: "reject" }];
  if (action !== "approve_edited") return [];
  // A person's reason says better than any comparison what the edit was for.
  return isReadableRule(reason) ? [{ ...stated(reason), kind: "rule", signal: "redirect" }] : ofEdit(decision);
}

/** One lesson a sentence, so that the same correction in two different drafts merges. */
function ofEdit({ approval_item_id, at, edit_diff }: CardDecision): LessonSpec[] {
  if (!edit_diff) return [];
  const { before = "", after } = edit_diff;
  const [drafted, sent] = [sentencesOf(before), sentencesOf(after)];
  // With A and B drafted and A and C sent, deleted is B and added is C. Sets ignore order, so
  // moving a sentence is no change. Without a before, all the sentences of after count as added.
  const [deleted, added] = [drafted.difference(sent), sent.difference(drafted)];
  const common = { signal: "edit_diff", strength: "medium" } as const;
  const edit = { at, approval_item_id, before: excerpt(before), after: excerpt(after) };
  const firstOf = (passages: Set<string>): string[] => [...passages].slice(0, PASSAGES_MAX);
  // Additions win: in that case C alone becomes a lesson, and B is seen just in the before of its
  // evidence.
  if (added.size > 0) {
    return firstOf(added).map((quote) => {
      return { ...common, kind: "example", text: EXAMPLE_RULE_PREFIX + quote, evidence: { ...edit, quote } };
    });
  }
  return firstOf(deleted).map((quote) => {
    // didWhat in story.ts needs deleted on every source to say which passages were struck out.
    const evidence = { ...edit, quote, deleted: [quote] };
    return { ...common, kind: "anti_example", text: DELETION_RULE_PREFIX + quote, evidence };
  });
}

function ofFailedTools({ at, failed_tools = [], tool_surface }: ExtractionInput): LessonSpec[] {
  // Two failures of a tool give nothing, three give one lesson.
  return [...Map.groupBy(failed_tools, (tool) => tool)]
    .filter(([, failures]) => failures.length >= TOOL_FAILURES_MIN)
    .map(([tool, failures]) => ({
      text: `工具 \`${tool}\` 失败后不要原样重试：换个做法，或者说明卡在哪里`,
      kind: "rule",
      signal: "tool_retry",
      strength: "weak",
      evidence: { quote: `${tool} 在一次运行里失败了 ${failures.length} 次`, at, tool_surface },
    }));
}

function sentencesOf(text: string): Set<string> {
  // Both drafts pass through ruleText, so they are compared in the same form. A sentence that
  // isn't a readable rule drops out, and a change to it teaches nothing.
  return new Set(splitSentences(text).map(ruleText).filter(isReadableRule));
}

function excerpt(text: string): string {
  return clipped(text.trim(), EVIDENCE_CHARS);
}
