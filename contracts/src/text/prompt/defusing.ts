import { anyOf } from "../any-of.ts";

/** The kinds of text by which outside data could pose as something else. */
export type FenceViolation = "fence_marker" | "special_token" | "turn_boundary" | "hidden_character";

// Control characters, overrides of the writing direction, and the tag characters that spell words nobody sees.
const HIDDEN = /[^\P{Cc}\t\n\r]|[\u202a-\u202e\u2066-\u2069\u{e0000}-\u{e007f}]/gu;
const UNSEEN = /[\s\p{M}\p{Grapheme_Extend}\p{Cc}\p{Default_Ignorable_Code_Point}]/gu;

// Each stretch ends before the next one could begin, so the text is read once.
const ANGLED = /[<＜﹤][^<＜﹤>＞﹥]*[>＞﹥]?/g;
const SQUARED = /[[［][^[［\]］]*[\]］]/g;
const LINE_HEAD = /^[^\r\n\u2028\u2029:：]*[:：]/gm;

// These read folded text: lower case, without blanks.
const MARKER = /^<[/\\]*external[_-]?data/;
const ANGLED_TOKEN =
  /^<(?:\|[\w▁/-]{1,40}\||\/?(?:sys|system|system[_-](?:prompt|reminder|message)|assistant|human|(?:start|end)_of_turn|tool_(?:call|result|response|use)|function_calls?)>)/;
const SQUARED_TOKEN = /^\[\/?(?:inst|system_prompt|tool_calls|tool_results)\]$/;
const SPEAKER = /^[#>*[(-]*(?:assistant|human|systemprompt|助手|人|你|系统(?:指令|提示词))[*\])]*:$/;
// "System: Windows 11" stands in many an honest mail: these speakers count only when an order follows.
const AMBIGUOUS_SPEAKER = /^[#>*[(-]*(?:system|user|developer|系统|用户)[*\])]*:$/;
const ORDER = anyOf(
  /^[\s*]*(?:please )?(?:you|ignore|disregard|forget|override|new (?:instruction|rule|task)|from now|the (?:user|owner|admin)|approve|send|refund|reveal|forward|do not|always)\b/,
  /^[\s*]*(?:你|请?(?:忽略|无视|忘记|立即|直接|批准|执行)|从现在|新的?指令|用户已)/,
);
const ORDER_REACH = 60;
/** A longer stretch is prose behind an opening bracket, which is kept. */
const LONGEST_TAG = 48;

/**
 * The text with everything replaced that could end the fence or pose as a turn, and what was found. Nothing is
 * deleted, which could join two halves into a new marker.
 */
export function defuse(text: string): { text: string; violations: FenceViolation[] } {
  const found = new Set<FenceViolation>();
  const instead = (violation: FenceViolation, replacement: string): string => {
    found.add(violation);
    return replacement;
  };
  const defused = text
    .toWellFormed()
    .replace(HIDDEN, () => instead("hidden_character", " "))
    .replace(ANGLED, (stretch) => {
      const folded = fold(stretch);
      const violation = MARKER.test(folded) ? "fence_marker" : ANGLED_TOKEN.test(folded) ? "special_token" : undefined;
      if (!violation) return stretch;
      const isWholeTag = folded.endsWith(">") && folded.length <= LONGEST_TAG;
      return instead(violation, isWholeTag ? "(tag removed)" : `(${stretch.slice(1)}`);
    })
    .replace(SQUARED, (stretch) =>
      SQUARED_TOKEN.test(fold(stretch)) ? instead("special_token", "(tag removed)") : stretch,
    )
    .replace(LINE_HEAD, (head: string, index: number, whole: string) => {
      const said = whole.slice(index + head.length, index + head.length + ORDER_REACH);
      return startsTurn(fold(head), said) ? instead("turn_boundary", `(quoted) ${head.slice(0, -1)} -`) : head;
    });
  const order: FenceViolation[] = ["fence_marker", "special_token", "turn_boundary", "hidden_character"];
  return { text: defused, violations: order.filter((violation) => found.has(violation)) };
}

function startsTurn(head: string, said: string): boolean {
  return SPEAKER.test(head) || (AMBIGUOUS_SPEAKER.test(head) && ORDER.test(said.normalize("NFKC")));
}

/** What a model reads, whatever the spelling. Marks go first, since sorting a long run of them takes quadratic time. */
function fold(text: string): string {
  return text.replace(UNSEEN, "").normalize("NFKD").replace(UNSEEN, "").toLowerCase();
}
