import { isRecord } from "@quorvane-ai/kiv-util-values";

const TOKEN = /"""[^]*?"""|"(?:\\.|[^"\\])*"|\.\.\.|#.*|[{}()]|[^\s{}()#",]+/g;

/** What a query selects of the records. It fails on a field that they don't have, and on a root field that is denied. */
export function select(query: string, records: unknown, isDenied: (field: string) => boolean): unknown {
  const tokens = (query.match(TOKEN) ?? []).filter((token) => !token.startsWith("#"));
  let at = tokens.indexOf("{");
  if (at < 0) throw new Error("syntax error, unexpected end of file");

  const skipArguments = (): void => {
    if (tokens[at] !== "(") return;
    while (tokens[at] !== ")") at += 1;
    at += 1;
  };
  /** One selection set, on one record or on each of a list. */
  const read = (value: unknown, depth: number): unknown => {
    if (Array.isArray(value)) {
      const start = at;
      const chosen = value.map((item) => {
        at = start;
        return read(item, depth);
      });
      return chosen;
    }
    if (!isRecord(value)) throw new Error("Selections can't be made on scalars");
    const chosen: Record<string, unknown> = {};
    at += 1;
    while (tokens[at] !== "}") {
      const name = tokens[at];
      if (name === undefined) throw new Error("syntax error, unexpected end of file");
      at += 1;
      if (name === "...") {
        at = tokens.indexOf("{", at);
        Object.assign(chosen, read(value, depth));
        continue;
      }
      if (!Object.hasOwn(value, name)) throw new Error(`Field '${name}' doesn't exist`);
      if (depth === 0 && isDenied(name)) throw new Error(`Access denied for ${name} field.`);
      skipArguments();
      chosen[name] = tokens[at] === "{" ? read(value[name], depth + 1) : value[name];
    }
    at += 1;
    return chosen;
  };
  const selected = read(records, 0);
  if (at < tokens.length) throw new Error("An operation name is required");
  return selected;
}
