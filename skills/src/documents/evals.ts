/*
 * Reads the text of an evals.json into typed cases. It is all or nothing: the first entry of the
 * wrong shape throws, and no partial list is returned.
 */
import { isRecord } from "@quorvane-ai/kiv-util-values";
import { SkillError } from "../skill-error.ts";

const EVAL_KINDS = ["approval", "numbers", "compliance", "judgment"] as const;

/** A case that an agent who follows the skill has to get right. */
export interface SkillEval {
  id: string;
  kind: (typeof EVAL_KINDS)[number];
  from?: string;
  prompt: string;
  expected: string;
  must_include: string[];
}

export function parseEvals(text: string, name: string): SkillEval[] {
  // Text that is not JSON leaves as the parser's own SyntaxError, not as a `SkillError`.
  const json: unknown = JSON.parse(text);
  if (!isRecord(json) || !Array.isArray(json.evals)) {
    throw new SkillError("invalid_input", `${name} 的 evals.json 缺少 evals 数组`);
  }
  return json.evals.map((entry: unknown) => {
    const parsed = evalOf(entry);
    if (!parsed) throw new SkillError("invalid_input", `${name} 的 evals.json 有一条格式不对`, entry);
    return parsed;
  });
}

function evalOf(entry: unknown): SkillEval | undefined {
  if (!isRecord(entry)) return undefined;
  const { id, from, prompt, expected, must_include } = entry;
  // Searching the list, rather than casting, gives the value its narrow type; an unknown kind
  // becomes undefined.
  const kind = EVAL_KINDS.find((known) => known === entry.kind);
  if (typeof id !== "string" || typeof prompt !== "string" || typeof expected !== "string") return undefined;
  if (!kind || !Array.isArray(must_include)) return undefined;
  // A `from` that is not text is left out without an error, and entries of `must_include` are
  // turned into texts, so 30 becomes "30".
  return {
    id,
    kind,
    ...(typeof from === "string" && { from }),
    prompt,
    expected,
    must_include: must_include.map(String),
  };
}
