import type { Measure } from "./measure.ts";

/** A beginning that a pattern takes up, and a piece that is repeated after it and never lets it finish. */
export type Trap = [beginning: string, repeated: string];

/** A measure for each check of outside text: ten times the text may take at most twenty times as long. */
export function hostileTextMeasures(checks: Record<string, (outside: string) => unknown>, traps: Trap[]): Measure[] {
  return Object.entries(checks).map(([name, check]) => ({
    name: `${name}, 1 MB / 100 KB of hostile text`,
    limit: 20,
    prepare() {
      const small = hostileTexts(traps, 100_000);
      const large = hostileTexts(traps, 1_000_000);
      return { floor: () => small.map((one) => check(one)), work: () => large.map((one) => check(one)) };
    },
  }));
}

/** One text for each trap, together about `length` long. */
function hostileTexts(traps: Trap[], length: number): string[] {
  return traps.map(([beginning, piece]) => `${beginning}${piece.repeat(length / traps.length / piece.length)}x`);
}
