import { DAY_MS, MAX_FOUR_DIGIT_YEAR_MS } from "../instant.ts";
import { walkWalls } from "./expansion.ts";
import type { PreparedRRule } from "./prepare.ts";
import { instantOf, wallOf } from "./wall-time.ts";

/** The occurrences on both sides of a decision, as instants. */
export interface Window {
  /** The last at or before it. */
  latest?: number;
  /** The first after it. */
  next?: number;
}

/** For a rule without COUNT, among the wall times from `fromWall` on. */
export function scanWindow(rule: PreparedRRule, fromWall: number, decision: number): Window {
  const { timeZone, limit, invalidRunLimit } = rule;
  const bound = Math.min(decision, limit);
  const boundWall = wallOf(bound, timeZone);
  const window: Window = {};
  // Placing a wall time in its zone is what costs, and of these only the last that exists is needed.
  const belowBound: number[] = [];
  let lastValidWall = Math.max(boundWall, rule.start);
  walkWalls(rule, fromWall, (wall) => {
    if (wall <= boundWall) {
      belowBound.push(wall);
      return true;
    }
    if (wall >= limit + DAY_MS) return false;
    const instant = instantOf(wall, timeZone);
    if (instant === undefined) return wall - lastValidWall <= invalidRunLimit;
    lastValidWall = wall;
    // In a repeated hour, a later wall time can lie before the bound.
    if (instant <= bound) window.latest = instant;
    else if (instant <= limit) window.next = instant;
    return instant <= bound;
  });
  window.latest ??= belowBound
    .toReversed()
    .values()
    .map((wall) => instantOf(wall, timeZone))
    .find((instant) => instant !== undefined && instant <= bound);
  return window;
}

/** Looks back from the decision in doubling spans, and never before the target that the record waits for. */
export function dispatchWindow(rule: PreparedRRule, saved: number, decision: number): Window {
  const savedWall = wallOf(saved, rule.timeZone);
  const boundWall = wallOf(Math.min(decision, rule.limit), rule.timeZone);
  for (let span = 2 * DAY_MS; ; span *= 2) {
    const fromWall = Math.max(boundWall - span, savedWall);
    const window = scanWindow(rule, fromWall, decision);
    if (window.latest !== undefined || fromWall === savedWall) return window;
  }
}

/** For a rule with COUNT. A local time that doesn't exist uses none of it. */
export function countWindow(rule: PreparedRRule, decision: number, count: number): Window {
  const window: Window = {};
  let left = count;
  let lastValidWall = rule.start;
  walkWalls(rule, rule.start, (wall) => {
    const instant = instantOf(wall, rule.timeZone);
    if (instant === undefined) return wall - lastValidWall <= rule.invalidRunLimit;
    lastValidWall = wall;
    if (instant > decision) {
      if (instant <= MAX_FOUR_DIGIT_YEAR_MS) window.next = instant;
      return false;
    }
    window.latest = instant;
    left -= 1;
    return left > 0;
  });
  return window;
}
