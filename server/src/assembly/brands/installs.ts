import { ApiError, type TraceScope } from "@plenvaro/api";
import type { Brand } from "../brand.ts";
import { EndingList } from "../endings.ts";
import type { Feature } from "../feature.ts";
import type { Endings, Report } from "../server.ts";

export interface InstallsOptions {
  workspace_id: string;
  features: readonly Feature[];
  /** The brand as one feature gets it. */
  brandFor: (feature: Feature, endings: Endings, use: Brand["use"]) => Brand;
  disposal: AbortSignal;
  trace: TraceScope;
  report: Report;
}

/** The modules of one brand: each is built once, on first need. */
export class Installs {
  private readonly options: InstallsOptions;
  private readonly begun = new Map<Feature, Promise<unknown>>();
  /** In the order in which they became ready, which puts each after those that its install used. */
  private readonly ready = new Map<Feature, { module: unknown; endings: EndingList }>();

  constructor(options: InstallsOptions) {
    this.options = options;
  }

  readonly use = <Module>(feature: Feature<Module>): Promise<Module> => {
    let installing = this.begun.get(feature);
    if (!installing) {
      installing = this.options.trace.outside(() => this.install(feature));
      this.begun.set(feature, installing);
      // The callers are told of the failure. The next one tries again.
      installing.catch(() => this.begun.delete(feature));
    }
    return installing as Promise<Module>;
  };

  readonly peek = <Module>(feature: Feature<Module>): Module | undefined =>
    this.ready.get(feature)?.module as Module | undefined;

  /** Settles when no install is under way. */
  async settled(): Promise<void> {
    await Promise.allSettled(this.begun.values());
  }

  /** Until they are closed, the modules that are ready can still be used. */
  async stop(): Promise<void> {
    await Promise.all([...this.ready.values()].map(({ endings }) => endings.stop()));
  }

  async close(): Promise<void> {
    for (const [feature, { endings }] of [...this.ready].reverse()) {
      await endings.close();
      this.ready.delete(feature);
      this.begun.delete(feature);
    }
  }

  private async install(feature: Feature): Promise<unknown> {
    const { workspace_id, features, brandFor, report } = this.options;
    const place = features.indexOf(feature);
    if (place < 0) throw new Error(`The feature "${feature.name}" is not in this server's list.`);
    this.assertNotEnding();
    const endings = new EndingList(`${feature.name} of ${workspace_id}`, report);
    // Two installs that waited for each other would never end.
    const use: Brand["use"] = async (other) => {
      if (this.ready.has(feature) || features.indexOf(other) < place) return this.use(other);
      throw new Error(`"${feature.name}" can't use "${other.name}" while it installs: only earlier features.`);
    };
    try {
      const module = await feature.install?.(brandFor(feature, endings, use));
      this.assertNotEnding();
      this.ready.set(feature, { module, endings });
      return module;
    } catch (error) {
      await endings.close();
      throw error;
    }
  }

  private assertNotEnding(): void {
    const { disposal, workspace_id } = this.options;
    if (disposal.aborted) throw new ApiError("provider_unavailable", `品牌 ${workspace_id} 正在关闭`);
  }
}
