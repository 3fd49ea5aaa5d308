import { cutText } from "../cut-text.ts";
import { recordOf, recordsOf, textOf } from "../lenient.ts";
import { replyBlocks } from "../reply-blocks.ts";
import { outwardSentences, splitSentences } from "../sentences.ts";
import {
  type ClaimKind,
  type ClaimRule,
  CLAIMS,
  CLAUSE_SEP,
  CONDITIONAL_BEFORE,
  FORM_DRAFT_SAID,
  MONEY_CARD_TOOL,
  NOT_A_CLAIM_BEFORE,
  SAY_DO_RETRACTION,
} from "./claim-words.ts";
import { formDraftIn, isFormDraft, quotedFormText } from "./form-drafts.ts";
import { isReadOnlyToolName } from "./read-only-tools.ts";

export interface ClaimHit {
  claim: ClaimKind;
  /** The beginning of the words that make the claim. */
  said: string;
  wait?: true;
}

export interface ToolCallFacts {
  tool: string;
  /** "ok" is success. */
  status: string;
  /** Marks a call that returned normally without really doing the thing, as "failed" does. */
  soft?: string | undefined;
}

export interface SayDoMismatch {
  claim: ClaimKind;
  said: string;
  why: "failed" | "no_call";
  /** The first write tools that didn't succeed. */
  tools?: string[];
}

const LONGEST_SAID = 16;
const MOST_TOOLS_NAMED = 3;
const QUESTION = /[？?]$|吗/;
const QUOTED_WORDS = /`[^`\n]{0,200}`|「[^「」\n]{0,200}」|“[^“”\n]{0,200}”|"[^"\n]{0,200}"/g;

/** What the agent says in its own voice: no code, no views, nothing that it quotes, no marks of emphasis. */
export function spokenText(reply: string): string {
  return replyBlocks(reply)
    .filter(({ kind }) => kind === "prose")
    .map(({ text }) => text.replace(QUOTED_WORDS, "「」").replaceAll("**", ""))
    .join("\n");
}

/** What a reply says was done, each kind of claim once. */
export function claimsIn(reply: string): ClaimHit[] {
  const claims = new Map<string, ClaimHit>();
  for (const sentence of outwardSentences(spokenText(reply))) {
    if (QUESTION.test(sentence)) continue;
    for (const rule of CLAIMS) {
      const key = rule.wait ? `${rule.claim}:wait` : rule.claim;
      const said = claims.has(key) ? undefined : claimedWords(sentence, rule);
      if (said) claims.set(key, { claim: rule.claim, said, ...(rule.wait && { wait: true }) });
    }
  }
  if (!claims.has("card") && formDraftIn(reply)) claims.set("card", { claim: "card", said: FORM_DRAFT_SAID });
  return [...claims.values()];
}

/** The claims of a reply that no tool call of its run backs. `cards` says that the run produced a card. */
export function sayDoMismatches(input: {
  reply: string;
  calls: readonly ToolCallFacts[];
  cards?: boolean | undefined;
}): SayDoMismatch[] {
  const { reply, calls, cards } = recordOf(input);
  const writes = recordsOf(calls)
    .map(({ tool, status, soft }) => ({ tool: textOf(tool), status: textOf(status), soft: textOf(soft) }))
    .filter(({ tool }) => !isReadOnlyToolName(tool));
  const undone = writes.filter((call) => !isDone(call)).map(({ tool }) => tool);
  const tools = [...new Set(undone)].slice(0, MOST_TOOLS_NAMED);
  return claimsIn(textOf(reply))
    .filter((hit) => !isBacked(hit, writes, cards === true))
    .map(({ claim, said }) =>
      tools.length > 0 ? { claim, said, why: "failed", tools } : { claim, said, why: "no_call" },
    );
}

/** The reply with one retraction in place of its card claims, and its imitated cards as quotations. */
export function retractCardClaims(reply: string): string {
  let retracted = false;
  const retractionOnce = (ending: string): string => {
    if (retracted) return "";
    retracted = true;
    return SAY_DO_RETRACTION + ending;
  };
  const withoutClaims = (line: string): string =>
    splitSentences(line)
      .map((sentence) => (claimsIn(sentence).some(({ claim }) => claim === "card") ? retractionOnce("") : sentence))
      .join("");

  // Sentences first: a view gets the retraction only when no sentence took it, even one that stands after it.
  return replyBlocks(reply)
    .map((block) => (block.kind === "prose" ? { ...block, text: withoutClaims(block.text) } : block))
    .map((block) =>
      block.kind === "view" && isFormDraft(block.body) ? retractionOnce("\n") + quotedFormText(block.body) : block.text,
    )
    .join("\n");
}

function claimedWords(sentence: string, { re, anyBefore }: ClaimRule): string | undefined {
  const match = re.exec(sentence);
  if (!match) return undefined;
  const before = sentence.slice(0, match.index);
  if (CONDITIONAL_BEFORE.test(before)) return undefined;
  if (!anyBefore && NOT_A_CLAIM_BEFORE.test(before.split(CLAUSE_SEP).at(-1) ?? "")) return undefined;
  return cutText(match[0], LONGEST_SAID);
}

function isBacked({ claim, wait }: ClaimHit, writes: ToolCallFacts[], hasCards: boolean): boolean {
  if (wait) return writes.some((call) => isDone(call) && MONEY_CARD_TOOL.test(call.tool));
  if (hasCards) return true;
  // A call that left its card waiting has a soft mark too, and still made the card.
  return writes.some(claim === "card" ? ({ status, soft }) => status === "ok" && soft !== "failed" : isDone);
}

function isDone({ status, soft }: ToolCallFacts): boolean {
  return status === "ok" && !soft;
}
