import type { Context } from "./context.ts";
import { definitionSiteKey, originalKey } from "./keys.ts";
import { Service } from "./service.ts";

/** Services as one context sees them: everything is the service's own, except that `ctx` leads to the caller. */
export class Views {
  private readonly ctx: Context;
  private byService: WeakMap<Service, Service> | undefined;

  constructor(ctx: Context) {
    this.ctx = ctx;
  }

  of<T>(value: T): T {
    return value instanceof Service ? (this.ofService(value) as T) : value;
  }

  private ofService(value: Service): Service {
    const views = (this.byService ??= new WeakMap());
    const known = views.get(value);
    if (known) return known;
    const service = originalOf(value);
    const view = views.get(service) ?? createView(service, this.ctx);
    views.set(service, view);
    views.set(value, view);
    return view;
  }
}

/** The service behind a caller's view. Any other value is its own original. */
export function originalOf<T>(view: T): T {
  return view instanceof Service ? ((Reflect.get(view, originalKey) as T | undefined) ?? view) : view;
}

function createView(service: Service, caller: Context): Service {
  // Effects and listeners go to the caller; the names of services resolve as where the service was defined.
  const ctx = caller.extend({ [definitionSiteKey]: service.ctx[definitionSiteKey] ?? service.ctx });
  return new Proxy(service, {
    get(target, property, view) {
      if (property === "ctx") return ctx;
      if (property === originalKey) return target;
      return Reflect.get(target, property, view) as unknown;
    },
    set: (target, property, value, view) => property !== "ctx" && Reflect.set(target, property, value, view),
  });
}
