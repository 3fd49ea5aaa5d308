import { recordOf, textOf } from "@plenvaro/contracts/lenient";
import {
  type FieldSource,
  SetupCardError,
  type SetupField,
  type SetupTarget,
  type SetupValues,
} from "./setup-target.ts";

export const SAID_BY_AGENT: FieldSource = { kind: "model", label: "这件事里 AI 给的" };

const SECRET =
  /pass(?:word|code|phrase|wd)|secret|token|api[\s_-]?key|private[\s_-]?key|credential|密码|口令|密钥|秘钥|私钥|令牌|凭据/i;

/** The fields of a card that changes a setting. Nothing when none of the changes is one. */
export function changeFields(
  fields: readonly SetupField[],
  changes: SetupValues,
  { noGuess = [], reasons = {} }: { noGuess?: readonly string[] | undefined; reasons?: SetupValues } = {},
): SetupField[] | undefined {
  let isChanged = false;
  const changed = fields.map((field): SetupField => {
    const { suggested: current = "", suggested_why: _why, sources: _sources, needs_you: _needs, ...rest } = field;
    const proposed = proposedFor(field, changes, noGuess);
    if (proposed === undefined || proposed === current) {
      return { ...rest, current, ...(current !== "" && { suggested: current }) };
    }
    isChanged = true;
    const why = ownText(reasons, field.key);
    return { ...rest, current, suggested: proposed, ...(why && { suggested_why: why }), sources: [SAID_BY_AGENT] };
  });
  return isChanged ? changed : undefined;
}

/** The fields of a card that asks for a setting, with what is proposed for those that have no value yet. */
export function withProposals(
  fields: readonly SetupField[],
  proposed: SetupValues,
  {
    noGuess = [],
    reasons = {},
    source,
  }: { noGuess?: readonly string[] | undefined; reasons?: SetupValues; source: FieldSource },
): SetupField[] {
  return fields.map((field) => {
    const value = field.suggested ? undefined : proposedFor(field, proposed, noGuess);
    if (!value) return field;
    const why = ownText(reasons, field.key);
    return { ...field, suggested: value, ...(why && { suggested_why: why }), sources: [source] };
  });
}

/** What a person has decided. `given` is outside input: of the card only the stored fields count. */
export function valuesOf({ fields, values: given }: { fields: readonly SetupField[]; values?: unknown }): SetupValues {
  const values: Record<string, string> = {};
  for (const { key, label, kind, options = [], required, suggested = "" } of fields) {
    // A card is stored and shown in the clear.
    if (isSecret(key) || isSecret(label)) continue;
    const said = givenFor(given, key);
    // Clearing an optional field means that it is to have no value.
    const value = (said || (said === undefined || required ? suggested : "")).trim();
    if (value === "") {
      if (required) throw new SetupCardError("invalid_input", `「${label}」还没填。`);
      continue;
    }
    if (kind === "select" && !options.some((option) => option.value === value)) {
      throw new SetupCardError("invalid_input", `「${label}」不在可选的里面。`);
    }
    values[key] = value;
  }
  return values;
}

/** Why nothing could be proposed for the fields that research fills. */
export function researchFailure(
  fields: readonly SetupField[],
  { noGuess = [] }: Pick<SetupTarget, "noGuess">,
  threw: string | undefined,
  problems: readonly string[],
): string | undefined {
  if (threw !== undefined) return [threw, ...problems].join("；");
  const free = freeFields(fields, noGuess);
  if (free.length === 0 || free.some(({ suggested = "" }) => suggested.trim() !== "")) return undefined;
  return problems.length > 0 ? problems.join("；") : "档案和搜索里都没找到能用的";
}

export function freeFields(fields: readonly SetupField[], noGuess: readonly string[] = []): SetupField[] {
  return fields.filter(({ key, kind }) => kind === "text" && !noGuess.includes(key));
}

function proposedFor(
  { key, kind, options }: SetupField,
  proposed: SetupValues,
  noGuess: readonly string[],
): string | undefined {
  if (!Object.hasOwn(proposed, key) || noGuess.includes(key)) return undefined;
  const value = textOf(proposed[key]).trim();
  if (kind === "select" && options && !options.some((option) => option.value === value)) return undefined;
  return value;
}

function givenFor(given: unknown, key: string): string | undefined {
  const values = recordOf(given);
  const value = Object.hasOwn(values, key) ? values[key] : undefined;
  const isPlain = typeof value === "string" || typeof value === "number" || typeof value === "boolean";
  return isPlain ? String(value).trim() : undefined;
}

function ownText(texts: SetupValues, key: string): string {
  return Object.hasOwn(texts, key) ? textOf(texts[key]).trim() : "";
}

function isSecret(text: string): boolean {
  return SECRET.test(text);
}
