/** Literals, quoted names and comments: nothing inside them is SQL. One that isn't closed runs to the end. */
const OPAQUE = /'[^']*(?:''[^']*)*'?|"[^"]*(?:""[^"]*)*"?|--[^\n]*|\/\*[\s\S]*?(?:\*\/|$)/g;

/** The text with each stretch of code rewritten, and everything else as it was. */
export function rewriteCode(text: string, rewrite: (code: string) => string): string {
  let result = "";
  let end = 0;
  for (const opaque of text.matchAll(OPAQUE)) {
    result += rewrite(text.slice(end, opaque.index)) + opaque[0];
    end = opaque.index + opaque[0].length;
  }
  return result + rewrite(text.slice(end));
}

/** Every `?` becomes `$1`, `$2` and so on. */
export function rewritePlaceholders(text: string): string {
  let count = 0;
  return rewriteCode(text, (code) => code.replace(/\?/g, () => `$${(count += 1)}`));
}

/** For `IN (…)` with a short list. Reading it with `json_each` would cost a temporary table at every query. */
export function placesFor(values: readonly unknown[]): string {
  return values.map(() => "?").join(", ");
}

export function countPlaceholders(text: string): number {
  let count = 0;
  rewriteCode(text, (code) => {
    count += code.split("?").length - 1;
    return code;
  });
  return count;
}

/** The statements of a script, without those that hold nothing but comments. */
export function splitStatements(text: string): string[] {
  const statements: string[] = [];
  let start = 0;
  let end = 0;
  const scanTo = (codeEnd: number): void => {
    for (let at = text.indexOf(";", end); at !== -1 && at < codeEnd; at = text.indexOf(";", at + 1)) {
      statements.push(text.slice(start, at));
      start = at + 1;
    }
  };
  for (const opaque of text.matchAll(OPAQUE)) {
    scanTo(opaque.index);
    end = opaque.index + opaque[0].length;
  }
  scanTo(text.length);
  statements.push(text.slice(start));
  return statements.map((statement) => statement.trim()).filter((statement) => withoutComments(statement) !== "");
}

export function withoutComments(text: string): string {
  return text.replace(OPAQUE, (opaque) => (/^['"]/.test(opaque) ? opaque : " ")).trim();
}
