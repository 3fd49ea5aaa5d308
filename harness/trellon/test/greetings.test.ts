/*
 * Shows a service whose entries belong to whoever adds them: a plugin calls it through its own
 * context, the entry is registered as an effect there, and disposing that plugin removes it while
 * the service itself lives on.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { Context, Service } from "@quorvane-ai/trellon";

declare module "@quorvane-ai/trellon" {
  interface Context {
    greetings: Greetings;
  }
  interface Events {
    "greetings/spoken"(text: string): void;
  }
}

/** Greetings by language. Each one leaves with the plugin that added it. */
export class Greetings extends Service {
  private readonly byLanguage = new Map<string, string>();

  constructor(ctx: Context) {
    super(ctx, "greetings");
  }

  add(language: string, greeting: string): () => Promise<void> {
    // `this.ctx` stands for the caller's context when a plugin reaches the service through its
    // own. Writing to the map outside this effect would leave the greeting behind.
    return this.ctx.effect(() => {
      this.byLanguage.set(language, greeting);
      return () => this.byLanguage.delete(language);
    }, `greetings.add(${language})`);
  }

  get(language: string): string | undefined {
    return this.byLanguage.get(language);
  }
}

test("a greeting leaves with the plugin that added it", async () => {
  const root = new Context();
  await root.plugin(Greetings);
  const guest = root.plugin({ name: "guest", inject: ["greetings"], apply: (ctx) => ctx.greetings.add("de", "Hallo") });
  await guest;
  assert.equal(root.greetings.get("de"), "Hallo");
  await guest.dispose();
  assert.equal(root.greetings.get("de"), undefined);
});
