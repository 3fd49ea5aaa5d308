/*
 * Offers the skill service of a context: plugins contribute skills or providers to the layer of
 * their scope, and readers ask for a listing or one definition. Listing and loading both go
 * through collect, which merges the layers from widest to nearest and caches the result by
 * directory and scope chain. Every contribution, its removal and a provider's own signal raise the
 * revision, empty the cache and notify listeners. A collection notices by the revision that it was
 * overtaken.
 */
import { errorChain } from "@quorvane-ai/kiv-llm";
import { type ScopeKey, ScopedLayers, scopeChainOf, scopeOf } from "@quorvane-ai/kiv-scope";
import { waitFor } from "@quorvane-ai/kiv-util-values";
import { type Context, Service } from "@quorvane-ai/trellon";
import { type IndexedCandidate, RUNTIME_PROVIDER, SkillLayer } from "./layer.ts";
import {
  isSkillName,
  type RuntimeSkill,
  type SkillDefinition,
  type SkillProvider,
  type SkillProviderControl,
  type SkillSummary,
  type SkillView,
  toSummary,
} from "./skill.ts";
import { validateDefinition } from "./validate.ts";

declare module "@quorvane-ai/trellon" {
  interface Context {
    skills: SkillRegistry;
  }
  interface Events {
    /** A listing may now give something else than before. */
    "skills/change"(): unknown;
  }
}

const MAX_ATTEMPTS = 3;
const MAX_CACHED_VIEWS = 128;

/** The skills of a view, by name. While nothing changes, a view gets the very same object. */
export interface SkillSnapshot {
  readonly skills: readonly SkillSummary[];
  /** False when a provider failed, or knows that its list has gaps. */
  readonly complete: boolean;
}

/**
 * The entries keep provider and locator for loading; the snapshot is the part that callers get to
 * see.
 */
interface Collection {
  readonly entries: ReadonlyMap<string, IndexedCandidate>;
  readonly snapshot: SkillSnapshot;
}

/** Instructions that agents load when they need them. A scope's own skill takes the place of a wider one of its name. */
export class SkillRegistry extends Service {
  private readonly layers = new ScopedLayers((scope) => new SkillLayer(scope === undefined));
  private readonly cache = new Map<string, Collection>();
  /**
   * Scopes are objects and can't go into a text key, so each gets a number. The weak map doesn't
   * keep a scope alive for that.
   */
  private readonly scopeIds = new WeakMap<ScopeKey, number>();
  private scopeCount = 0;
  private revision = 0;

  constructor(ctx: Context) {
    super(ctx, "skills");
  }

  /** Adds a skill for as long as the calling plugin lives. The first of a name stays. */
  register(input: RuntimeSkill): () => Promise<void> {
    const { invocation = { modelInvocable: true, userInvocable: true }, provider = RUNTIME_PROVIDER } = input;
    const skill = { ...input, invocation, provider };
    validateDefinition(skill, "runtime");
    const scope = scopeOf(this.ctx);
    // The check looks at the caller's own layer alone, so a scope may register a name that a wider
    // one has.
    if ((scope ? this.layers.peek(scope) : this.layers.global)?.runtime.has(skill.name)) {
      this.warn(`runtime skill "${skill.name}" ignored because it is already registered`);
      // The refused caller gets an undo that does nothing; a real one would delete the skill that
      // was registered first.
      return async () => {};
    }
    return this.contribute("skills.register()", ({ runtime }) => {
      runtime.set(skill.name, skill);
      return () => void runtime.delete(skill.name);
    });
  }

  registerProvider(create: (control: SkillProviderControl) => SkillProvider): () => Promise<void> {
    return this.contribute("skills.registerProvider()", ({ providers }) => {
      // The provider is made during installation, and a name already taken in this layer throws
      // from the insert below.
      const provider = create({ invalidate: () => this.invalidate() });
      return providers.insert(provider.name, provider);
    });
  }

  async list(view: SkillView = {}): Promise<readonly SkillSummary[]> {
    return (await this.snapshot(view)).skills;
  }

  async snapshot(view: SkillView = {}): Promise<SkillSnapshot> {
    return (await this.collect(view)).snapshot;
  }

  async get(name: string, view: SkillView = {}): Promise<SkillDefinition | undefined> {
    if (!isSkillName(name)) return undefined;
    const entry = (await this.collect(view)).entries.get(name);
    // The signal may have fired during the collection, even when the name was not found.
    view.signal?.throwIfAborted();
    if (!entry) return undefined;
    const skill = await waitFor(Promise.resolve(entry.provider.get(entry.candidate, view)), view.signal);
    if (!skill) return undefined;
    validateDefinition(skill, "loaded");
    if (skill.name === name) return skill;
    // The provider now answers with another name, so the listing that led here is out of date.
    // Dropping it makes the next request ask again.
    this.invalidate();
    return undefined;
  }

  /** Listeners are not waited for, and their failures are only logged. */
  notifyChange(): void {
    const report = (verb: string, error: unknown): void =>
      this.warn(`skills/change listener ${verb}: ${errorChain(error)}`);
    for (const listener of this.ctx.events.dispatch("emit", ["skills/change"])) {
      try {
        // Promise.resolve takes plain values and promises alike, so rejections are logged here and
        // direct throws in the catch below. Either way the remaining listeners still run.
        Promise.resolve(Reflect.apply(listener, undefined, [])).catch((error: unknown) => report("rejected", error));
      } catch (error) {
        report("threw", error);
      }
    }
  }

  private contribute(label: string, install: (layer: SkillLayer) => () => void): () => Promise<void> {
    const contribution = (layer: SkillLayer): (() => void) => {
      // If the installation throws, nothing has changed and nobody is notified.
      const undo = install(layer);
      this.invalidate();
      return () => {
        undo();
        this.invalidate();
      };
    };
    return this.layers.effect(this.ctx, contribution, { label });
  }

  private invalidate(): void {
    // The revision and the cache come before the listeners, so one that lists at once gets no
    // stale result.
    this.revision += 1;
    this.cache.clear();
    this.notifyChange();
  }

  private async collect(view: SkillView): Promise<Collection> {
    for (let attempt = 1; ; attempt += 1) {
      view.signal?.throwIfAborted();
      // Remembered before the first wait. If it is 4 here and a registration during the collection
      // makes it 5, the result is dropped and collected again.
      const { revision } = this;
      const layers = [this.layers.global, ...this.layers.chainLayers(view.scope).toReversed()];
      // A missing cwd becomes null in the JSON, which no directory string can equal.
      const key = JSON.stringify([view.cwd, scopeChainOf(view.scope).map((scope) => this.idOf(scope))]);
      const cached = this.cache.get(key);
      if (cached) return cached;
      const collection = await this.collectAfresh(layers, view);
      view.signal?.throwIfAborted();
      if (revision === this.revision) {
        // An incomplete result is handed out but not cached, so the next request asks the
        // providers again.
        if (collection.snapshot.complete) this.remember(key, collection);
        return collection;
      }
      // Under constant change the third result is returned as it is, uncached, instead of looping
      // on.
      if (attempt === MAX_ATTEMPTS) return collection;
    }
  }

  /** `layers` has the widest first. */
  private async collectAfresh(layers: readonly SkillLayer[], view: SkillView): Promise<Collection> {
    const entries = new Map<string, IndexedCandidate>();
    let complete = true;
    for (const layer of layers) {
      const collected = await layer.collect(view, (text) => this.warn(text));
      complete &&= collected.complete;
      // A nearer layer overwrites a wider one whatever the ranks: a scope's skill of rank 1000
      // replaces a global one of rank 0. Ranks count just within a layer.
      for (const [name, entry] of collected.winners) entries.set(name, entry);
    }
    const skills = Array.from(entries.values(), ({ candidate }) => toSummary(candidate));
    // Names are unique map keys, so the comparison needs no case for equality.
    return { entries, snapshot: { skills: skills.sort((a, b) => (a.name < b.name ? -1 : 1)), complete } };
  }

  private remember(key: string, collection: Collection): void {
    this.cache.set(key, collection);
    // A map yields its keys in the order of insertion, so the 129th view pushes out the one stored
    // first, however recently it was read.
    const [oldest] = this.cache.keys();
    if (oldest !== undefined && this.cache.size > MAX_CACHED_VIEWS) this.cache.delete(oldest);
  }

  private idOf(scope: ScopeKey): number {
    const id = this.scopeIds.get(scope) ?? this.scopeCount++;
    this.scopeIds.set(scope, id);
    return id;
  }

  private warn(text: string): void {
    // The text is passed as an argument, so a percent sign in it is not taken for a placeholder.
    this.ctx.logger.warn("%s", text);
  }
}
