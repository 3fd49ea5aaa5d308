import type { Context } from "@quorvane-ai/trellon";
import { type ScopeKey, scopeChainOf } from "./scope-chain.ts";
import { scopeOf } from "./scope.ts";

/** What plugins contribute to a service, kept apart by scope: one layer for everybody and one for each scope in use. */
export class ScopedLayers<Layer extends { isEmpty(): boolean }> {
  readonly global: Layer;
  private readonly layers = new Map<ScopeKey, Layer>();
  private readonly createLayer: (scope: ScopeKey | undefined) => Layer;

  /** `createLayer` is told whose layer it makes; the global one has no scope. */
  constructor(createLayer: (scope: ScopeKey | undefined) => Layer) {
    this.createLayer = createLayer;
    this.global = createLayer(undefined);
  }

  peek(scope: ScopeKey): Layer | undefined {
    return this.layers.get(scope);
  }

  /** The layers of the scope and its ancestors, nearest first, without the global one. */
  chainLayers(scope: ScopeKey | undefined): Layer[] {
    return scopeChainOf(scope).flatMap((key) => this.layers.get(key) ?? []);
  }

  /** Lets `install` contribute to the layer of the calling context's scope. The undo it returns runs with that plugin's teardown. */
  effect(ctx: Context, install: (layer: Layer) => () => void, options: { label: string }): () => Promise<void> {
    return ctx.effect(() => {
      const scope = scopeOf(ctx);
      const layer = this.layerOf(scope);
      try {
        const undo = install(layer);
        return () => {
          undo();
          this.dropIfEmpty(scope, layer);
        };
      } catch (error) {
        this.dropIfEmpty(scope, layer);
        throw error;
      }
    }, options.label);
  }

  private layerOf(scope: ScopeKey | undefined): Layer {
    if (scope === undefined) return this.global;
    const existing = this.layers.get(scope);
    if (existing !== undefined) return existing;
    const layer = this.createLayer(scope);
    this.layers.set(scope, layer);
    return layer;
  }

  private dropIfEmpty(scope: ScopeKey | undefined, layer: Layer): void {
    if (scope !== undefined && layer.isEmpty() && this.layers.get(scope) === layer) this.layers.delete(scope);
  }
}
