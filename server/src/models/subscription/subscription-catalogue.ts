import { ApiError, type DefaultFallback, type SubscriptionModel } from "@plenvaro/api";
import { HOUR_MS } from "@plenvaro/contracts/durations";
import { REASONING_EFFORTS } from "@plenvaro/contracts/runs";
import type { JsonFile } from "@plenvaro/core";
import { SUBSCRIPTION_CHAT_PROVIDER as PROVIDER, subscriptionCatalog } from "@plenvaro/kiv-adapter";
import { z } from "zod";
import type { Server } from "../../assembly/server.ts";
import { SUBSCRIPTION_FILE } from "../files.ts";

const LISTING_GOOD_MS = 24 * HOUR_MS;
const PAUSE_AFTER_FAILURE_MS = HOUR_MS;
/** A plan can change, so a model that was refused is tried again. */
const DENIAL_MS = 24 * HOUR_MS;

const Entry = z.object({
  id: z.string(),
  name: z.string(),
  vision: z.boolean(),
  efforts: z.array(z.enum(REASONING_EFFORTS)).optional(),
  context_window: z.number().optional(),
});
const byProvider = <Value extends z.ZodType>(value: Value) => z.record(z.string(), value).default({});
const Stored = z.object({
  last: byProvider(
    z.object({ at: z.string(), ok: z.boolean(), count: z.number().optional(), error: z.string().optional() }),
  ),
  online: byProvider(z.object({ models: z.array(Entry), at: z.string() })),
  manual: byProvider(z.array(z.string())),
  fallback: byProvider(z.object({ to: z.string(), at: z.string() })),
});
type Stored = z.infer<typeof Stored>;

/** The subscription's models: built in, listed online and added by hand. And which of them is the default. */
export class SubscriptionCatalogue {
  private readonly clock: Server["clock"];
  private readonly file: JsonFile<Stored>;
  private readonly denials = new Map<string, { why: string; at: string }>();
  private builtIn: SubscriptionModel[] | undefined;

  constructor(server: Server) {
    this.clock = server.clock;
    this.file = server.openJsonFile(SUBSCRIPTION_FILE, {
      initial: Stored.parse({}),
      parse: (json) => Stored.parse(json),
    });
  }

  async loadBuiltIn(): Promise<void> {
    this.builtIn ??= await subscriptionCatalog(PROVIDER);
  }

  /** The listing's facts win over the built-in ones. A model added by hand is taken to be like the best built-in one. */
  entries(): SubscriptionModel[] {
    const known = [...(this.builtIn ?? []), ...(this.file.read().online[PROVIDER]?.models ?? [])];
    const merged = new Map<string, SubscriptionModel>(known.map((entry) => [entry.id, entry]));
    for (const id of this.manual())
      merged.getOrInsert(id, { vision: false, ...known[0], id, name: id, unverified: true });
    return [...merged.values()];
  }

  manual(): string[] {
    return this.file.read().manual[PROVIDER] ?? [];
  }

  /** False when it is there already. */
  addManual(model: string): boolean {
    if (!/^[\w.:-]{1,200}$/.test(model)) {
      throw new ApiError("invalid_input", "模型名只能用字母、数字和 . _ : -，不能有空格（例：gpt-6.1-terra）。");
    }
    if (this.entries().some(({ id }) => id === model)) return false;
    this.saveStore({ manual: { [PROVIDER]: [...this.manual(), model] } });
    return true;
  }

  removeManual(model: string): boolean {
    if (!this.manual().includes(model)) return false;
    this.saveStore({ manual: { [PROVIDER]: this.manual().filter((id) => id !== model) } });
    return true;
  }

  lastListing(): Stored["last"][string] | undefined {
    return this.file.read().last[PROVIDER];
  }

  isListingDue(): boolean {
    const last = this.lastListing();
    return !last || this.ageOf(last) >= (last.ok ? LISTING_GOOD_MS : PAUSE_AFTER_FAILURE_MS);
  }

  noteListing(models: SubscriptionModel[]): void {
    const at = this.clock.now();
    this.saveStore({
      online: { [PROVIDER]: { models, at } },
      last: { [PROVIDER]: { at, ok: true, count: models.length } },
    });
  }

  noteFailedListing(error: string): void {
    this.saveStore({ last: { [PROVIDER]: { at: this.clock.now(), ok: false, error } } });
  }

  noteDenial(model: string, why: string): void {
    this.denials.set(model, { why, at: this.clock.now() });
  }

  forgetDenials(): void {
    this.denials.clear();
  }

  /** Why the account can't use a model. Nothing when it can, for all that is known. */
  denialOf(model: string): string | undefined {
    const denial = this.denials.get(model);
    return denial && this.ageOf(denial) < DENIAL_MS ? denial.why : undefined;
  }

  /** The built-in models, best first, are the chain that the default falls back along. */
  resolveDefault(): string {
    const chain = this.builtIn ?? [];
    return (chain.find(({ id }) => this.denialOf(id) === undefined) ?? chain[0])?.id ?? "";
  }

  /** `at` is when the default first fell back to this model. */
  defaultFallback(): DefaultFallback | undefined {
    const from = this.builtIn?.[0]?.id ?? "";
    const to = this.resolveDefault();
    const why = this.denialOf(from);
    if (why === undefined || to === from) return undefined;
    const stored = this.file.read().fallback[PROVIDER];
    const since = stored?.to === to ? stored : { to, at: this.clock.now() };
    if (since !== stored) this.saveStore({ fallback: { [PROVIDER]: since } });
    return { from, why, ...since };
  }

  private ageOf({ at }: { at: string }): number {
    return Date.parse(this.clock.now()) - Date.parse(at);
  }

  private saveStore(change: Partial<Stored>): void {
    this.file.write({ ...this.file.read(), ...change });
  }
}
