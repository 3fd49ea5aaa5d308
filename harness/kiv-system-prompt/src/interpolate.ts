import { HarnessError } from "@quorvane-ai/kiv-error";

export const VARIABLE_NAME = /^[A-Za-z][\w.-]*$/;

export interface PromptText {
  readonly name: string;
  readonly text: string;
}

/**
 * Puts the values of variables in the place of their `{{name}}`. A variable that is there without a value may not be
 * referred to. `kind` says in messages what the input is.
 */
export function interpolate(
  { name, text }: PromptText,
  variables: ReadonlyMap<string, string | undefined>,
  kind: string,
): string {
  const owner = `${kind} "${name}"`;
  let result = "";
  let copied = 0;
  for (;;) {
    const open = text.indexOf("{{", copied);
    const close = open < 0 ? -1 : text.indexOf("}}", open + 2);
    // Without a closing pair, the braces are text, and so are all that follow.
    if (close < 0) return result + text.slice(copied);
    const variable = text.slice(open + 2, close);
    if (!/^[^{}\s]+$/.test(variable)) {
      const excerpt = text.slice(open, open + 16);
      throw badReference(
        `malformed prompt variable reference at "${excerpt}…" in ${owner} (references are complete simple {{name}} groups)`,
      );
    }
    result += text.slice(copied, open) + valueOf(variable, variables, owner);
    copied = close + 2;
  }
}

function valueOf(name: string, variables: ReadonlyMap<string, string | undefined>, owner: string): string {
  if (!VARIABLE_NAME.test(name)) {
    const rule = `variable names match ${VARIABLE_NAME.source}`;
    throw badReference(`malformed prompt variable reference "{{${name}}}" in ${owner} (${rule})`);
  }
  if (!variables.has(name)) {
    const names = [...variables.keys()].join(", ") || "(none)";
    throw badReference(`unknown prompt variable "{{${name}}}" in ${owner}; registered variables: ${names}`);
  }
  const value = variables.get(name);
  if (value === undefined) {
    throw badReference(`prompt variable "{{${name}}}" has no value for this assembly (${owner})`);
  }
  return value;
}

function badReference(message: string): HarnessError {
  return new HarnessError(message, "INVALID_PROMPT_VARIABLE");
}
