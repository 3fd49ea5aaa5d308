import type { Brand } from "../assembly/brand.ts";
import type { RunPart } from "./run-part.ts";

type Members = Required<RunPart<unknown>>;
type Asked<Name extends keyof Members> = Members[Name] extends (module: never, ...args: infer Args) => infer Answer
  ? (...args: Args) => Promise<Awaited<Answer>>
  : never;

/** That member of every feature that has it, each bound to its module in this brand. */
export function runHooks<Name extends keyof Members>(brand: Brand, name: Name): Asked<Name>[] {
  return brand.server.features.flatMap((feature) => {
    const member = feature.runs?.[name];
    if (!member) return [];
    const ask = async (...args: unknown[]): Promise<unknown> =>
      Reflect.apply(member, feature.runs, [await brand.use(feature), ...args]);
    return [ask as Asked<Name>];
  });
}

/** Nothing while no feature fills it. */
export function runPort<Name extends keyof Members>(brand: Brand, name: Name): Asked<Name> | undefined {
  return runHooks(brand, name)[0];
}
