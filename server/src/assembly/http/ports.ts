import { ApiError } from "@plenvaro/api";
import type { Halt } from "@plenvaro/kernel";
import { GatewayError } from "@plenvaro/model-gateway/errors";
import { isRecord } from "@quorvane-ai/kiv-util-values";
import type { Brand } from "../brand.ts";
import type { Brands } from "../server.ts";

type Method = (...args: unknown[]) => unknown;

/** The methods of a model gateway that call no model. One that isn't listed is guarded, also one that is added later. */
export const GATEWAY_BOOKKEEPING: ReadonlySet<string> = new Set([
  "usage",
  "budget",
  "spent",
  "providers",
  "recordExternal",
  "reconfigure",
]);

/** The gateway, with every call to a model refused for as long as those are halted. */
export function haltGuarded<Gateway extends object>(gateway: Gateway, halt: Pick<Halt, "isHalted">): Gateway {
  return new Proxy(gateway, {
    get(target, name) {
      const member = boundMember(target, name);
      if (typeof member !== "function" || typeof name !== "string" || GATEWAY_BOOKKEEPING.has(name)) return member;
      return (...args: unknown[]) => {
        if (!halt.isHalted("model")) return (member as Method)(...args);
        throw new GatewayError("halted", "model calls halted", { by: "halt", scope: "model" });
      };
    },
  });
}

/** A port whose every method answers with a promise. */
export type Scoped<Port> = {
  [Name in keyof Port]: Port[Name] extends (...args: infer Args) => infer Result
    ? (...args: Args) => Promise<Awaited<Result>>
    : never;
};

/** One port for all brands: each call goes to the port of the brand that its first argument, the actor, is in. */
export function scopedPort<Port extends object, Extra extends object = object>(
  make: (workspace_id: string) => Promise<Port>,
  fallback: () => string,
  extra?: Extra,
): Omit<Scoped<Port>, keyof Extra> & Extra {
  const forward = async (name: string, args: unknown[]): Promise<unknown> => {
    const [actor] = args;
    const named = isRecord(actor) && typeof actor.workspace_id === "string" ? actor.workspace_id : "";
    const member = boundMember(await make(named || fallback()), name);
    if (typeof member !== "function") throw new ApiError("not_implemented", `这个端口上没有 ${name}`);
    return (member as Method)(...args);
  };
  return new Proxy({} as Omit<Scoped<Port>, keyof Extra> & Extra, {
    // With a `then`, awaiting the port would call it.
    has: (_target, name) => name !== "then",
    get(_target, name) {
      if (extra && Object.hasOwn(extra, name)) return Reflect.get(extra, name) as unknown;
      if (typeof name !== "string" || name === "then") return undefined;
      return (...args: unknown[]) => forward(name, args);
    },
  });
}

/** Stands for a part of a brand without building it: each read finds the part anew, or throws while it isn't there. */
export function liveBrand<Part extends object>(
  brands: Pick<Brands, "peek">,
  workspace_id: string,
  pick: (brand: Brand) => Part | undefined,
): Part {
  return new Proxy({} as Part, {
    get(_target, name) {
      const brand = brands.peek(workspace_id);
      const part = brand && pick(brand);
      if (!part) throw new Error(`品牌 ${workspace_id} 的模块还没装好`);
      return boundMember(part, name);
    },
  });
}

function boundMember(owner: object, name: string | symbol): unknown {
  const member: unknown = Reflect.get(owner, name);
  return typeof member === "function" ? member.bind(owner) : member;
}
