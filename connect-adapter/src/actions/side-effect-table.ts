/*
 * Turns a YAML mapping of action ids and wildcard patterns into a table that says whether an id
 * reads or writes. Loading fetches the text, parsing checks the classes and compiles the patterns,
 * and the finished table does nothing but lookups. Bad input therefore fails while the table is
 * built, not when an action is resolved.
 */
import { readFileSync } from "node:fs";
import { join } from "node:path";
import { messageOf } from "@quorvane-ai/kiv-error";
import { isRecord } from "@quorvane-ai/kiv-util-values";
import { parse } from "yaml";
import { ConnectAdapterError } from "../port/connect-error.ts";
import type { SideEffect } from "../port/connect.ts";

const defaultSideEffectsFile = join(import.meta.dirname, "action-side-effects.yml");

/**
 * Typed over unknown so that a raw YAML value can be tested without a cast beforehand.
 */
const CLASSES: ReadonlySet<unknown> = new Set<SideEffect>(["read", "write"]);

/** Tells for every action whether it reads or writes. */
export class SideEffectTable {
  private readonly exact: ReadonlyMap<string, SideEffect>;
  private readonly patterns: readonly (readonly [RegExp, SideEffect])[];
  private readonly fallback: SideEffect;

  constructor(
    exact: ReadonlyMap<string, SideEffect>,
    patterns: readonly (readonly [RegExp, SideEffect])[],
    fallback: SideEffect,
  ) {
    this.exact = exact;
    this.patterns = patterns;
    this.fallback = fallback;
  }

  resolve(actionId: string): SideEffect {
    return this.named(actionId) ?? this.fallback;
  }

  /**
   * An exact id beats every pattern, and among patterns the first match wins, so their order in
   * the file matters: with `a.get_*` as read ahead of `a.*` as write, `a.get_x` reads; the other
   * way round it writes.
   */
  private named(actionId: string): SideEffect | undefined {
    return this.exact.get(actionId) ?? this.patterns.find(([pattern]) => pattern.test(actionId))?.[1];
  }
}

export function loadSideEffectTable(path = defaultSideEffectsFile): SideEffectTable {
  let text: string;
  try {
    text = readFileSync(path, "utf8");
  } catch (error) {
    throw new ConnectAdapterError("not_found", `读不到副作用覆盖表：${path}`, { cause: messageOf(error) });
  }
  return parseSideEffectTable(text);
}

export function parseSideEffectTable(yaml: string): SideEffectTable {
  const document: unknown = parse(yaml);
  if (!isRecord(document)) throw new ConnectAdapterError("invalid_input", "action-side-effects.yml 必须是一个映射");
  // Without a default, an id that nothing matches counts as a write. A default of null isn't
  // filled in and is rejected by `classOf`.
  const { actions, patterns, default: fallback = "write" } = document;
  const exact = Object.entries(isRecord(actions) ? actions : {}).map(
    ([id, value]) => [id, classOf(value, id)] as const,
  );
  const ordered = (Array.isArray(patterns) ? patterns : []).filter(isRecord).map(({ match, side_effect }) => {
    const pattern = String(match);
    return [patternOf(pattern), classOf(side_effect, pattern)] as const;
  });
  return new SideEffectTable(new Map(exact), ordered, classOf(fallback, "default"));
}

function classOf(value: unknown, label: string): SideEffect {
  if (CLASSES.has(value)) return value as SideEffect;
  throw new ConnectAdapterError("invalid_input", `action-side-effects.yml 里「${label}」只能是 read 或 write`);
}

/**
 * Only `*` is special, and the pattern must cover the whole id: `a.get_*` matches `a.get_x`, but
 * neither `aXget_x` nor `b.a.get_x`.
 */
function patternOf(text: string): RegExp {
  const literals = text.split("*").map((literal) => RegExp.escape(literal));
  return new RegExp(`^${literals.join(".*")}$`, "s");
}
