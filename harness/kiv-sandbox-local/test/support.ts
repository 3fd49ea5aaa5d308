import { LocalSandboxProvider, type SandboxOverrides } from "../src/index.ts";

/** The plugin with other things than it would find on this machine. */
export function sandboxWith(overrides: SandboxOverrides): typeof LocalSandboxProvider {
  return class extends LocalSandboxProvider {
    constructor(...[ctx, config]: ConstructorParameters<typeof LocalSandboxProvider>) {
      super(ctx, config, overrides);
    }
  };
}
