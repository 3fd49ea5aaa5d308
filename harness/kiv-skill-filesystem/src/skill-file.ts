/*
 * Turns the text of one Markdown file into a skill, or throws an error that says what was wrong. A
 * regular expression cuts off the front matter, which is parsed as YAML and checked field by
 * field; the rest, trimmed, becomes the instructions. Failures of the parser and of the invocation
 * fields pass through one wrapper that puts the topic in front of the message.
 */
import { errorChain } from "@quorvane-ai/kiv-llm";
import { isSkillName, type SkillDefinition, type SkillInvocation } from "@quorvane-ai/kiv-skill";
import { isJsonObject } from "@quorvane-ai/kiv-util-values";
import { parse } from "yaml";

export type SkillFile = Omit<SkillDefinition, "source" | "provider" | "resourceBase" | "path">;

type FrontMatter = Readonly<Record<string, unknown>>;

/**
 * The lazy group ends at the first line that is exactly `---`, so a later one stays in the body,
 * and `----` closes nothing.
 */
const FRONT_MATTER = /^---\r?\n((?:[^\n]*\n)*?)---(?:\r?\n|\r?$)/;

const REFUSED_KEYS = {
  disableModelInvocation: "disable-model-invocation",
  modelInvocable: "disable-model-invocation",
  userInvocable: "user-invocable",
};

const TRUE_WORDS = ["true", "yes", "on", "1"];
const FALSE_WORDS = ["false", "no", "off", "0"];

/** Reads a skill from Markdown with YAML front matter. What it throws says why the text is none. */
export function parseSkillFile(text: string): SkillFile {
  // Without a match both parts are empty, and empty YAML parses to null, which the object check
  // below reports as missing.
  const [head = "", yaml = ""] = FRONT_MATTER.exec(text) ?? [];
  const fields: unknown = explained("invalid YAML frontmatter", () => parse(yaml, { logLevel: "error" }));
  if (!isJsonObject(fields)) throw new Error("missing YAML frontmatter");
  const { name, description, whenToUse, metadata } = fields;
  if (!isFilled(name) || !isFilled(description)) throw new Error("frontmatter requires name and description");
  if (!isSkillName(name)) throw new Error(`invalid skill name "${name}"`);
  return {
    name,
    description,
    ...(isFilled(whenToUse) && { whenToUse }),
    invocation: explained("invalid invocation frontmatter", () => invocationOf(fields)),
    ...(metadata !== undefined && { metadata }),
    content: text.slice(head.length).trim(),
  };
}

function invocationOf(fields: FrontMatter): SkillInvocation {
  for (const [key, meant] of Object.entries(REFUSED_KEYS)) {
    if (key in fields) throw new Error(`frontmatter field "${key}" is not supported; use "${meant}"`);
  }
  // A field left out gives undefined, so both flags default to true. The first key is a negation:
  // `yes` there makes modelInvocable false.
  return {
    modelInvocable: booleanAt(fields, "disable-model-invocation") !== true,
    userInvocable: booleanAt(fields, "user-invocable") !== false,
  };
}

function booleanAt(fields: FrontMatter, key: string): boolean | undefined {
  const value = fields[key];
  if (value === undefined || typeof value === "boolean") return value;
  // Quoted words and numbers count too: "No" gives false and 1 gives true, while 2, null or a list
  // ends in the error.
  const word = typeof value === "string" || typeof value === "number" ? String(value).toLowerCase() : "";
  if (TRUE_WORDS.includes(word)) return true;
  if (FALSE_WORDS.includes(word)) return false;
  throw new TypeError(`frontmatter field "${key}" must be a boolean`);
}

function isFilled(value: unknown): value is string {
  return typeof value === "string" && value.trim() !== "";
}

function explained<T>(fault: string, read: () => T): T {
  try {
    return read();
  } catch (error) {
    throw new Error(`${fault}: ${errorChain(error)}`);
  }
}
