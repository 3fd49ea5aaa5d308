export interface EntryIntent {
  intent: "ask" | "task";
  why: "how_to" | "action" | "long" | "question" | "default";
}

const LONG_TASK_CHARACTERS = 80;

const HOW_TO =
  /怎么(?!样)|怎样|如何|在哪[里儿]?(?:改|设|看|找)|教教?我|\bhow (?:do|can|should|would) (?:i|we|you)\b|\bhow to\b/i;

const VERBS_ZH =
  "写|起草|回复|发送|发布|发|改|整理|生成|创建|安排|联系|翻译|上架|下架|暂停|优化|设计|导出|跟进|处理|做";
const VERBS_EN =
  "write|draft|reply|send|publish|post|change|update|create|make|schedule|contact|translate|prepare|pause|design|export|fix|find|refund";

/** "回复了吗" asks about an action, and doesn't ask for one. */
const DONE = new RegExp(`(?:已经?|有没有)(?:帮我)?(?:${VERBS_ZH})|(?:帮我)?(?:${VERBS_ZH})(?:好|完)?[了过]`, "g");
const ACTION_ZH = new RegExp(
  `(?:帮我|帮忙|替我|给我|麻烦|请(?!问)|把)[^。！？?!\\n]{0,30}?(?:${VERBS_ZH}|找)|^(?:${VERBS_ZH}|找)(?:一|个|下|封|篇|份|条|张|几)`,
);
const ACTION_EN = new RegExp(`(?:^|\\b(?:please|can you|could you|help me) )(?:${VERBS_EN})\\b`, "i");
const QUESTION_ZH = /[?吗呢]|什么|多少|哪|谁|是否|有没有|怎么样|为啥/;
const QUESTION_EN = /^(?:what|why|when|where|which|who|how|is|are|was|were|do|does|did|can|has|have)\b/i;

/** Whether a message wants an answer or hands over work. It is the rule that needs no model. */
export function classifyEntryIntent(message: string): EntryIntent {
  // NFKC also turns the full-width question mark into "?".
  const text = message.normalize("NFKC").trim();
  if (HOW_TO.test(text)) return { intent: "ask", why: "how_to" };
  const open = text.replace(DONE, " ");
  if (ACTION_ZH.test(open) || ACTION_EN.test(open)) return { intent: "task", why: "action" };
  const isLong = text.includes("\n") || Array.from(text).length >= LONG_TASK_CHARACTERS;
  if (isLong && !text.endsWith("?")) return { intent: "task", why: "long" };
  return { intent: "ask", why: QUESTION_ZH.test(text) || QUESTION_EN.test(text) ? "question" : "default" };
}
