import type { CallOptions } from "@quorvane-ai/kiv-llm";
import type { JsonObject } from "@quorvane-ai/kiv-util-values";
import { type Context, Service } from "@quorvane-ai/trellon";
import type { PrepareExtension, RequestExtension } from "./request-extensions.ts";

declare module "@quorvane-ai/trellon" {
  interface Context {
    quorvaneLlmApiExtensions: QuorvaneLlmApiExtensionRegistry;
  }
}

/** Adds one member to each request, under the name with which it is registered. */
export interface FieldExtension {
  prepare(request: CallOptions): { readonly value: unknown } | Promise<{ readonly value: unknown }>;
}

/** What plugins add to the requests that go to the Quorvane model API. An extension leaves with its plugin. */
export class QuorvaneLlmApiExtensionRegistry extends Service {
  private readonly extensions = new Set<{ readonly prepare: PrepareExtension }>();

  constructor(ctx: Context) {
    super(ctx, "quorvaneLlmApiExtensions");
  }

  /** Registers a single field by its name, or a function that answers any number of fields. */
  register(name: string, extension: FieldExtension): () => Promise<void>;
  register(prepare: PrepareExtension): () => Promise<void>;
  register(first: string | PrepareExtension, extension?: FieldExtension): () => Promise<void> {
    if (typeof first === "function") return this.add(first, "quorvaneLlmApiExtensions.register()");
    if (extension === undefined) throw new TypeError(`the request extension "${first}" has no prepare function`);
    const prepare: PrepareExtension = async (_body, options) => {
      const { value } = await extension.prepare(options);
      return { fields: { [first]: value } };
    };
    return this.add(prepare, `quorvaneLlmApiExtensions.register(${first})`);
  }

  /** What all extensions together add to a request. */
  async prepare(body: JsonObject, options: CallOptions): Promise<RequestExtension> {
    const prepared = await Promise.all([...this.extensions].map(async ({ prepare }) => prepare(body, options)));
    const fields: Record<string, unknown> = {};
    for (const [name, value] of prepared.flatMap((extension) => Object.entries(extension.fields))) {
      if (Object.hasOwn(fields, name)) throw new Error(`two request extensions set the field "${name}"`);
      fields[name] = value;
    }
    return {
      fields,
      accept: async () => {
        await Promise.all(prepared.map(async (extension) => extension.accept?.()));
      },
    };
  }

  private add(prepare: PrepareExtension, label: string): () => Promise<void> {
    return this.ctx.effect(() => {
      // A function that is registered twice counts twice.
      const extension = { prepare };
      this.extensions.add(extension);
      return () => this.extensions.delete(extension);
    }, label);
  }
}
