import { resolveConfig } from "./config.ts";
import type { Context } from "./context.ts";
import type { Events } from "./events.ts";
import { addListener, type Listener, runChain } from "./listeners.ts";
import type { ContextTree } from "./tree.ts";

/** The framework's own listeners. They belong to no plugin and stay as long as the tree. */
export function installFrameworkListeners(root: Context, tree: ContextTree): void {
  const install = <Name extends keyof Events>(name: Name, callback: Events[Name]): void =>
    addListener(tree, name, { ctx: root, callback: callback as Listener, global: true }, true);

  install("internal/config", (fiber, next) => {
    const config = next();
    return fiber.runtime ? resolveConfig(fiber.runtime, config) : config;
  });

  // A plugin that listens for updates gets only its own, unless it asks for all with `global`.
  install("internal/listener", function (name, listener, { global, prepend }) {
    if (name !== "internal/update" || global) return undefined;
    const { updateHooks } = this.fiber;
    return this.effect(
      () => (prepend ? updateHooks.unshift(listener) : updateHooks.push(listener)),
      'ctx.on("internal/update")',
    );
  });

  install("internal/update", function (config, next) {
    return runChain([...this.updateHooks] as Listener[], this, [config], next);
  });
}
