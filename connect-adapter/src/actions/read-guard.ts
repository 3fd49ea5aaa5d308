import { isRecord } from "@quorvane-ai/kiv-util-values";

/** What a vetted read may be given. */
export interface ReadInputRule {
  action_id: string;
  variables: readonly string[];
}

const LONGEST_TEXT = 200;
const LONGEST_LIST = 50;
/** A comment, a block string and a string, each up to where it ends. One that never ends takes in the rest. */
const NO_SYNTAX = /#[^\n\r]*|"""[\s\S]*?(?:"""|$)|"(?:\\[\s\S]|[^"\\])*(?:"|\\?$)/g;

/** The document without comments, and with every string emptied: what is left is syntax. */
export function skeleton(document: string): string {
  return document.replace(NO_SYNTAX, (dropped) => (dropped.startsWith("#") ? "" : ' "" '));
}

/** Throws unless the document is one query and nothing else. */
export function assertReadOnlyDocument(document: string): void {
  const syntax = skeleton(document).trim();
  if (!/^query\b/.test(syntax)) throw new Error("只读文档必须以 query 开头");
  if (/\b(?:mutation|subscription|fragment)\b/.test(syntax)) {
    throw new Error("只读文档里不许出现 mutation / subscription / fragment");
  }
  let depth = 0;
  let end = -1;
  for (const { 0: brace, index } of syntax.matchAll(/[{}]/g)) {
    depth += brace === "{" ? 1 : -1;
    if (depth < 0) break;
    if (depth === 0 && end < 0) end = index;
  }
  if (depth !== 0 || end < 0) throw new Error("括号没配平");
  if (syntax.slice(end + 1).trim() !== "") throw new Error("只读文档只许一个操作");
}

/** The variables to send. Throws for any that the read doesn't declare, and for what isn't short. */
export function checkReadVariables(read: ReadInputRule, input: unknown): Record<string, unknown> {
  if (input === undefined || input === null) return {};
  if (!isRecord(input)) throw new Error("入参必须是对象");
  for (const [name, value] of Object.entries(input)) {
    if (!read.variables.includes(name)) throw new Error(`读口 ${read.action_id} 不接受入参 ${name}`);
    const isShort = Array.isArray(value) ? value.length <= LONGEST_LIST && value.every(isScalar) : isScalar(value);
    if (!isShort) throw new Error(`入参 ${name} 只许短字符串 / 数字 / 布尔（或它们的数组）`);
  }
  return { ...input };
}

function isScalar(value: unknown): boolean {
  if (typeof value === "string") return value.length <= LONGEST_TEXT;
  return value === null || typeof value === "number" || typeof value === "boolean";
}
